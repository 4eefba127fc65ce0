import { HttpClient } from '@/common/http-client';
import { sleep } from '@/common/timing';
import {
  type ApiEntry,
  type DeviceApis,
  type DeviceRequest,
  operationOf,
} from '@/ext-framework/contract/device-api';
import type { ExtConnector } from '@/ext-framework/contract/ext';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { openNodeSocket } from '@/main/device/channel/fake-machine';
import { createLanConnector } from '@/main/device/channel/lan-connector';
import type { ProtocolConnector } from '@/main/device/channel/protocol-connector';
import type { Authenticator } from '@/main/device/wire/connector-context';
import { DisconnectReason } from '@/main/device/wire/disconnect';
import { RequestPipeline } from '@/main/device/wire/request-pipeline';
import { signKey } from '../cloud/sign-key';
import { type CloudOptions, joinByCloud } from './cloud-channel';
import type { Machine } from './machine';
import { MachineRefusal } from './request';
import type { SimulatedMachine } from './simulated-machine';

/** An app that is connected by a cable needs no press of the button. */
const byCable: Authenticator = {
  async authenticate({ request, setSessionToken }) {
    const data = { userID: 'user', userKey: signKey('user'), timezone: 'UTC', token: '' };
    const { sessionToken } = await request<{ sessionToken: string }>({ url: '/user/parity' }, { data });
    setSessionToken(sessionToken);
  },
};

interface LinkedConnector extends ExtConnector {
  /** What carries the requests of the extension. */
  road: Pick<ProtocolConnector, 'assertAddress' | 'sendRequest'>;
}

type ReportingExt = DeviceExtBase & { deviceCmdParsing(message: unknown): void };

/** Lets a test pass on, change or drop a request that an extension sends. */
export type Passage = (
  entry: ApiEntry,
  request: DeviceRequest,
  send: () => Promise<unknown>,
) => Promise<unknown>;

function letPass(apis: DeviceApis, table: readonly ApiEntry[], pass: Passage): DeviceApis {
  const passing = table.flatMap((entry) => {
    const send = operationOf(apis, entry.name);
    if (!send) return [];
    const operation = (request: DeviceRequest = {}) =>
      // "info" only asks for the address.
      request.method === 'info' ? send(request) : pass(entry, request, () => send(request));
    return [[entry.name, operation] as const];
  });
  return { ...apis, ...Object.fromEntries(passing) } as DeviceApis;
}

/** Brings an extension and its machine together as the host does. The result takes them apart. */
export async function joinExtension(
  ext: ReportingExt,
  machine: SimulatedMachine,
  pass: Passage = (_, __, send) => send(),
): Promise<() => void> {
  const useNewProtocol = machine.model.protocol === 'new';
  if (useNewProtocol) machine.setSwitches({ usb: true });
  await machine.ready;
  const address = useNewProtocol ? machine.usbAddress : machine.address;
  const connector = createLanConnector(
    address,
    { useNewProtocol, aoa: true },
    { http: new HttpClient(), auth: byCable, createSocket: openNodeSocket },
  );
  ext.connected = false;
  await connector.connect();
  ext.useNewProtocol = useNewProtocol;
  ext.connector = {
    isLocalConnected: true,
    isCloudConnected: false,
    isMqttConnected: false,
    isNewProtocol: useNewProtocol,
    road: connector,
  } as LinkedConnector;
  ext.deviceInfo = { ...connector.deviceInfo, connectIdentity: address };
  connector.messageHandler = (message) => {
    // After its end, a socket may still deliver a message.
    if (connector.isConnected) ext.deviceCmdParsing(message);
  };
  const table = ext.getProtocolConfig('WIFI')!;
  const road = () => (ext.connector as LinkedConnector).road;
  const pipeline = new RequestPipeline({
    logger: connector.logger,
    ip: connector.ip,
    buildRequestBaseUrl: (...place) => connector.buildRequestBaseUrl(...place),
    assertAddress: () => road().assertAddress(),
    sendRequest: (...request) => road().sendRequest(...request),
  });
  const apis = letPass(pipeline.apiParserNext(table, address) as unknown as DeviceApis, table, pass);
  await ext.init({ apis, connectIdentity: address, closeConnect() {} }, 'WIFI');
  await ext.onConnected();
  return () => connector.disconnect(DisconnectReason.UserInitiated);
}

/** As `joinExtension`, for tests in which the link is lost and found again. */
export function linkApp(ext: ReportingExt, machine: SimulatedMachine) {
  let leave = () => {};
  const never = () => new Promise<never>(() => undefined);
  return {
    loseLink(): void {
      leave();
      if (ext.connector)
        ext.connector = { ...ext.connector, isLocalConnected: false, isCloudConnected: false };
      ext.emit('disconnect');
      ext.onDisconnect();
    },
    async findLink(): Promise<void> {
      leave = await joinExtension(ext, machine);
    },
    /** The app ends: nothing that it has begun goes on. */
    close(): void {
      leave();
      (ext.processManager as { destroy?(): void } | undefined)?.destroy?.();
      for (const name of Object.keys(ext.apis ?? {})) Object.assign(ext.apis!, { [name]: never });
      ext.connector = undefined;
      ext.connected = false;
    },
  };
}

/** Switches the machine off and on again, so quickly that nobody notices. */
export function loseWork(machine: SimulatedMachine): void {
  const { switches, job, ways } = machine;
  switches.power = false;
  job.stop();
  ways.onSwitch?.('power');
  switches.power = true;
}

/**
 * Puts the machine into the rest between two steps of its work: it reports to be idle, has nothing to stop, and takes no
 * other job. Calling the result ends the rest.
 */
export function beginRest(machine: Machine): () => void {
  const { job, mode } = machine;
  const { phase, current } = job;
  if (phase !== 'running') return () => undefined;
  let isDue = false;
  const resting = {
    prepare() {
      throw new MachineRefusal(503, 'device is busy');
    },
    stop() {
      throw new MachineRefusal(503, 'nothing to stop');
    },
    finish() {
      isDue = true;
    },
  };
  Object.assign(job, { phase: 'idle', current: undefined, ...resting });
  machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode });
  return () => {
    for (const name of Object.keys(resting)) Reflect.deleteProperty(job, name);
    Object.assign(job, { phase, current });
    if (isDue) job.finish();
  };
}

export async function restBetweenSteps(machine: Machine, ms = 1500): Promise<void> {
  const goOn = beginRest(machine);
  await sleep(ms);
  goOn();
}

/** From now on the requests only pass through the cloud, which takes no files. */
export function leaveLan(ext: DeviceExtBase, machine: SimulatedMachine, options?: CloudOptions): void {
  const road = joinByCloud(machine, options);
  ext.connector = {
    isLocalConnected: false,
    isCloudConnected: true,
    isMqttConnected: true,
    isNewProtocol: true,
    requestByCloud: (entry, request) => road.requestByCloud(entry, request),
    road,
  } as LinkedConnector;
}

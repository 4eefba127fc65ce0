import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { HttpClient } from '@/common/http-client';
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { LR380Ext } from '@/exts/LR380/lr380-ext';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import type { Authenticator } from '@/main/device/channel/connector-context';
import { DisconnectReason } from '@/main/device/channel/disconnect';
import { openNodeSocket } from '@/main/device/channel/fake-machine';
import { createLanConnector } from '@/main/device/channel/lan-connector';
import { freeAddress } from '@/tests/harness/free-address';
import { signKey } from '../cloud/sign-key';
import { startMachines } from '.';
import type { SimulatedMachine } from './simulated-machine';

const folder = await mkdtemp(join(tmpdir(), 'lasers-'));
const machines = await startMachines({
  address: await freeAddress(),
  dataFolder: folder,
  times: { job: 60_000, frame: 60_000, done: 20 },
});
afterAll(async () => {
  await machines.stop();
  await rm(folder, { recursive: true });
});
useFakePage({ isNative: true });

/** Whoever comes by a cable need not press the button. */
const byCable: Authenticator = {
  async authenticate({ request, setSessionToken }) {
    const data = { userID: 'user', userKey: signKey('user'), timezone: 'UTC', token: '' };
    const { sessionToken } = await request<{ sessionToken: string }>({ url: '/user/parity' }, { data });
    setSessionToken(sessionToken);
  },
};

/** Brings an extension and its machine together as the host does. */
async function connect(machine: SimulatedMachine, Laser: typeof SabloMaxDevice): Promise<SabloMaxDevice> {
  const useNewProtocol = machine.model.protocol === 'new';
  if (useNewProtocol) machine.setSwitches({ usb: true });
  await machine.ready;
  const address = useNewProtocol ? machine.usbAddress : machine.address;
  const connector = createLanConnector(
    address,
    { useNewProtocol, aoa: true },
    { http: new HttpClient(), auth: byCable, createSocket: openNodeSocket },
  );
  const files = { exists: async () => false, writeData: vi.fn() };
  const ext = createFakeLaser(Laser, { deviceContext: { fileHelper: files } });
  ext.connected = false;
  await connector.connect();
  onTestFinished(async () => {
    // The calibration files of the new protocol travel beside everything else.
    if (useNewProtocol) await vi.waitFor(() => expect(files.writeData).toHaveBeenCalledTimes(2));
    connector.disconnect(DisconnectReason.UserInitiated);
    machine.setSwitches({ lidOpen: false, keyInserted: true, usb: false });
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  ext.useNewProtocol = useNewProtocol;
  ext.connector = {
    isLocalConnected: true,
    isCloudConnected: false,
    isMqttConnected: false,
    isNewProtocol: useNewProtocol,
  };
  ext.deviceInfo = { ...connector.deviceInfo, connectIdentity: address };
  connector.messageHandler = ext.deviceCmdParsing.bind(ext) as typeof connector.messageHandler;
  const apis = connector.apiParserNext(ext.getProtocolConfig('WIFI')!, address) as unknown as DeviceApis;
  await ext.init({ apis, connectIdentity: address, closeConnect() {} }, 'WIFI');
  await ext.onConnected();
  return ext;
}

const [sablo, oldSablo, lr330, lr360, lr380] = machines.list as SimulatedMachine[];

describe.each([
  { protocol: 'new', machine: sablo! },
  { protocol: 'old', machine: oldSablo! },
])('a Sablo Max of the $protocol protocol', ({ machine }) => {
  test('tells what it is and how it stands', async () => {
    const ext = await connect(machine, SabloMaxExt);
    expect(ext.instanceId).toBe(`SabloMax:${machine.model.sn}`);
    expect(ext.deviceInfo).toMatchObject({
      name: machine.model.name,
      version: machine.model.firmware,
      currentStatus: 'IDLE',
      fillLight: 51,
      gapClose: true,
      UsbKeyLockStatus: true,
      ConveyorURate: 100,
      workTime: 1.5,
      power: [20, 2],
      connected: true,
    });
  });

  test('is followed by its extension', async () => {
    const ext = await connect(machine, SabloMaxExt);
    const becomes = (info: object) => vi.waitFor(() => expect(ext.deviceInfo).toMatchObject(info));
    machine.setSwitches({ lidOpen: true });
    await becomes({ gapClose: false });
    machine.setSwitches({ lidOpen: false });
    await becomes({ gapClose: true });

    machine.program = { motion: '' };
    machine.job.prepare({ kind: 'processing', taskId: 't1' });
    await becomes({ currentStatus: 'BEFORE_START', isInProcessing: true });
    machine.pressButton();
    await becomes({ currentStatus: 'START_PROCESS' });
    await ext.pauseProcessingCore();
    expect(machine.job.phase).toBe('paused');
    expect(ext.deviceInfo.currentStatus).toBe('PAUSE_PROCESS');
    machine.pressButton();
    await becomes({ currentStatus: 'START_PROCESS' });
    machine.setSwitches({ keyInserted: false });
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    await becomes({ currentStatus: 'CANCEL_PROCESS', isInProcessing: false, UsbKeyLockStatus: false });
  });

  test('keeps its settings when it refuses new ones', async () => {
    const ext = await connect(machine, SabloMaxExt);
    await ext.setFillLightBrightBack(100);
    expect([machine.configs.fillLightBrightBack, ext.deviceInfo.fillLight]).toEqual([255, 100]);
    machine.setSwitches({ refuses: true });
    onTestFinished(() => machine.setSwitches({ refuses: false }));
    await expect(ext.setFlameAlarm(false)).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    expect(ext.deviceInfo.flameAlarm).toBe(true);
  });
});

test.each([
  { name: 'LR330', machine: lr330!, Laser: LR330Ext },
  { name: 'LR360', machine: lr360!, Laser: LR360Ext },
  { name: 'LR380', machine: lr380!, Laser: LR380Ext },
])('an $name connects too', async ({ machine, Laser }) => {
  const ext = await connect(machine, Laser);
  expect(ext.instanceId).toBe(`${machine.model.deviceCode}:${machine.model.sn}`);
  expect(ext.deviceInfo).toMatchObject({ currentStatus: 'IDLE', gapClose: true });
  machine.setSwitches({ lidOpen: true });
  await vi.waitFor(() => expect(ext.deviceInfo.gapClose).toBe(false));
});

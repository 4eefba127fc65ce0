/*
 * Runs a simulated press, a local cloud and an extension instance together, so that tests can
 * drive the extension against the press's state. One cloud serves the whole file, while connecting
 * binds a press to its first user and attaches an extension, inside a running test because cleanup
 * hangs on that test's end. Calls leave through the extension's API table and an optional hook to
 * the cloud's device, and the device's messages return through a listener.
 */
import { afterAll, beforeEach, onTestFinished, vi } from 'vitest';
import { fakeContexts, fakeLink } from '@/ext-framework/core/fake-ext';
import { ew550ApiTable } from '@/exts/EW550/api';
import { Ew550Ext } from '@/exts/EW550/ew550-ext';
import type { Ew550Mode, ModeConfig } from '@/exts/EW550/modes';
import { simulated } from '@/exts/EW550/simulated';
import { startCloud } from '@/sim/cloud';
import { freeAddress } from '@/tests/harness/free-address';
import { joinCloud } from '../cloud-link';
import type { Passage } from '../join-extension';
import { Machine } from '../machine';

/** Heat presses, and a cloud between them and the app, for the tests of a file. */
export async function startPresses() {
  const cloud = await startCloud({ address: await freeAddress() });
  afterAll(() => cloud.stop());
  const [owner] = cloud.state.users;

  beforeEach(() => {
    vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
    // Vitest runs a function returned from beforeEach as cleanup after that test.
    return () => vi.unstubAllGlobals();
  });

  /** The press and its extension, with the cloud between them. */
  async function connect(pass?: Passage) {
    const [model] = simulated;
    const machine = new Machine(model!, { address: '127.0.0.2', dataFolder: '', times: {} as never });
    joinCloud(machine, cloud.state.devices, owner!);
    // Each connect takes the same first model and cloudId, so the binding must not outlive its
    // test in the shared cloud.
    onTestFinished(() => cloud.state.devices.unbind(model!.cloudId));
    // Held outside attach, so a second startApp sees what the first one saved, like an app
    // restart.
    const stored = new Map<string, unknown>();
    const startApp = () => attach(machine, stored, pass);
    const namesOf = (mode: Ew550Mode) =>
      (machine.configs[mode] as ModeConfig).material!.map(({ name }) => name);
    return { machine, namesOf, startApp, ...(await startApp()) };
  }

  /** Starts the app on a phone with these stored values, and connects it to the press. */
  async function attach(
    machine: Machine,
    stored: Map<string, unknown>,
    pass: Passage = (_, __, send) => send(),
  ) {
    const { device } = cloud.state.devices.find(owner!, machine.model.cloudId)!;
    const utils = {
      storage: () => ({
        get: (name: string) => stored.get(name),
        set: (name: string, value: unknown) => void stored.set(name, value),
      }),
      gtmDeviceException() {},
      getDomain: () => ({ domain: { orvel: `${cloud.url}/orvel` } }),
      getLocalUToken: () => 'desktop-user-token',
    };
    const ext = new Ew550Ext(fakeContexts({ appContext: { utils } }), 'Mobile');
    const told: { eventType: string; payload: unknown }[] = [];
    ext.on('EXTENSION_MESSAGE', ({ eventType, payload }) => told.push({ eventType, payload }));

    const ask = async (type: string, url: string, data: object = {}) => {
      const request = { transactionId: 1, method: type.toUpperCase(), deviceID: device.id, params: {} };
      const reply = await device.request({
        ...request,
        path: `/v1${url}`,
        data: data as Record<string, unknown>,
      });
      // A non-zero code rejects with the whole reply, not an Error; a reply of code 0 without data
      // resolves to {}.
      if ((reply as { code: number }).code !== 0) throw reply;
      return (reply as { data?: unknown }).data ?? {};
    };
    const apis = ew550ApiTable(ext).map((entry) => {
      const { name, type, url, transformResult } = entry;
      // Entries with transformResult send no request: they are answered from the device's
      // description, and the data is ignored.
      const send = async ({ data }: { data?: object } = {}) =>
        transformResult ? transformResult(device.describe()) : ask(type!, url!, data);
      return [name, (request: { data?: object } = {}) => pass(entry, request, () => send(request))];
    });
    const hear = (_: unknown, id: string, message: object) => {
      if (id === device.id && ext.connected) ext.deviceMqttMsgParsing(message);
    };
    cloud.state.devices.on('message', hear);
    // Until the test ends, an earlier attach keeps listening beside a later one.
    onTestFinished(() => void cloud.state.devices.off('message', hear));
    ext.useNewProtocol = true;
    await ext.init(fakeLink(Object.fromEntries(apis)), 'WIFI');
    ext.connected = true;
    // Filters at call time, so a later call also includes newer events, in the order they were
    // emitted.
    const payloads = (type: string) =>
      told.filter(({ eventType }) => eventType === type).map((e) => e.payload);
    return { ext, payloads };
  }

  return { cloud, connect };
}

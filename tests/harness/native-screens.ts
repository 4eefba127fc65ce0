import { expect } from 'vitest';
import type { BridgeNotification } from '@/main/device-src-bridge/core/notifications';
import { callPage } from '@/sim/phone/call';
import { startCloud } from './cloud';
import type { AppSystem } from './in-app';
import { startMachines } from './machines';
import { openPage } from './page';
import { startPhone } from './phone';

type Payload = Record<string, unknown>;

interface NativeScreens {
  speed?: number;
  contentId?: string;
  /** Serial numbers of machines beside which a second one of the model stands. */
  twins?: readonly string[];
  /** The page runs inside the app of this system. */
  inApp?: AppSystem;
}

/** The app beside a phone, a cloud and machines of its own, as the phone's native screens drive it. */
export async function startNativeScreens(options: NativeScreens = {}) {
  const phone = await startPhone();
  if (options.contentId) phone.host.contentId = options.contentId;
  const cloud = await startCloud(phone.address);
  const machines = await startMachines(phone, cloud, options);
  const { page, errors } = await openPage(phone.address, cloud.url, options);
  const isReady = () =>
    page.waitForFunction(() => globalThis.__orvelBridgeDispatch && document.querySelector('#app > *'));
  await isReady();

  const ask = (url: string, payload?: unknown) => callPage(url, payload, { address: phone.address });
  /** Fails when the call does. */
  async function call<T = unknown>(url: string, payload?: unknown): Promise<T> {
    const { code, msg, data } = await ask(url, payload);
    expect(code, `${url}: ${msg}`).toBe('SUCCESS');
    return data as T;
  }

  /** The app's messages to the screens with this name, oldest first. */
  const pushes = <T = Payload>(name: string): T[] =>
    phone.notices
      .map(({ value }) => value as BridgeNotification | undefined)
      .filter((notice) => notice?.name === name)
      .map((notice) => notice!.payload as T);
  const lastPush = <T = Payload>(name: string): T | undefined => pushes<T>(name).at(-1);

  /** Connects the machine over the LAN, as soon as it is found there. */
  async function connect(sn: string): Promise<void> {
    await ask('scanDevice');
    const find = () =>
      lastPush<Payload[]>('onlineDeviceList')?.find((device) => device.sn === sn && device.isLocalOnline);
    await expect.poll(find).toBeDefined();
    await call('connectExt', { deviceItem: find() });
    await expect.poll(() => call('deviceInfo')).toMatchObject({ snCode: sn });
  }

  const { machineOf } = machines;
  return { cloud, phone, page, errors, isReady, machineOf, ask, call, pushes, lastPush, connect };
}

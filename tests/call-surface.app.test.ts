import { expect, test } from 'vitest';
import type { BridgeNotification } from '@/main/device-src-bridge/core/notifications';
import { callPage } from '@/sim/phone/call';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const sablo = machines.list[0]!;
const { page, errors } = await openPage(phone.address, cloud.url);
await page.waitForFunction(() => globalThis.__orvelBridgeDispatch && document.querySelector('#app > *'));

const call = (url: string, payload?: unknown) => callPage(url, payload, { address: phone.address });

/** What the native screens were told under these names, oldest first. */
function pushes(...names: string[]): [name: string, payload: unknown][] {
  return phone.notices
    .filter(({ method }) => method === 'bridgeNotify')
    .map(({ value }) => value as BridgeNotification)
    .filter(({ name }) => names.includes(name))
    .map(({ name, payload }) => [name, payload]);
}
const lastPush = (name: string) => pushes(name).at(-1)?.[1];

test('the native screens find a machine, connect it, rename it and let it go', async () => {
  // With its line to the cloud it would stay connected to the end.
  sablo.setSwitches({ cloud: false });
  await sablo.ready;
  const answers = async (...urls: string[]) => {
    const data = await Promise.all(urls.map(async (url) => (await call(url)).data));
    return Object.assign({}, ...data);
  };
  const done = { code: 'SUCCESS', msg: '', data: null };
  const findSablo = () =>
    (lastPush('onlineDeviceList') as Record<string, unknown>[] | undefined)?.find(
      ({ deviceName, isLocalOnline }) => deviceName === 'Sablo Max' && isLocalOnline,
    );

  expect(await call('scanDevice')).toEqual(done);
  await expect.poll(findSablo, { timeout: 15_000 }).toBeDefined();
  expect(await call('connectExt', { deviceItem: findSablo() })).toEqual(done);
  await expect.poll(() => lastPush('currentDeviceConnected')).toBe(true);
  const state = await answers('currentInstanceId', 'extId', 'currentStatus', 'connected', 'deviceInfo');
  const instanceId = 'SabloMax:LR320SIM0001';
  expect(state).toMatchObject({ instanceId, extId: 'SabloMax', status: 'IDLE', deviceName: 'Sablo Max' });

  expect(await call('setDeviceName', { name: 'Workshop' })).toEqual(done);
  await expect.poll(() => lastPush('currentDeviceInfo')).toMatchObject({ name: 'Workshop' });

  expect(await call('closeConnect', { instanceId })).toEqual(done);
  await expect.poll(() => lastPush('currentDeviceStatus')).toBe('DISCONNECT');
  expect(await answers('connected')).toEqual({ connected: false });

  const states = ['currentInstanceId', 'currentExtId', 'currentDeviceStatus', 'currentDeviceConnected'];
  expect(pushes(...states)).toEqual([
    ['currentInstanceId', instanceId],
    ['currentExtId', 'SabloMax'],
    ['currentDeviceStatus', 'IDLE'],
    ['currentDeviceConnected', true],
    ['currentDeviceConnected', false],
    ['currentDeviceStatus', 'DISCONNECT'],
  ]);
  expect(errors).toEqual([]);
});

test.each([
  ['a garbled', '{"name":'],
  ['a huge', { name: new Array(100_000).fill('x'.repeat(100)) }],
  ['a hostile', JSON.parse('{"__proto__":{"name":"x"},"constructor":{"prototype":{}}}')],
])('%s payload is refused with its envelope', async (_, payload) => {
  expect(await call('setDeviceName', payload)).toMatchObject({ code: 'INVALID_PAYLOAD', data: null });
  expect(errors).toEqual([]);
});

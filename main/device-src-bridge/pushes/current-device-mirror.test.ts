import { expect, test, vi } from 'vitest';
import { nextTick, ref, shallowReactive } from 'vue';
import { type MirroredParts, mirrorCurrentDevice } from './current-device-mirror';

const lists = vi.hoisted(() => [] as unknown[]);
vi.mock('./native-side', () => ({
  async tellNative() {},
  tellWhenNew: (read: () => unknown) => () => void lists.push(read()),
}));

test('the native side hears of a machine that comes behind a change of the clock', async () => {
  vi.useFakeTimers();
  const list = shallowReactive({ deviceList: [{ name: 'Tarvo' }], allDevices: [] });
  const device = { connectedExts: new Map(), connectStatus: {} };
  for (const name of ['currentInstanceId', 'ext', 'extId', 'deviceData', 'currentStatus', 'connected'])
    Object.assign(device, { [name]: ref() });
  Object.assign(device, { deviceInfo: ref({}) });
  const parts = { deviceManager: device, onlineDeviceManager: list, mqttClient: {} };
  mirrorCurrentDevice(parts as unknown as MirroredParts, { rebindProcessingStateListener() {} } as never);
  const find = async (name: string) => {
    list.deviceList = [...list.deviceList, { name }];
    await nextTick();
  };
  await find('Gavro');
  vi.setSystemTime(Date.now() - 3_600_000);
  await find('Velmora');
  await vi.advanceTimersByTimeAsync(1000);
  expect(lists.at(-1)).toEqual([{ name: 'Tarvo' }, { name: 'Gavro' }, { name: 'Velmora' }]);
  vi.useRealTimers();
});

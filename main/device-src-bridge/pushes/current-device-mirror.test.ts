/*
 * Checks what `mirrorCurrentDevice` tells the native side, which is replaced by two recorders:
 * `lists` for the device lists and `told` for the other calls. Both are shared by the tests, so a
 * test looks at the last entry or clears the recorder first.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { nextTick, ref, shallowReactive } from 'vue';
import { emitAuthState } from '../../device/auth/auth-state';
import { type MirroredParts, mirrorCurrentDevice } from './current-device-mirror';

/**
 * `vi.mock` is moved above the imports, so its factory can only use variables that are hoisted as
 * well.
 */
const { lists, told } = vi.hoisted(() => ({ lists: [] as unknown[], told: vi.fn() }));
// The proxy answers to any method name and records it as the first argument: `to.authState(x)`
// becomes `told('authState', x)`.
vi.mock('./native-side', () => ({
  async tellNative(tell: (to: object) => void) {
    tell(new Proxy({}, { get: (_, name) => told.bind(undefined, name) }));
  },
  // Records at every call, without comparing with the list before.
  tellWhenNew: (read: () => unknown) => () => void lists.push(read()),
}));

/**
 * Returns the fake device, so that a test can change its refs afterwards.
 */
function mirror(list: object): Record<string, { value: unknown }> {
  const device = { connectedExts: new Map(), connectStatus: {} };
  for (const name of ['currentInstanceId', 'ext', 'extId', 'deviceData', 'currentStatus', 'connected'])
    Object.assign(device, { [name]: ref() });
  Object.assign(device, { deviceInfo: ref({}) });
  const parts = { deviceManager: device, onlineDeviceManager: list, mqttClient: {} };
  mirrorCurrentDevice(parts as unknown as MirroredParts, { rebindProcessingStateListener() {} } as never);
  return device as never;
}

test('the native side gets a new machine in the list, also after the clock was set back', async () => {
  vi.useFakeTimers();
  const list = shallowReactive({ deviceList: [{ name: 'Tarvo' }], allDevices: [] });
  mirror(list);
  const find = async (name: string) => {
    list.deviceList = [...list.deviceList, { name }];
    await nextTick();
  };
  await find('Gavro');
  // The clock goes back an hour between the two finds. A wait reckoned from the time of day could
  // then last far longer than the second allowed below.
  vi.setSystemTime(Date.now() - 3_600_000);
  await find('Velmora');
  await vi.advanceTimersByTimeAsync(1000);
  expect(lists.at(-1)).toEqual([{ name: 'Tarvo' }, { name: 'Gavro' }, { name: 'Velmora' }]);
  vi.useRealTimers();
});

// Both rows have the same address and the offline one comes first, so taking the first match would
// give "1" and fail.
test('a prompt for the button names the machine that has the address now, not one that is off', () => {
  vi.stubGlobal('KWS', {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const [ip, state] = ['10.0.0.1', 'waiting'] as const;
  const rows = ['1', '2'].map((id) => ({ id, ip, sn: `SN${id}`, isOnline: id === '2' }));
  mirror({ deviceList: rows, allDevices: rows });
  emitAuthState({ ip, state });
  expect(told).toHaveBeenLastCalledWith('authState', { ip, deviceId: '2', sn: 'SN2', state });
});

test('the state of the machine to which the user turns is not told as that of the one before', async () => {
  const device = mirror({ deviceList: [] });
  // Drops what was told during the set-up, as the order is counted from here.
  told.mockClear();
  // The list reports the machine while it becomes the current one.
  device.currentStatus!.value = 'FINISH_PROCESS';
  // The id is set after the status but within the same tick, and still has to be told first.
  device.currentInstanceId!.value = 'LR360:A';
  await nextTick();
  expect(told.mock.calls.slice(0, 2)).toEqual([
    ['currentInstance', 'LR360:A'],
    ['currentStatus', 'FINISH_PROCESS'],
  ]);
});

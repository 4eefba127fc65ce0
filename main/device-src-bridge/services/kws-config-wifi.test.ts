/*
 * Exercises the service through which native screens set up machines. Most tests run it with the
 * real view model and replace only the cloud, the phone or the link by small objects, so a call
 * travels through events, state and effects as in the app. Results are read from the notifications
 * or from the parts that the service was given. Notification routes, timers and the console spy
 * are shared by all tests, so each test that changes them restores them when it finishes.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { nextTick } from 'vue';
import { sleep } from '@/common/timing';
import { BleConfigWifiViewModel } from '../../device/provisioning/ble-config-wifi-view-model';
import { BoundDeviceNotices } from '../../device/provisioning/run/bound-device-notices';
import { setNotificationRoutes } from '../core/notifications';
import { KwsConfigWifi } from './kws-config-wifi';

test('when two machines are removed at once, only the one that the cloud has removed disappears', async () => {
  const http = {
    // The cloud accepts the removal of A with code 0 and refuses that of B with code 500.
    send: async ({ data }: { data: { deviceId: string } }) => ({
      data: data.deviceId === 'A' ? { code: 0 } : { code: 500 },
    }),
  };
  const services = { cloud: { http, getToken: () => 'token', getHost: () => 'host' } };
  const removed: string[] = [];
  const listed = new Set(['A', 'B']);
  const service = new KwsConfigWifi({
    createViewModel: () => new BleConfigWifiViewModel(services as never, true),
    notices: {} as never,
    findDevice: (id) => (listed.has(id) ? ({ id } as never) : undefined),
    readDevices: async () => undefined,
    removeDevice: ({ id }) => removed.push(id),
  });
  // Both calls look up their device at once, before anything is awaited. That is why A can still
  // be handed to `removeDevice` after it has left `listed`.
  for (const id of ['A', 'B']) service.unBindDevice(id);
  // The list is updated before the cloud has answered.
  listed.delete('A');
  await vi.waitFor(() => expect(removed).not.toEqual([]));
  expect(removed).toEqual(['A']);
});

test('after a set-up that the phone has cut off by ending the page, the native screens show no link any more', () => {
  const pushed: unknown[] = [];
  setNotificationRoutes({
    client: () => ({ bridgeNotify: ({ name, payload }) => pushed.push([name, payload]) }),
  });
  onTestFinished(() => setNotificationRoutes({}));
  // Needs no parts and no view model, because the initial state is pushed directly.
  new KwsConfigWifi({} as never).tellLeftRunIsOver();
  expect(pushed).toContainEqual(['bleConnectStatus', 'DISCONNECTED']);
});

test('the names of the networks around reach no log', async () => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const viewModel = new BleConfigWifiViewModel({} as never, true);
  new KwsConfigWifi({ createViewModel: () => viewModel } as never).initBleViewModel();
  viewModel.updateState({ wifiList: [{ name: 'The Millers', signal: '-50' }] });
  // The state watcher gets a tick to run before the log is read.
  await nextTick();
  const logged = JSON.stringify(log.mock.calls);
  // The text and the count are neighbouring arguments of one log call, so the JSON shows them side
  // by side. The 1 is the length of the list.
  expect(logged).toContain('wifiList changed",1');
  expect(logged).not.toContain('Millers');
});

test('whether a machine works is not guessed while the cloud does not tell', async () => {
  // An answer of `undefined` must not be read as "not at work", so the call has to reject instead
  // of resolving to false.
  const service = new KwsConfigWifi({ readDevices: async () => undefined } as never);
  await expect(service.isAtWork('A')).rejects.toThrow('does not tell');
});

test.each([
  { when: 'the phone still asks for a permission', isOpen: [true] },
  { when: 'Bluetooth was switched on after the phone was asked', isOpen: [false, true] },
])('a machine that is tapped is connected, though $when', async ({ isOpen }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const yes = async () => true;
  const connectBlueToothDevice = vi.fn(yes);
  const services = {
    link: { connectBlueToothDevice },
    phone: {
      isAndroid: () => false,
      permission: { isLocationOpen: yes, isGrantedLocationPermission: yes, isAccuracyLocationOpen: yes },
      bluetooth: () => ({
        // Each call uses up one answer. With `[false, true]` Bluetooth is off at the first
        // question and on at the second.
        isOpenBluetooth: async () => isOpen.shift(),
        isGrantedBluetoothPermission: async () => -1,
        // The permission takes five seconds of fake time, so the tap below comes while the check
        // is still waiting. The twelve seconds that follow leave room for the rest.
        grantBluetoothPermission: () => sleep(5000).then(yes),
      }),
    },
  };
  const createViewModel = () => new BleConfigWifiViewModel(services as never, true);
  const service = new KwsConfigWifi({ createViewModel } as never);
  service.checkPermission();
  // Sent right after the check, without waiting for it. The tap must survive that and lead to
  // exactly one connection.
  service.connectDevice('A', 'Tarvo');
  await vi.advanceTimersByTimeAsync(12_000);
  expect(connectBlueToothDevice).toHaveBeenCalledOnce();
});

test('the native screens learn which machine has joined, though the machine’s own message got lost', async () => {
  vi.useFakeTimers();
  const pushed: unknown[] = [];
  setNotificationRoutes({
    client: () => ({ bridgeNotify: ({ name, payload }) => pushed.push([name, payload]) }),
  });
  onTestFinished(() => {
    vi.useRealTimers();
    setNotificationRoutes({});
  });
  const http = { send: async () => ({ data: { code: 0, data: { bindCode: 'code' } } }) };
  const cloud = { http, getToken: () => 'token', getHost: () => 'host' };
  // The same instance goes to the view model and to the service, so that both learn of the notice
  // recorded below.
  const notices = new BoundDeviceNotices();
  // Sending succeeds, but nothing ever comes back from the machine. The success can therefore only
  // stem from the cloud's notice.
  const services = { cloud, notices, getUserId: () => 'user', link: { sendBlueToothData: async () => {} } };
  const createViewModel = () => new BleConfigWifiViewModel(services as never, true);
  const service = new KwsConfigWifi({ createViewModel, notices } as never);
  service.bindDevice();
  await vi.advanceTimersByTimeAsync(1000);
  notices.record({ deviceId: '7' });
  await vi.advanceTimersByTimeAsync(100_000);
  // Other notifications are allowed, and their order is not checked.
  expect(pushed).toEqual(
    expect.arrayContaining([
      ['bleBoundDevice', { deviceId: '7' }],
      ['bleBindSuccess', {}],
    ]),
  );
});

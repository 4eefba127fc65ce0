/*
 * Tests the scan and the connects of the device list with one listed machine and a stubbed device
 * manager. Each test sets how connectExt answers, sends events to a fresh model and reads the
 * state and the effects that result. Time limits are tested with fake timers, and promises that
 * never settle stand for a machine or a phone that doesn't answer.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { nextTick, shallowReactive } from 'vue';
import { sleep } from '@/common/timing';
import type { Ext } from '@/ext-framework/contract/ext';
import { PlatformUtil } from '@/main/shell/app/platform-util';
import { deviceManager, onlineDeviceManager } from '../../app';
import { emitAuthState } from '../../auth/auth-state';
import type { DeviceItem } from '../../list/device-item';
import { ShownList } from '../../list/shown-list';
import {
  ConnectOnlineDeviceEvent,
  DeviceScanViewModel,
  ResetConnectFailCountEvent,
  ScanOnlineDevicesEvent,
} from './device-scan-view-model';

/**
 * Shared by all tests, so its calls and answers have to be reset after each one.
 */
const connectExt = vi.fn<typeof deviceManager.connectExt>();
let device: DeviceItem;
let model: DeviceScanViewModel;

beforeEach(() => {
  vi.spyOn(deviceManager, 'connectExt').mockImplementation(connectExt);
  // Reactive, so that a changed field reaches the model's watcher as it would in the real list.
  device = shallowReactive({ id: '1', ip: '10.0.0.1' } as DeviceItem);
  const list = new ShownList(() => [device], {});
  vi.spyOn(onlineDeviceManager, 'createList').mockReturnValue(list);
  vi.spyOn(onlineDeviceManager, 'findDevice').mockImplementation((id) => (id === '1' ? device : undefined));
  vi.spyOn(onlineDeviceManager, 'stopScanDevice').mockImplementation(() => {});
  model = new DeviceScanViewModel();
});

afterEach(() => {
  // Destroyed before the mocks are restored, as onDestroy still calls stopScanDevice, which must
  // be the stub.
  model.onDestroy();
  vi.restoreAllMocks();
  vi.useRealTimers();
  connectExt.mockReset();
});

const connect = (id = '1') => model.sendEvent(new ConnectOnlineDeviceEvent(id));

it('tells pages of every change in a row', async () => {
  const before = model.uiState.onlineDeviceList;
  device.isLocalOnline = true;
  // The watcher runs only in the next flush. It copies the array, so a change inside a row gives
  // the list a new identity.
  await nextTick();
  expect(model.uiState.onlineDeviceList).not.toBe(before);
});

it('offers the diagnosis from the third failure in a row on', async () => {
  const offers: boolean[] = [];
  const fail = async () => {
    // Clears the last offer; otherwise the one from the third attempt would also be counted for
    // later ones.
    model.sendEffect({ showDetectionDialog: undefined });
    await connect();
    offers.push(model.uiEffect.showDetectionDialog?.id === '1');
  };
  connectExt.mockRejectedValue(new Error('refused'));
  // The counts go 1, 2, 3, 4 against a threshold of 3. The reset sets 0, so the fifth failure
  // counts as 1 and offers nothing.
  for (let attempt = 0; attempt < 4; attempt++) await fail();
  model.sendEvent(new ResetConnectFailCountEvent('1'));
  await fail();
  expect(offers).toEqual([false, false, true, true, false]);
  expect(onlineDeviceManager.curFailDeviceId).toBe('1');
  expect(model.uiEffect.showToast?.msgKey).toBe('t7k_app.connection_failed_check');
});

it('a machine that restarts during its update is not called unreachable, as the user might switch it off', async () => {
  Object.assign(device, { deviceCode: 'LR360', sn: 'SN1' });
  const updating = { firmware: { isUpdatingFirmware: true } } as unknown as Ext;
  // The model builds this id from the device code and the serial number, which is why both are
  // assigned above.
  vi.spyOn(deviceManager, 'getExt').mockImplementation((id) => (id === 'LR360:SN1' ? updating : undefined));
  connectExt.mockRejectedValue(new Error('refused'));
  // Three failures would normally bring the dialog, but a failure during an update returns before
  // it is counted.
  for (let attempt = 0; attempt < 3; attempt++) await connect();
  expect(model.uiEffect.showToast?.msgKey).toBe('device.firmware.updating_tip2');
  expect(model.uiEffect.showDetectionDialog).toBeUndefined();
});

it('somebody has to go to a machine that was lost at work', async () => {
  Object.assign(device, { deviceCode: 'LR360', sn: 'SN1' });
  vi.spyOn(deviceManager, 'getExt').mockReturnValue({ job: { isWorking: true } } as unknown as Ext);
  connectExt.mockRejectedValue(new Error('refused'));
  await connect();
  expect(model.uiEffect.showToast?.msgKey).toBe('device.connect.lost_at_work');
});

it('connects one machine at a time and waits 20 s for it', async () => {
  vi.useFakeTimers();
  connectExt.mockReturnValue(new Promise(() => {}));
  const first = connect();
  // Returns at once, because the first attempt has already set connectLoadingVisible.
  await connect();
  // One millisecond before the limit the attempt must still be open; the next step of 1 ms ends
  // it.
  await vi.advanceTimersByTimeAsync(19_999);
  expect(connectExt).toHaveBeenCalledOnce();
  expect(connectExt.mock.calls[0]![0]).toBe(device);
  expect(model.uiState.connectLoadingVisible).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  await first;
  expect(model.uiState.connectLoadingVisible).toBe(false);
  expect(model.uiEffect.connectSuccess).toBeUndefined();
});

it.each([
  { hasButton: false, isGivenUp: true },
  { hasButton: true, isGivenUp: false },
])(
  'a tap is given up when its time is over, unless the machine waits for its button: %o',
  async ({ hasButton, isGivenUp }) => {
    vi.useFakeTimers();
    // The model remembers this number right after connectExt and hands it back when it gives up.
    vi.spyOn(deviceManager, 'lastTap', 'get').mockReturnValue(7);
    const giveUp = vi.spyOn(deviceManager, 'giveUpTap');
    connectExt.mockReturnValue(new Promise(() => {}));
    const tapped = connect();
    await vi.advanceTimersByTimeAsync(5000);
    if (hasButton) emitAuthState({ ip: '10.0.0.1', state: 'waiting', timeoutSec: 15 });
    // 5 s and 35 s make 40 s, two full periods of 20 s. With the button the first timeout starts a
    // second period, and even when that ends the tap is kept, as the waiting state has cleared it
    // in the model.
    await vi.advanceTimersByTimeAsync(35_000);
    await tapped;
    expect(giveUp.mock.calls).toEqual(isGivenUp ? [[7]] : []);
  },
);

it('a machine whose button is pressed late does not count as unreachable', async () => {
  vi.useFakeTimers();
  // 21 s is past the first limit but inside the second period, which begins only because the
  // machine reported that it waits for its button.
  connectExt.mockReturnValue(sleep(21_000).then(() => ({ connected: true }) as Ext));
  void connect();
  await vi.advanceTimersByTimeAsync(2000);
  emitAuthState({ ip: '10.0.0.1', state: 'waiting', timeoutSec: 15 });
  await vi.advanceTimersByTimeAsync(19_000);
  expect(model.uiEffect.connectSuccess).toBeDefined();
  expect(model.uiEffect.showToast).toBeUndefined();
});

it('a machine that connects after the user has left the list does not take the place of the current one', async () => {
  vi.spyOn(deviceManager, 'lastTap', 'get').mockReturnValue(7);
  const giveUp = vi.spyOn(deviceManager, 'giveUpTap');
  connectExt.mockReturnValue(new Promise(() => {}));
  void connect();
  // Before connectExt is called there is no open tap, so onDestroy would have nothing to give up.
  await vi.waitFor(() => expect(connectExt).toHaveBeenCalled());
  model.onDestroy();
  expect(giveUp.mock.calls).toEqual([[7]]);
});

it('a machine is not connected if the user leaves the list before the phone allows the network', async () => {
  // The promise's executor runs at once and replaces this placeholder, so the test can answer
  // after the page is gone.
  let allow = (_: boolean) => {};
  const answer = new Promise<boolean>((resolve) => {
    allow = resolve;
  });
  vi.spyOn(PlatformUtil, 'requestNetPermission').mockReturnValue(answer);
  const tapped = connect();
  model.onDestroy();
  allow(true);
  await tapped;
  expect(connectExt).not.toHaveBeenCalled();
});

it('fails for a machine that is no longer listed', async () => {
  await connect('2');
  expect(connectExt).not.toHaveBeenCalled();
  expect(model.uiEffect.showToast).toBeDefined();
});

it('a phone that does not tell whether the network is allowed does not block the list', async () => {
  vi.useFakeTimers();
  vi.spyOn(PlatformUtil, 'requestNetPermission').mockReturnValue(new Promise(() => {}));
  const scan = vi.spyOn(onlineDeviceManager, 'scanDevice').mockResolvedValue();
  connectExt.mockResolvedValue({ connected: true } as Ext);
  void model.sendEvent(new ScanOnlineDevicesEvent(['LR360']));
  void connect();
  // Both events ask for the permission at the same moment, so one wait of 5 s ends both questions.
  // No answer counts as allowed.
  await vi.advanceTimersByTimeAsync(5000);
  expect(scan).toHaveBeenCalled();
  expect(model.uiEffect.connectSuccess).toBeDefined();
});

it.each([true, false])(
  'a user who refuses the local network still reaches his machines through the cloud: %s',
  async (isOnline) => {
    vi.spyOn(PlatformUtil, 'requestNetPermission').mockResolvedValue(false);
    const scan = vi.spyOn(onlineDeviceManager, 'scanDevice').mockResolvedValue();
    connectExt.mockResolvedValue({ connected: true } as Ext);
    device.isOnline = isOnline;
    await model.sendEvent(new ScanOnlineDevicesEvent(['LR360']));
    expect(scan).toHaveBeenCalled();
    // Kept to compare identities later: a second refusal would send a new object.
    const told = model.uiEffect.showGrantNetPermissionDialog;
    expect(told).toBeDefined();
    await connect();
    // An online machine connects without another question. The offline one asks again, is refused,
    // and so ends without success and with a second dialog.
    expect(Boolean(model.uiEffect.connectSuccess)).toBe(isOnline);
    // Told only once, as a second dialog would cover the machine's page.
    expect(model.uiEffect.showGrantNetPermissionDialog === told).toBe(isOnline);
  },
);

it('starts no scan for a page that is gone', async () => {
  const scan = vi.spyOn(onlineDeviceManager, 'scanDevice').mockResolvedValue();
  const started = model.sendEvent(new ScanOnlineDevicesEvent(['LR360']));
  // The scan is still waiting for the permission here. It checks after the answer whether the page
  // is alive, and stops.
  model.onDestroy();
  await started;
  expect(scan).not.toHaveBeenCalled();
});

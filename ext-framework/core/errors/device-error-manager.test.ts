/*
 * Drives DeviceErrorManager through its public methods, with the extension and the native bridge
 * replaced by stubs, and reads the results from the queue, the dialog state and the recorded
 * calls. Errors go in by insertDeviceError and leave when the user answers, the machine withdraws
 * them or the device goes away. Tests about late taps, flickering and long silence run on fake
 * timers, so that time moves by exact steps. Managers share one set of open dialogs, which is why
 * some tests create two of them.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DeviceException } from '../../contract/device-exception';
import type { ExtMessageBase } from '../base/ext-message-base';
import { DeviceErrorManager } from './device-error-manager';

const openNative = { deviceWarning: vi.fn(), openWebInApp: vi.fn() };
const showDeviceErrorModal = vi.fn();

// The mocks are shared by the tests of this file, so their recorded calls must be cleared before
// each one, or the call counts below would add up.
beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal('QoApi', { openNative });
});
afterEach(() => vi.unstubAllGlobals());

function createManager({ id = 'LR380', faqUrl }: { id?: string; faqUrl?: string } = {}) {
  const ext = {
    id,
    config: { supportUrls: faqUrl ? { faqUrl } : {} },
    ui: { showDeviceErrorModal },
    logInfo() {},
    logError() {},
  };
  return new DeviceErrorManager(ext as unknown as ExtMessageBase);
}

/**
 * Front to back: the first code belongs to the error on screen.
 */
const codes = ({ errorModalList }: DeviceErrorManager) => errorModalList.map(({ code }) => code);

test('errors are dealt with one at a time, the newest first', () => {
  const manager = createManager();
  const confirmAction = vi.fn();
  manager.insertDeviceError({ code: 'A', msg: 'device.a' });
  manager.insertDeviceError({ code: 'B', title: 'Lid', msg: 'device.b', confirmAction });
  // The title of the error wins over the key made from msg. As there is no content, that text
  // falls back to the key 'device.b.content'.
  expect(manager.uiState).toMatchObject({ headerMsg: 'Lid', contentMsg: 'device.b.content', close: false });
  expect(manager.newDeviceError.value.code).toBe('B');
  // B came while the dialog was open and isn't marked important, so it replaced the text without
  // opening the dialog again.
  expect(showDeviceErrorModal).toHaveBeenCalledOnce();

  manager.handleConfirmEvent();
  expect(confirmAction).toHaveBeenCalledOnce();
  expect(manager.uiState).toMatchObject({ headerMsg: 'device.a.title', close: false });
  // Going on to the next error keeps the dialog open, so the native side has heard a single true
  // and no false so far.
  expect(openNative.deviceWarning.mock.calls).toEqual([[true]]);

  manager.handleConfirmEvent();
  expect(manager.uiState.close).toBe(true);
  expect(manager.isShowDeviceErrorModal.value).toBe(false);
  expect(openNative.deviceWarning).toHaveBeenLastCalledWith(false);

  // With an empty queue, confirming must do nothing: no action runs a second time, and the closed
  // dialog stays closed.
  manager.handleConfirmEvent();
  expect(confirmAction).toHaveBeenCalledOnce();
});

test('an error that is queued already moves to the front as it was', () => {
  const manager = createManager();
  // Each string is taken apart into its characters, so 'A3' is code A with title 3. It finds A in
  // the queue and moves that record to the front, which is why title 1 survives.
  for (const [code, title] of ['A1', 'B2', 'A3']) manager.insertDeviceError({ code: code!, title });
  expect(codes(manager)).toEqual(['A', 'B']);
  expect(manager.uiState.headerMsg).toBe('1');
});

test('when a user signs out, only the alarm of a flame stays', () => {
  const manager = createManager();
  manager.insertDeviceError({ code: 'IGNORED' });
  manager.handleIgnoreEvent();
  manager.insertDeviceError({ code: 'LID' });
  manager.forget();
  expect(manager.isShowDeviceErrorModal.value).toBe(false);

  // Signing out has emptied the ignore list too, so this code enters the queue again and the
  // second forget has something to remove besides the flame.
  manager.insertDeviceError({ code: 'IGNORED' });
  manager.insertDeviceError({ code: 'FIRE', fireLevel: 2 });
  manager.forget();
  expect(codes(manager)).toEqual(['FIRE']);
  expect(manager.isShowDeviceErrorModal.value).toBe(true);
});

test('when a device is lost, only the alarm of a flame stays; the others are read again when it is back', () => {
  const manager = createManager();
  for (const code of ['LID', 'AXIS', 'FAN']) manager.insertDeviceError({ code });
  // Unheard errors are kept apart from the queue. Putting the queue aside twice and taking it up
  // again must not lose this one.
  manager.keepUnheard({ code: 'LENS' });
  manager.putAside();
  expect(manager.isShowDeviceErrorModal.value).toBe(false);
  manager.insertDeviceError({ code: 'FIRE', fireLevel: 2 });
  // A second loss before the device is back must add to what waits already, not replace it. The
  // flame can't wait and stays in the queue.
  manager.putAside();
  expect(codes(manager)).toEqual(['FIRE']);

  manager.handleConfirmEvent();
  // An error can end while it waits, so LID must not return with the others.
  manager.withdrawError('LID');
  manager.takeUp();
  // The waiting errors go back in from last to first, as each insertion lands in front of its
  // equals. This restores the earlier order, FAN before AXIS.
  expect(codes(manager)).toEqual(['FAN', 'AXIS']);
  expect(manager.isShowDeviceErrorModal.value).toBe(true);
  expect(manager.takeUnheard()).toEqual([{ code: 'LENS' }]);
});

test('an unread alarm that has been shown meanwhile is not shown again', () => {
  const manager = createManager();
  for (const code of ['FAN', 'LENS']) manager.keepUnheard({ code });
  manager.insertDeviceError({ code: 'FAN' });
  expect(manager.takeUnheard()).toEqual([{ code: 'LENS' }]);
});

test('ignored codes and errors without a code are dropped', () => {
  const manager = createManager();
  manager.insertDeviceError({ code: '' });
  manager.insertDeviceError({ code: 'A' });
  manager.handleIgnoreEvent();
  manager.insertDeviceError({ code: 'A' });
  expect(codes(manager)).toEqual([]);
  manager.clearErrorIgnoreList();
  manager.insertDeviceError({ code: 'A' });
  expect(codes(manager)).toEqual(['A']);
});

test('an ignored error that has ended is shown when it comes again, unless it only flickers', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const manager = createManager();
  manager.insertDeviceError({ code: 'LID' });
  manager.handleIgnoreEvent();
  // Each pause counts from its own withdrawal, as a report deletes the noted end. The two pauses
  // of 1000 ms therefore don't add up and stay below the 5000 ms of a flicker, while 10,000 ms
  // exceed it and lift the ignoring.
  const told = [1000, 1000, 10_000].map((ms) => {
    manager.withdrawError('LID');
    vi.advanceTimersByTime(ms);
    manager.insertDeviceError({ code: 'LID' });
    return codes(manager).length;
  });
  expect(told).toEqual([0, 0, 1]);
});

test.each([
  { level: 'error', isEndUntold: true, expected: [0, 0, 1, 1] },
  { level: 'warning', isEndUntold: true, expected: [0, 0, 0, 1] },
  { level: 'error', isEndUntold: false, expected: [0, 0, 0, 0] },
])('an ignored $level that comes back after a while is shown if its end is untold: $isEndUntold', (row) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const manager = createManager();
  // Takes the expected counts out of the row, so that what remains, with the code, is the error
  // itself.
  const { expected, ...error } = { code: 'JAM', ...row };
  manager.insertDeviceError(error);
  manager.handleIgnoreEvent();
  // Silence is measured from the last report, ignored or not. For an error the limit is 10
  // minutes: 5 and 8 stay below it, 30 exceeds it. A warning has 60 minutes, so it takes the pause
  // of 90. At the last step the error is still queued, hence 1 and not 2.
  const told = [5, 8, 30, 90].map((minutes) => {
    vi.advanceTimersByTime(minutes * 60_000);
    manager.insertDeviceError(error);
    return codes(manager).length;
  });
  expect(told).toEqual(expected);
});

/**
 * This id is in the table of strict models, where ignoring is not offered by default and a close
 * button appears just for listed codes.
 */
const strict = { id: 'Brisel' };

test.each<[string, Parameters<typeof createManager>[0], DeviceException, object]>([
  [
    'nothing to read',
    {},
    { code: 'A' },
    { isShowHowToResolve: false, isShowIgnore: true, isShowClose: false },
  ],
  ['help of the model', { faqUrl: 'm' }, { code: 'A' }, { isShowHowToResolve: true, link: 'm' }],
  ['its own help', { faqUrl: 'm' }, { code: 'A', faqUrl: 'e' }, { isShowHowToResolve: true, link: 'e' }],
  ['hidden help', { faqUrl: 'm' }, { code: 'A', isShowHowToResolve: false }, { isShowHowToResolve: false }],
  [
    'texts that the page has, where the title is one of the phone',
    {},
    { code: 'A', title: 'device_a', msg: 'device.a', useNativeI18n: true },
    { headerMsg: 'device.a.title' },
  ],
  ['only to close it', strict, { code: 'M363 S3' }, { isShowIgnore: false, isShowClose: true }],
  ['nothing', strict, { code: 'M3' }, { isShowIgnore: false, isShowClose: false }],
])('the dialog offers what fits: %s', (_case, model, error, shown) => {
  const manager = createManager(model);
  manager.insertDeviceError(error);
  expect(manager.uiState).toMatchObject(shown);
});

test('a released extension takes its own dialog away and leaves the warning of another device', () => {
  const manager = createManager();
  manager.onDestroy();
  // No dialog of this manager is open, so it must not send false, which would end a warning that
  // another device has raised.
  expect(openNative.deviceWarning).not.toHaveBeenCalled();
  manager.insertDeviceError({ code: 'A' });
  manager.onDestroy();
  expect(manager.uiState.close).toBe(true);
  expect(openNative.deviceWarning).toHaveBeenLastCalledWith(false);
});

test('alarms that a machine repeats in turns can be closed', () => {
  vi.useFakeTimers();
  try {
    const manager = createManager();
    for (let round = 0; round < 3; round++) {
      manager.insertDeviceError({ code: 'A' });
      manager.insertDeviceError({ code: 'B' });
      vi.advanceTimersByTime(400);
    }
    // The taps were last renewed when B first replaced A, 1200 ms ago. If repeated alarms renewed
    // them as well, the last renewal would be 400 ms old, and the user could never close the
    // dialog.
    expect(manager.taps.isLate()).toBe(false);
  } finally {
    vi.useRealTimers();
  }
});

test('a tap that was meant for a risk of fire does not close the alarm of a fire', () => {
  vi.useFakeTimers();
  try {
    const manager = createManager();
    manager.insertDeviceError({ code: 'FIRE', fireLevel: 0 });
    vi.advanceTimersByTime(5000);
    expect(manager.taps.isLate()).toBe(false);
    // Both reports are flames and share one place in the queue, but the level is part of the
    // identity: 'FIRE 0' becomes 'FIRE 2'. This counts as another error and renews the taps.
    manager.insertDeviceError({ code: 'FIRE', fireLevel: 2, important: true });
    expect(manager.taps.isLate()).toBe(true);
  } finally {
    vi.useRealTimers();
  }
});

test('a flickering alarm of another machine does not delay the answer to the alarm of a flame above it', () => {
  vi.useFakeTimers();
  try {
    const [burning, other] = [createManager(), createManager()];
    burning.insertDeviceError({ code: 'FIRE', fireLevel: 2, important: true });
    vi.advanceTimersByTime(5000);
    other.insertDeviceError({ code: 'LID' });
    // Closing a dialog renews the taps of those on the same layer or below. This one closes on
    // layer 0, while the flame lies on 50,002 and keeps its taps.
    other.withdrawError('LID');
    expect(burning.taps.isLate()).toBe(false);
  } finally {
    vi.useRealTimers();
  }
});

test('the dialog of a flame that is reported again and again opens anew only to come above that of another machine', () => {
  const [burning, other] = [createManager(), createManager()];
  const opened = [burning, burning, other, burning, burning].map((manager) => {
    manager.insertDeviceError({ code: 'FIRE', fireLevel: 1, important: true });
    return showDeviceErrorModal.mock.calls.length;
  });
  // The second report finds the dialog uncovered and leaves it alone. The other machine then opens
  // its own on an equal layer, which covers the first, so the fourth report brings that one to the
  // front. The fifth finds it there already.
  expect(opened).toEqual([1, 1, 2, 3, 3]);
});

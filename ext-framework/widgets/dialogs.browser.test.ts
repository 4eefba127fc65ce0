import { showDialog, showToast } from '@ovd/ui';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { reactive, ref } from 'vue';
import { holdTapClock } from '@/ui/foundation/tap-clock-for-test';
import type { DeviceInfo } from '../contract/device-info';
import { hostPage } from '../contract/host-page';
import { extAppContextHolder } from '../core/base/ui-app-context';
import { DeviceErrorManager } from '../core/errors/device-error-manager';
import { isMovingByState } from '../core/job/processing-state';
import { extUi } from './ext-ui';
import { mountToBody } from './mount-to-body';
import { find, findAll, preparePage, texts } from './page-for-test';
import PadTipDialog from './tip-dialog/PadTipDialog.vue';
import PhoneTipDialog from './tip-dialog/PhoneTipDialog.vue';

let leavePage: () => void;
beforeEach(() => {
  leavePage = preparePage();
});
afterEach(() => leavePage());

/**
 * Polls, because a closed dialog stays in the page while it fades out.
 */
const isGone = (selector: string) => vi.waitFor(() => expect(findAll(selector)).toHaveLength(0));

/** A callback that ends when the test says so. */
function pending() {
  // Does nothing until the callback has been called. Each call replaces the pair, so `resolve` and
  // `reject` settle the latest call only.
  let settle = { resolve: () => {}, reject: (_reason: Error) => {} };
  const callback = vi.fn(
    () =>
      new Promise<void>((resolve, reject) => {
        settle = { resolve, reject };
      }),
  );
  // The two functions look up `settle` when they are called. Passing on its members directly would
  // keep the empty ones from the start.
  return { callback, resolve: () => settle.resolve(), reject: () => settle.reject(new Error('no answer')) };
}

const openTip = (form: typeof PadTipDialog | typeof PhoneTipDialog, props: object) =>
  mountToBody(extAppContextHolder.appContext, form, { title: 'Sure?', ...props });

// One failed attempt and one successful attempt run through the same dialog, to show that a
// failure leaves it usable.
test('the pad’s tip waits for its callback, and stays open when that fails', async () => {
  const start = pending();
  const onClose = vi.fn();
  openTip(PadTipDialog, { confirm: start.callback, onClose });
  const confirm = find('.common-primary-btn');
  confirm.click();
  // The second click falls into the running callback and must not start another one.
  confirm.click();
  await vi.waitFor(() => expect(confirm.ariaBusy).toBe('true'));
  expect(start.callback).toHaveBeenCalledOnce();
  start.reject();
  // The end of the busy state shows that the rejection was handled and that the button takes
  // clicks again.
  await vi.waitFor(() => expect(confirm.ariaBusy).toBeNull());

  confirm.click();
  await vi.waitFor(() => expect(start.callback).toHaveBeenCalledTimes(2));
  expect(onClose).not.toHaveBeenCalled();
  start.resolve();
  // The argument is part of the check: the close is reported once, with `false`.
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledExactlyOnceWith(false));
  // The dialog is still fading out.
  confirm.click();
  expect(start.callback).toHaveBeenCalledTimes(2);
  await isGone('.tip-modal');
});

test('the pad’s tip can be cancelled while its confirmation is still running', async () => {
  const [start, cancel, onClose] = [pending(), vi.fn(), vi.fn()];
  openTip(PadTipDialog, { confirm: start.callback, cancel, onClose });
  find('.common-primary-btn').click();
  // Cancelling must not wait for the confirmation, whose promise is still open here.
  find('.common-default-btn').click();
  await isGone('.tip-modal');
  // The late answer meets a dialog that is already closed, and must not report the close a second
  // time.
  start.resolve();
  // Gives the code that awaits the callback a turn before the counts are checked.
  await Promise.resolve();
  expect(cancel).toHaveBeenCalledOnce();
  expect(onClose).toHaveBeenCalledOnce();
});

test.each(['resolve', 'reject'] as const)(
  'the phone’s tip leaves the page after its callback has ended (%s)',
  async (end) => {
    const [start, cancel, onClose] = [pending(), vi.fn(), vi.fn()];
    openTip(PhoneTipDialog, { confirm: start.callback, cancel, onClose });
    // Clicks again until one click counts. The loop ends as soon as the callback has run once.
    await vi.waitFor(() => {
      // Vue ignores a click in the millisecond in which the dialog has appeared.
      find('.ovd-dialog__confirm').click();
      expect(start.callback).toHaveBeenCalledOnce();
    });
    // The callback is still pending, so nothing may have been closed yet.
    expect(onClose).not.toHaveBeenCalled();
    start[end]();
    await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
    await isGone('.ovd-dialog');
    // A rejected confirmation closes this form too, but doesn't turn into a cancellation.
    expect(cancel).not.toHaveBeenCalled();
  },
);

test('a device is renamed to what was typed, never to nothing or while a word is being composed', async () => {
  const onConfirm = vi.fn();
  // The name is a single blank, which counts as empty, so saving is disabled at first.
  extUi.showRenameModal({ name: ' ', title: 'Name', confirmTxt: 'Save', supportEmoji: false, onConfirm });
  const input = find('.common-input-pop input') as HTMLInputElement;
  const save = find('.footer_btn .ovd-button--primary') as HTMLButtonElement;
  const compose = (state: 'start' | 'end') =>
    input.dispatchEvent(new CompositionEvent(`composition${state}`, { bubbles: true }));
  expect(save.disabled).toBe(true);

  compose('start');
  // The emoji is to be removed and the last blank trimmed: "Laser 🔥 2 " becomes "Laser  2 " in the
  // field and "Laser  2" in the callback. The two blanks around the emoji both stay.
  input.value = 'Laser 🔥 2 ';
  input.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await vi.waitFor(() => expect(save.disabled).toBe(false));
  // The button is enabled, but a click during composition must not save. The check further down,
  // after the composition has ended, proves it.
  save.click();
  compose('end');
  await vi.waitFor(() => expect(input.value).toBe('Laser  2 '));
  expect(onConfirm).not.toHaveBeenCalled();
  save.click();
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledExactlyOnceWith('Laser  2'));
  await isGone('.common-input-pop');
});

/**
 * Builds the few members of an extension that these tests need. Every call gives a separate
 * machine with its own queue.
 */
function deviceWithErrors() {
  const ext = {
    id: 'SabloMax',
    ui: extUi,
    config: {},
    deviceInfo: reactive<DeviceInfo>({}),
    shownName: 'Laser',
    appContext: { isDarkMode: ref(true) },
    // A getter on reactive data: each read evaluates the current status, so a dialog that is
    // already open follows later changes of `deviceInfo`.
    get isMoving() {
      return isMovingByState(this);
    },
  };
  const errors = new DeviceErrorManager(ext as never);
  const { deviceInfo } = ext;
  // The manager needs the extension first, so the link back is added afterwards. It is assigned
  // into the same object, because a copy would turn the getter `isMoving` into a fixed value.
  return { errors, deviceInfo, ext: Object.assign(ext, { deviceErrorManager: errors }) as never };
}

const press = (kind: 'confirm' | 'cancel') => find(`.device-error-modal .${kind}-button`).click();
const errorTitle = () => texts('.device-error-modal .device-modal__title');

// The newer alarm, B, comes to the front, and A follows once B is confirmed. B has no texts of its
// own, so they are derived from its `msg`; A brings its own title and content.
test('device errors are shown one after the other, then the dialog leaves the page', async () => {
  const taps = holdTapClock();
  const { errors } = deviceWithErrors();
  errors.insertDeviceError({ code: 'A', msg: 'a', title: 'Fan', content: 'It stands.', darkImg: 'data:,x' });
  errors.insertDeviceError({ code: 'B', msg: 'b', isShowCode: true, canBeIgnored: false });
  await vi.waitFor(() => expect(errorTitle()).toEqual(['【Laser\u00a0\u00a0b.title】']));
  expect(texts('.device-modal__text')).toEqual(['b.content (t7k_app.error_code_1 B)']);
  // B can't be ignored, so the dialog has no cancel button.
  expect(findAll('.cancel-button')).toEqual([]);

  // Without this pause the press would be ignored, as the second tap below is.
  await taps.read();
  press('confirm');
  await vi.waitFor(() => expect(errorTitle()).toEqual(['【Laser\u00a0\u00a0Fan】']));
  expect(find('.device-modal__image').getAttribute('src')).toBe('data:,x');
  // This is all that a blind user hears.
  expect(find('.device-error-modal').ariaLabel).toBe('Laser Fan. It stands.');
  // The second tap of a double tap.
  press('confirm');
  // The pause comes after the ignored tap, so an action that was merely late would show up in the
  // title.
  await taps.read();
  expect(errorTitle()).toEqual(['【Laser\u00a0\u00a0Fan】']);
  press('confirm');
  await isGone('.device-error-modal');
});

// The first two cases leave no error behind. The third has a `confirmAction`, and there hasty taps
// must leave the alarm open.
test.each([
  ['closes, as the button that stops the machine may lie below', 'confirm', undefined],
  ['closes, and is not silenced', 'cancel', undefined],
  ['moves no machine', 'confirm', () => {}],
] as const)('an alarm on which the user taps again and again %s (%s)', async (_, button, confirmAction) => {
  const taps = holdTapClock();
  const { errors } = deviceWithErrors();
  errors.insertDeviceError({ code: 'A', confirmAction });
  // Up to three presses with only short pauses. The loop stops when the alarm has gone, as there
  // is no button left to press.
  for (let count = 0; count < 3 && errors.hasError; count++) {
    press(button);
    await taps.read(300);
  }
  expect(errors.hasError).toBe(confirmAction !== undefined);
  // Also holds for the cancel button: closing the alarm by hasty taps doesn't put its code on the
  // ignore list.
  expect(errors.errorIgnoreList).toEqual([]);
  // Clears the alarm that the third case leaves open. In the others the queue is already empty.
  errors.forget();
  await isGone('.device-error-modal');
});

test('a double tap on the alarm of one machine does not put away that of another one below it', async () => {
  const taps = holdTapClock();
  const [flame, lid] = [deviceWithErrors().errors, deviceWithErrors().errors];
  // Despite its code, this alarm has no `type` of a fire, so both dialogs are ordinary ones.
  flame.insertDeviceError({ code: 'FLAME' });
  lid.insertDeviceError({ code: 'LID' });
  await taps.read();
  // The dialogs are found in the order in which they were inserted, so the one of `lid` comes
  // second and lies on top.
  const [below, above] = findAll('.device-error-modal .confirm-button') as HTMLElement[];
  above!.click();
  // The second tap hits the dialog that has just been uncovered. The clock therefore has to be
  // shared by the dialogs of all machines.
  below!.click();
  expect([flame.hasError, lid.hasError]).toEqual([true, false]);
  await taps.read();
  // After a pause the same button works, so the tap before was only too early.
  below!.click();
  await isGone('.device-error-modal');
});

test('an alarm that asks the user to reach in warns him as soon as the machine works', async () => {
  const { errors, deviceInfo } = deviceWithErrors();
  errors.insertDeviceError({ code: 'A', title: 'Module', content: 'Take it out.' });
  const warning = () => texts('.device-error-modal strong');
  expect(warning()).toEqual([]);
  // Only the reactive status changes, not the alarm. The open dialog has to notice it by itself.
  deviceInfo.currentStatus = 'START_PROCESS';
  await vi.waitFor(() => expect(warning()).toEqual(['device.task.working']));
  // A paused job doesn't count as moving, so the warning disappears while the alarm stays.
  deviceInfo.currentStatus = 'PAUSE_PROCESS';
  await vi.waitFor(() => expect(warning()).toEqual([]));
  errors.forget();
  await isGone('.device-error-modal');
});

test('an alarm that asks the user to restart the machine warns him during an update, but not of a fire', async () => {
  const { errors, ext } = deviceWithErrors();
  // Set before the alarm is inserted, because `ext` is a plain object and a later change would not
  // make the dialog render again.
  Object.assign(ext, { isUpdating: true });
  errors.insertDeviceError({ code: 'A', title: 'Board', content: 'Restart it.' });
  const warning = () => texts('.device-error-modal strong');
  await vi.waitFor(() =>
    expect(warning()).toEqual(['device.firmware.update: device.firmware.updating_tip2']),
  );
  // The fire takes the place of the first alarm in the dialog. The update is still running, but
  // its warning must not be shown with a fire.
  errors.insertDeviceError({ code: 'fire', title: 'Fire', important: true, fireLevel: 3 });
  await vi.waitFor(() => expect(warning()).toEqual([]));
  errors.forget();
  errors.confirmFlame();
  await isGone('.device-error-modal');
});

test('a false flame alarm is reported as such, and its tip confirms no alarm that came later', async () => {
  const taps = holdTapClock();
  const track = vi.fn();
  // `hostPage` is shared by all tests, so the `finally` block removes the tracker even when a
  // check fails.
  Object.assign(hostPage, { sensors: { track } });
  const { errors } = deviceWithErrors();
  try {
    errors.insertDeviceError({ code: 'fire', msg: 'fire', type: 'fire', canBeIgnored: false });
    // The tap was meant for something that the dialog covers now.
    press('confirm');
    expect(errors.hasError).toBe(true);
    await taps.read();
    // Cancelling a flame alarm doesn't close it at once, but opens a tip that asks first.
    press('cancel');
    // Arrives while the tip is open and moves in front of the fire. Answering the tip must then
    // take away neither of them.
    errors.insertDeviceError({ code: 'B', msg: 'b' });
    find('.tip-modal .ovd-button').click();
    await isGone('.tip-modal');
    // The newer alarm is first in the list, and the fire is still waiting behind it.
    expect(errors.errorModalList.map(({ code }) => code)).toEqual(['B', 'fire']);

    await taps.read();
    // Confirms B, which brings the fire back, so that the same question can be answered without
    // interruption.
    press('confirm');
    await vi.waitFor(() => expect(errorTitle()).toEqual(['【Laser\u00a0\u00a0fire.title】']));
    await taps.read();
    press('cancel');
    find('.tip-modal .ovd-button').click();
    await isGone('.device-error-modal');
    // Both answers are reported, including the first one, which closed no alarm.
    expect(track.mock.calls.map(([, { type }]) => type)).toEqual(['falseFlame', 'falseFlame']);
  } finally {
    Object.assign(hostPage, { sensors: undefined });
  }
});

test('a user who is asked to look for a flame is warned that the machine still works', async () => {
  const taps = holdTapClock();
  const { errors, deviceInfo } = deviceWithErrors();
  deviceInfo.currentStatus = 'START_PROCESS';
  errors.insertDeviceError({ code: 'fire', msg: 'fire', type: 'fire' });
  await taps.read();
  // Opens the question about the flame, which has to show the warning itself, as it covers the
  // alarm.
  press('cancel');
  await vi.waitFor(() => expect(texts('.tip-modal strong')).toEqual(['device.task.working']));
  deviceInfo.currentStatus = 'IDLE';
  await vi.waitFor(() => expect(texts('.tip-modal strong')).toEqual([]));
  // Forgetting the alarm has to close both the alarm and the tip that was opened from it.
  errors.forget();
  await isGone('.tip-modal');
  await isGone('.device-error-modal');
});

test('a tap that was meant for another alarm does not close the alarm of a flame, which may be repeated', async () => {
  const taps = holdTapClock();
  const { errors } = deviceWithErrors();
  const flame = { code: 'fire', type: 'fire', title: 'Flame', important: true, fireLevel: 2 };
  errors.insertDeviceError({ code: 'A', title: 'Fan' });
  errors.insertDeviceError(flame);
  // Takes the last dialog, so it also works if the flame alarm gets a dialog above that of the
  // ordinary alarm.
  const pressLast = () => findAll('.device-error-modal .confirm-button').at(-1)!.click();
  await vi.waitFor(() => expect(errorTitle().at(-1)).toContain('Flame'));
  // No pause has passed since the flame appeared, so this tap is taken as meant for the alarm
  // before it.
  pressLast();
  expect(errors.hasFlame).toBe(true);
  await taps.read();
  // A repeated report arrives as a new object. It must not start the waiting time again, or a
  // flame reported over and over could never be confirmed.
  errors.insertDeviceError({ ...flame });
  pressLast();
  expect(errors.hasFlame).toBe(false);
  errors.forget();
  await isGone('.device-error-modal');
});

test('a lesser alarm of another machine hides neither a flame alarm nor the question about the flame', async () => {
  const taps = holdTapClock();
  const [{ errors: burning }, { errors: other }] = [deviceWithErrors(), deviceWithErrors()];
  // Asks the browser what lies in the middle of the window. The order of elements in the page
  // doesn't tell which popup is in front.
  const topmost = () => document.elementFromPoint(innerWidth / 2, innerHeight / 2)?.closest('.ovd-popup');
  const flame = { code: 'fire', type: 'fire', title: 'Flame', important: true, fireLevel: 2 };
  burning.insertDeviceError(flame);
  other.insertDeviceError({ code: 'A', title: 'Fan' });
  // The expected order is Flame with level 2, then Smoke with level 1, then Fan, though Flame was
  // inserted first.
  other.insertDeviceError({ ...flame, title: 'Smoke', fireLevel: 1 });
  await vi.waitFor(() => expect(topmost()?.textContent).toContain('Flame'));
  await taps.read();
  press('cancel');
  await vi.waitFor(() => expect(topmost()?.querySelector('.tip-modal')).toBeTruthy());
  // Ends the alarm from the manager instead of by a tap. The open question has to go with it, so
  // that Smoke becomes visible.
  burning.confirmFlame();
  await vi.waitFor(() => expect(topmost()?.textContent).toContain('Smoke'));
  other.confirmFlame();
  await vi.waitFor(() => expect(topmost()?.textContent).toContain('Fan'));
  other.handleConfirmEvent();
  await isGone('.device-error-modal');
});

test('an alarm, its tip and what stops a machine can be answered while a message keeps taps from the page', async () => {
  const taps = holdTapClock();
  const { errors } = deviceWithErrors();
  errors.insertDeviceError({ code: 'fire', msg: 'fire', type: 'fire', canBeIgnored: false });
  // `forbidClick` lays a cover over the page, and a duration of 0 keeps the message until it is
  // closed.
  showToast({ message: 'Connecting', forbidClick: true, duration: 0 });
  // Checks that the centre of an element is not covered. A call of `click()` would succeed even
  // under a cover, so it proves nothing here.
  const isInReach = (selector: string) =>
    vi.waitFor(() => {
      const { left, top, width, height } = find(selector).getBoundingClientRect();
      expect(document.elementFromPoint(left + width / 2, top + height / 2)?.closest(selector)).toBeTruthy();
    });
  await isInReach('.device-error-modal .confirm-button');
  await taps.read();
  press('cancel');
  await isInReach('.tip-modal .ovd-button');
  // Lets the test close the dialog from outside. The `catch` keeps a rejection caused by the abort
  // from being reported as unhandled.
  const homing = new AbortController();
  showDialog({ message: 'Homing', className: 'ovd-at-once', signal: homing.signal }).catch(() => undefined);
  await isInReach('.ovd-at-once .ovd-dialog__confirm');
  homing.abort();
  errors.forget();
  await isGone('.device-error-modal');
});

// The notice is passed straight to the dialog, and no error is inserted. Its own button text
// replaces the general one.
test('a notice of its own closes without touching the queue', async () => {
  const { ext } = deviceWithErrors();
  extUi.showDeviceErrorModal(ext, { title: 'Note', content: 'Read this.', confirmTxt: 'Fine' });
  expect(texts('.confirm-button')).toEqual(['Fine']);
  press('confirm');
  await isGone('.device-error-modal');
});

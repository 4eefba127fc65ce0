/*
 * Mounts the calibration, height and frame sheets in a browser, each on a small hand-made
 * extension that has just the members its path needs. The tests change the reactive state or tap
 * buttons, then look at the page's text, the dialog or the recorded calls. Where a tap comes too
 * soon after the last change, the held tap clock decides whether it counts, so the tests read that
 * clock before taps that must work.
 */
import { expect, test, vi } from 'vitest';
import { nextTick, reactive } from 'vue';
import { sleep } from '@/common/timing';
import { Orders } from '@/ext-framework/contract/orders';
import { holdTapClock, touch } from '@/ui/foundation/tap-clock-for-test';
import { mountForTest } from '@/ui/mount-for-test';
import CalibLaserModal from './calibration/CalibLaserModal.vue';
import HeightSettingModal from './focus/HeightSettingModal.vue';
import WalkBorderTipModal from './job/WalkBorderTipModal.vue';

test.each([
  ['calibration', CalibLaserModal],
  ['height', HeightSettingModal],
])('the sheet of the %s goes with its page, and the next page begins without it', (_, sheet) => {
  // Both flags are set, so that the same extension opens either sheet.
  const ext = reactive({
    page: { calibModalVisible: true } as Record<string, unknown>,
    deviceInfo: { heightSettingShow: true },
    // The writes land in the reactive object. What the first visit changes on leaving is therefore
    // what the second visit finds, as with the real pages.
    updateReactiveData: (name: string, value: unknown) => void Object.assign(ext.page, { [name]: value }),
    updateDeviceInfo: (info: object) => void Object.assign(ext.deviceInfo, info),
    on() {},
    off() {},
  });
  const shown = () => document.querySelectorAll('.fennow-sheet').length;
  const visit = () => mountForTest(sheet, { ext });
  const first = visit();
  expect(shown()).toBe(1);
  first.unmount();
  // The extension is the same and nothing is reset in between: a flag that the first visit left on
  // would open the sheet again.
  const second = visit();
  expect(shown()).toBe(0);
  second.unmount();
});

test('the head goes up when the page is left with the height sheet open', async () => {
  const moveGoTo = vi.fn();
  const ext = reactive({
    connected: true,
    deviceInfo: { heightSettingShow: true },
    updateDeviceInfo: (info: object) => void Object.assign(ext.deviceInfo, info),
    // Resolves without an objection, so the move is not held back.
    checkHeightMove: async () => undefined,
    runs: { move: (work: () => unknown) => work() },
    moves: { moveGoTo },
  });
  mountForTest(HeightSettingModal, { ext }).unmount();
  // The move follows an asynchronous check and so comes after `unmount` has returned; hence the
  // poll. The exact list also rules out a second move.
  await expect.poll(() => moveGoTo.mock.calls).toEqual([[expect.objectContaining({ z: 0 })]]);
});

test.each([
  ['calibration', CalibLaserModal, 'before_calibration'],
  ['height', HeightSettingModal, 'height_setting.content'],
])(
  'the sheet of the %s has nobody reach into a machine that has begun other work',
  async (_, sheet, step) => {
    const ext = reactive({
      isInUse: false,
      // As while the cross of another phone is being burnt.
      work: { reportedTaskId: '' },
      page: { calibModalVisible: true },
      deviceInfo: { heightSettingShow: true, currentStatus: 'IDLE' },
      focus: { breakOff() {} },
      // These do nothing, so the sheet cannot close itself by clearing its flag, and the test sees
      // what it shows while it stays open.
      updateReactiveData() {},
      updateDeviceInfo() {},
      setKeepAliveMsg() {},
      on() {},
      off() {},
    });
    const { unmount } = mountForTest(sheet, { ext });
    const text = () => document.querySelector('.fennow-sheet')!.textContent;
    expect(text()).toContain(step);
    // Both signs of other work change before the next tick, so the sheet draws them together.
    ext.isInUse = true;
    ext.deviceInfo.currentStatus = 'START_PROCESS';
    await nextTick();
    expect(text()).toContain('busy_tip');
    expect(text()).not.toContain(step);
    // The button to leave stays.
    expect(document.querySelector('.fennow-sheet__header button')).not.toBeNull();
    unmount();
  },
);

test('the question whether to cancel the calibration needs an answer, and closes with its sheet', async () => {
  const clock = holdTapClock();
  // Set anew by each call of `cancel`. It lets the test choose the moment at which the stop is
  // confirmed.
  let confirmStop: () => void = () => undefined;
  const ext = reactive({
    page: { calibModalVisible: true } as Record<string, unknown>,
    deviceInfo: {},
    updateReactiveData: (name: string, value: unknown) => void Object.assign(ext.page, { [name]: value }),
    formatMsg: (key: string) => key,
    setKeepAliveMsg() {},
    focus: { isInMeasuring: false },
    job: {
      // Stays pending until `confirmStop` is called, like a machine that has not answered yet.
      cancel: () =>
        new Promise<void>((resolve) => {
          confirmStop = resolve;
        }),
    },
    on() {},
    off() {},
  });
  const { unmount } = mountForTest(CalibLaserModal, { ext });
  const dialog = () => document.querySelector('.ovd-dialog');
  const ask = async () => {
    touch(document.querySelector('.fennow-sheet__header button')!);
    await expect.poll(dialog).not.toBeNull();
  };
  await ask();
  const answer = (text: string) =>
    touch([...dialog()!.querySelectorAll('button')].find(({ textContent }) => textContent.includes(text))!);
  // The second tap of a double tap on "cancel" would hit this button, and the laser go on.
  answer('keep_calibration');
  // Gives a tap that was wrongly accepted the time to close the dialog; without the wait the next
  // line would pass too early.
  await sleep(400);
  expect(dialog()).not.toBeNull();
  // After this the same tap on the same button counts.
  await clock.read();
  answer('keep_calibration');
  await expect.poll(dialog).toBeNull();
  await ask();
  answer('insist_cancel');
  await expect.poll(dialog).toBeNull();
  // The question is opened again while the first cancel is still pending. When that one resolves,
  // the sheet goes, and the open question must go with it.
  await ask();
  confirmStop();
  await expect.poll(dialog).toBeNull();
  // The native side can close it as well.
  ext.page.calibModalVisible = true;
  await nextTick();
  await ask();
  // This time the flag falls from outside, with no answer and no cancel from the user.
  ext.page.calibModalVisible = false;
  await expect.poll(dialog).toBeNull();
  unmount();
});

test('a native screen that closes the calibration ends the cross that nobody could stop any more', async () => {
  const cancel = vi.fn(async () => undefined);
  const ext = reactive({
    connected: true,
    connector: { isLocalConnected: true },
    page: { calibModalVisible: true } as Record<string, unknown>,
    deviceInfo: {},
    orders: new Orders(),
    runs: { watchCancel: () => () => false },
    // The check passes and the measurement gives 3, so the steps run through to the upload, which
    // must receive that same 3.
    calibCheck: async () => [true],
    measure: async () => 3,
    calibration: { uploadCalibLaserGcode: vi.fn(async () => undefined) },
    job: { cancel },
    updateReactiveData: (name: string, value: unknown) => void Object.assign(ext.page, { [name]: value }),
    on() {},
    off() {},
  });
  const { unmount } = mountForTest(CalibLaserModal, { ext });
  const clock = holdTapClock();
  // One button for each step, in the order of the sheet. The clock is read before each tap, since
  // a tap right after a step has changed would be ignored.
  for (const text of ['im_sure', 'prepare_finish_next', 'calib_process']) {
    await clock.read();
    const buttons = [...document.querySelectorAll('.fennow-sheet button')];
    touch(buttons.find(({ textContent }) => textContent.includes(text))!);
    await nextTick();
  }
  // The cross has to be on its way before the sheet is closed, or there would be nothing to
  // cancel.
  await expect.poll(() => ext.calibration.uploadCalibLaserGcode.mock.calls).toEqual([[3]]);
  ext.page.calibModalVisible = false;
  await nextTick();
  unmount();
  // The sheet is closed and then unmounted; the two together must cancel once, not twice.
  expect(cancel).toHaveBeenCalledOnce();
});

test('on a low screen each step of the calibration begins at its top, and its cancel never scrolls away', async () => {
  holdTapClock();
  const page = { calibModalVisible: true };
  const ext = reactive({ page, deviceInfo: {}, updateReactiveData() {}, on() {}, off() {} });
  const { unmount } = mountForTest(CalibLaserModal, { ext });
  const sheet = document.querySelector<HTMLElement>('.fennow-sheet')!;
  // Low enough that the content has to scroll, which the next line then does.
  sheet.style.maxHeight = '9rem';
  sheet.scrollTo(0, 60);
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  const [cancel, next] = sheet.querySelectorAll('button');
  // Checked after scrolling down by 60 px: a button that moved with the content would lie above
  // the sheet's upper edge.
  expect(topOf(cancel!)).toBeGreaterThanOrEqual(topOf(sheet));
  next!.click();
  await expect.poll(() => sheet.scrollTop).toBe(0);
  // The second tap of a double tap must not skip this step.
  touch(sheet.querySelector('.fennow-sheet__content button')!);
  await nextTick();
  expect(sheet.textContent).toContain('prepare_finish_next');
  unmount();
});

test('the end of a frame whose first request is lost can be tapped again', async () => {
  // Never settles, like a request whose answer is lost.
  const stopWalkBorder = vi.fn(() => new Promise<void>(() => {}));
  const { unmount } = mountForTest(WalkBorderTipModal, {
    ext: { page: { walkBorder: { visible: true } }, stopWalkBorder },
  });
  // Taps and returns how many requests have gone out so far, so one poll can both try again and
  // check.
  const tap = () => {
    document.querySelector<HTMLElement>('.fennow-sheet__content button')!.click();
    return stopWalkBorder.mock.calls.length;
  };
  // The second tap comes at once and sends nothing: the count stays at 1.
  expect([tap(), tap()]).toEqual([1, 1]);
  // Each round of the poll taps again, until the sheet lets a second request through although the
  // first is still open.
  await expect.poll(tap).toBe(2);
  unmount();
});

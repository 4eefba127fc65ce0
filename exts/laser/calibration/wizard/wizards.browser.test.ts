/*
 * Runs the calibration wizards against a fake laser, in a browser that does real layout. A test
 * mounts the steps or opens them in their sheet, replaces service methods by spies, and then plays
 * the machine by setting the state of the engraving or the device info. As the pages follow such
 * changes only a little later, many expectations are retried with vi.waitFor(). For the red and
 * blue wizard, openWizard() does the way to the engraving page. Tests about double taps hold the
 * tap clock, which decides whether a tap comes too soon to be meant.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { find, findAll, preparePage } from '@/ext-framework/widgets/page-for-test';
import { holdTapClock, touch } from '@/ui/foundation/tap-clock-for-test';
import { mountForTest } from '@/ui/mount-for-test';
import { SabloMaxExt } from '../../device/sablo-max-ext';
import { createFakeLaser } from '../../fake-laser';
import { calibrationRows } from '../calibration-rows';
import ConsistencySteps from './ConsistencySteps.vue';
import FocusSteps from './FocusSteps.vue';
import { showRedBlueModal } from './show-red-blue-modal';
import { useFocusCalibration } from './use-focus-calibration';

let leavePage: () => void;
beforeEach(() => {
  leavePage = preparePage();
});
afterEach(() => leavePage());

const SHEET = '.laser-calibration';
const byId = (name: string) => find<HTMLButtonElement>(`[data-testid="${name}"]`);
/**
 * Retried until the sheet is there and holds the text. A missing sheet gives undefined, which
 * fails like a wrong text and is tried again.
 */
const shows = (text: string) => vi.waitFor(() => expect(find(SHEET)?.textContent).toContain(text));
/**
 * Waits until the button takes a tap, then clicks it once, as the callback succeeds right after
 * the click. A loading button has to be waited for too, because work() in useMarks() drops what is
 * pressed while a step runs.
 */
const press = (name: string) =>
  vi.waitFor(() => {
    const button = byId(name);
    expect(button.disabled || button.classList.contains('ovd-button--loading')).toBe(false);
    button.click();
  });
const next = () => press('red-blue-next');

/** A white photo of the bed. */
async function photo(): Promise<Blob> {
  const canvas = new OffscreenCanvas(220, 220);
  // Nothing is drawn, but a browser may refuse convertToBlob() on a canvas that has no context
  // yet.
  canvas.getContext('2d');
  return canvas.convertToBlob();
}

/**
 * Opens the red and blue wizard and brings it over the prepare page to the engraving page. With
 * isFirst the laser counts as not aligned before. The tap clock is held before anything is
 * mounted, so the first tap on the prepare page is still a late one until taps.read().
 */
async function openWizard({ isFirst = false } = {}) {
  const taps = holdTapClock();
  // The search for marks takes 300 ms, long enough for a test to see the buttons while it runs.
  // Its answer moves no cross.
  const ext = createFakeLaser(SabloMaxExt, {
    appContext: { is32Inch: () => false },
    deviceContext: {
      fileHelper: { readBlob: photo },
      zqm: { LR340DetectMarkSync: () => sleep(300).then(() => ({ code: -1 })) },
    },
  });
  ext.deviceInfo = { secondOffsetFlag: !isFirst };
  const { redBlueCalibration: service } = ext;
  const calls = {
    reset: vi.spyOn(service, 'resetToReady').mockResolvedValue(true),
    takePhoto: vi.spyOn(service, 'takePhoto').mockResolvedValue(''),
    store: vi.spyOn(service, 'setLaserOffset').mockResolvedValue(),
    finish: vi.spyOn(service, 'finishCalibration').mockResolvedValue(),
    abandon: vi.spyOn(service, 'abandon').mockResolvedValue(),
  };
  // Left from an earlier calibration.
  service.engraving.state.value = 'finished';
  showRedBlueModal(ext);
  await vi.waitFor(() => byId('red-blue-start').click());
  // The second tap of a double tap: nobody can have read yet that it deletes the earlier result.
  await next();
  // Gives a wrongly accepted tap the time to get through the device checks to resetToReady().
  // Without the wait, the next check would prove nothing.
  await sleep(400);
  expect(calls.reset).not.toHaveBeenCalled();
  await taps.read();
  await next();
  await vi.waitFor(() => expect(calls.reset).toHaveBeenCalled());
  await shows('calibration_2_1');
  return { ext, service, calls };
}

test('no page has the user clear the bed of a laser that burns', async () => {
  const ext = createFakeLaser(SabloMaxExt, { appContext: { is32Inch: () => false } });
  Object.assign(ext.config, { supportFocus: true, supportConsistencyCalibration: true });
  ext.updateDeviceInfo({ secondOffsetFlag: true, currentStatus: 'START_PROCESS' });
  const tell = vi.spyOn(ext.message, 'info').mockReturnValue(undefined as never);
  for (const { props } of calibrationRows(ext)) (props as { click(): void }).click();
  await press('red-blue-start');
  expect(tell).toHaveBeenCalledTimes(3);
  expect(find(SHEET).textContent).not.toContain('calibration_1_1');
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  await press('red-blue-start');
  await shows('calibration_1_1');
  // Another phone's job begins, or its focusing.
  for (const currentStatus of ['START_PROCESS', 'AUTOFOCUS'] as const) {
    ext.updateDeviceInfo({ currentStatus });
    // The page about the bed goes away for as long as the status lasts and comes back with IDLE,
    // without a further tap.
    await shows('device_is_working');
    expect(find(SHEET).textContent).not.toContain('calibration_1_1');
    ext.updateDeviceInfo({ currentStatus: 'IDLE' });
    await shows('calibration_1_1');
  }
  find(`${SHEET}__cancel`).click();
  await vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));
});

const pointer = (type: string, x: number, y: number, pointerId = 1) =>
  new PointerEvent(type, { bubbles: true, pointerId, clientX: x, clientY: y });

test('what is stored is how far the user has drawn each cross', async () => {
  const { service, calls } = await openWizard();
  // The finished state that openWizard() set before opening has been forgotten, so the page waits
  // for new marks.
  expect(byId('red-blue-next').disabled).toBe(true);
  service.engraving.state.value = 'finished';
  await next();
  const cross = await vi.waitFor(() => {
    expect(byId('calibration-cross-red')).toBeTruthy();
    return byId('calibration-cross-red');
  });
  expect(byId('red-blue-next').disabled).toBe(true);
  // The browser knows no active pointer for events made by a script, and the real method would
  // throw.
  cross.setPointerCapture = () => {};
  // Two fingers that zoom, one of them on the cross.
  for (const [type, x, isPrimary] of [
    ['pointerdown', 100, true],
    ['pointermove', 110, true],
    ['pointerdown', 160, false],
    ['pointerup', 110, true],
  ] as const) {
    // The first finger moves ten pixels before the second one lands. Were they counted as a drag,
    // redX would be off by 1.67 mm in the end.
    const finger = { bubbles: true, pointerType: 'touch', pointerId: isPrimary ? 8 : 9, isPrimary };
    cross.dispatchEvent(new PointerEvent(type, { ...finger, clientX: x, clientY: 100 }));
  }
  // Six pixels are a millimetre.
  cross.dispatchEvent(pointer('pointerdown', 100, 100));
  // A second finger beside it.
  for (const type of ['pointerdown', 'pointerup']) cross.dispatchEvent(pointer(type, 130, 130, 2));
  // The drag goes 3 px to the right and 12 up, which at six pixels per mm is 0.5 and -2 mm. The
  // stored offsets have the opposite sign, -0.5 and 2. The second finger, down and up again in
  // between, must neither move the cross nor end the drag.
  cross.dispatchEvent(pointer('pointermove', 103, 88));
  cross.dispatchEvent(pointer('pointerup', 103, 88));
  await vi.waitFor(() => expect(byId('red-blue-next').disabled).toBe(false));
  // Before the search has ended, the user can't go on, as he would not see its result.
  await press('setting-v2-auto-align-btn');
  // Waits for the search to begin. Otherwise next() could find the button still enabled from
  // before and go on without the result.
  await vi.waitFor(() => expect(byId('red-blue-next').disabled).toBe(true));
  await next();
  await vi.waitFor(() => expect(calls.store).toHaveBeenCalled());
  const [offsets] = calls.store.mock.lastCall!;
  expect(offsets!.redX).toBeCloseTo(-0.5);
  expect(offsets!.redY).toBeCloseTo(2);
  expect(offsets).toMatchObject({ blueX: 0, blueY: 0 });

  await shows('calibration_4_3');
  // Chooses that the lights do not overlap: isOverlapped becomes false, and the way to the end
  // leads over the three adjusting pages instead of straight to finish().
  findAll(`${SHEET} .ovd-radio`)[0]!.click();
  for (const text of ['back_device_disable', 'calibration_6_1', 'calibration_7_1']) {
    await next();
    await shows(text);
    // The second tap of a double tap.
    touch(byId('red-blue-next'));
  }
  expect(calls.finish).not.toHaveBeenCalled();
  await next();
  await shows('calibration_done');
  expect(calls.finish).toHaveBeenCalledOnce();
  await next();
  await vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));
  // On the done page leave() returns early, as there is nothing left to give up.
  expect(calls.abandon).not.toHaveBeenCalled();
});

test('both crosses are seen whole on a small phone, also when it is turned', async () => {
  const { service } = await openWizard();
  find(SHEET).style.width = '10rem';
  service.engraving.state.value = 'finished';
  await next();
  // Allows a pixel for rounding, and retries, as the photo may take its new size only some time
  // after the sheet.
  const areSeen = () =>
    vi.waitFor(() => {
      const photo = byId('calibration-photo').getBoundingClientRect();
      for (const light of ['blue', 'red']) {
        const cross = byId(`calibration-cross-${light}`).getBoundingClientRect();
        expect(cross.top).toBeGreaterThan(photo.top - 1);
        expect(cross.bottom).toBeLessThan(photo.bottom + 1);
      }
    });
  await areSeen();
  find(SHEET).style.width = '8rem';
  await areSeen();
  find(`${SHEET}__cancel`).click();
  await vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));
});

test('a page is shown from its beginning, wherever the one before was scrolled to', async () => {
  const { service } = await openWizard();
  const body = find(`${SHEET}__body`);
  // Makes the body lower than its content, so that it can scroll at all. The browser cuts 1000
  // down to the furthest position there is, and the check above 0 makes sure that the final 0 is
  // not just the position from the start.
  body.style.flex = '0 0 3rem';
  body.scrollTop = 1000;
  expect(body.scrollTop).toBeGreaterThan(0);
  service.engraving.state.value = 'finished';
  await next();
  await vi.waitFor(() => expect(byId('calibration-cross-red')).toBeTruthy());
  expect(body.scrollTop).toBe(0);
  find(`${SHEET}__cancel`).click();
  await vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));
});

test('what stops the marks is in sight without scrolling', async () => {
  await openWizard();
  const body = find(`${SHEET}__body`);
  body.style.flex = '0 0 6rem';
  const { bottom } = body.getBoundingClientRect();
  expect(byId('red-blue-engrave').getBoundingClientRect().bottom).toBeLessThan(bottom + 1);
  find(`${SHEET}__cancel`).click();
  await vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));
});

test.each([
  ['by the button', () => find(`${SHEET}__cancel`).click()],
  ['with the page', () => dispatchEvent(new PopStateEvent('popstate'))],
])('whoever leaves in the middle %s ends what the machine does', async (_, leave) => {
  const { calls } = await openWizard();
  leave();
  // Unmounting calls leave() as well, so hasLeft has to keep a second call from abandoning twice.
  await vi.waitFor(() => expect(calls.abandon).toHaveBeenCalledOnce());
  await vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));
});

test('a user who must not skip the alignment can stop what moves, and begins again', async () => {
  const { ext, service, calls } = await openWizard({ isFirst: true });
  const complain = vi.spyOn(ext.message, 'warning');
  const cancels = () => findAll(`${SHEET}__cancel`);
  let end = () => {};
  // The photo stays pending until the test calls end(). The function given to a promise runs at
  // once, so end is already the reject of this promise when the wizard asks for the photo.
  calls.takePhoto.mockReturnValue(
    new Promise((_, reject) => {
      end = reject;
    }),
  );
  service.engraving.state.value = 'finished';
  expect(cancels()).toHaveLength(0);
  await next();
  await vi.waitFor(() => cancels()[0]!.click());
  await vi.waitFor(() => expect(calls.abandon).toHaveBeenCalledOnce());
  // The photo fails only after the user has left. work() still logs the error but shows no
  // warning, as hasLeft is set by then.
  end();
  await press('red-blue-start');
  await shows('calibration_1_1');
  expect(cancels()).toHaveLength(0);
  expect(complain).not.toHaveBeenCalled();
  ext.updateDeviceInfo({ connected: false });
  await vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));
});

test('a first alignment can be left once another phone has finished it', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.deviceInfo = { secondOffsetFlag: false };
  showRedBlueModal(ext);
  const buttons = () => findAll(`${SHEET} footer button`);
  await vi.waitFor(() => expect(buttons()).toHaveLength(1));
  // Until now the footer had a single button. The flag, as set by another phone's result, adds one
  // in front of it that closes the sheet.
  ext.updateDeviceInfo({ secondOffsetFlag: true });
  await vi.waitFor(() => expect(buttons()).toHaveLength(2));
  buttons()[0]!.click();
  await vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));
});

test('marks that were left on the machine can be stopped, and their end does not count for the next calibration', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  const { state } = ext.focusCalibration.engraving;
  state.value = 'armed';
  // Never answers, so the first stop is still pending at the second tap, which must send the
  // request again all the same.
  const cancel = vi.spyOn(ext.focusCalibration, 'cancel').mockReturnValue(new Promise(() => {}));
  const page = mountForTest(FocusSteps, { ext });
  // The first request may be lost.
  for (let taps = 1; taps <= 2; taps++) {
    byId('focus-engrave').click();
    expect(cancel).toHaveBeenCalledTimes(taps);
  }
  state.value = 'finished';
  await vi.waitFor(() => expect(document.body.textContent).not.toContain('device.common.cancel'));
  // The end of the old marks is forgotten, otherwise the page would take them for those of the new
  // calibration.
  expect(state.value).toBe('none');
  page.unmount();
});

test('nobody is told to clear the bed while the head goes down to it', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  let arrive = (_: boolean) => {};
  vi.spyOn(ext.focusCalibration, 'reset').mockReturnValue(
    new Promise((resolve) => {
      arrive = resolve;
    }),
  );
  const page = mountForTest(FocusSteps, { ext });
  const hasClearing = () => document.body.textContent.includes('completing_above_two');
  expect(hasClearing()).toBe(true);
  byId('focus-home').click();
  await vi.waitFor(() => expect(hasClearing()).toBe(false));
  arrive(true);
  await vi.waitFor(() => expect(hasClearing()).toBe(true));
  page.unmount();
});

/**
 * Calls the composable in the setup of an empty component, so its watchers and unmount hooks
 * belong to a page that the test can unmount. Mounting runs setup() at once, hence wizard is set
 * by the time it is returned.
 */
function openFocusWizard(ext: Parameters<typeof useFocusCalibration>[0]) {
  let wizard!: ReturnType<typeof useFocusCalibration>;
  const page = mountForTest({
    setup() {
      wizard = useFocusCalibration(ext, () => {});
      return () => null;
    },
  });
  return { wizard, page };
}

test('a double tap on a stop does not start the machine again', async () => {
  const taps = holdTapClock();
  const ext = createFakeLaser(SabloMaxExt);
  const { focusCalibration: service } = ext;
  const { state } = service.engraving;
  // The mock works as a switch: with a frame running it sets IDLE, otherwise FRAME_WORKING. If a
  // second tap got through, it would start the frame again.
  const frame = vi.spyOn(service, 'walkBorder').mockImplementation(async () => {
    ext.updateDeviceInfo({ currentStatus: service.isFraming ? 'IDLE' : 'FRAME_WORKING' });
    return true;
  });
  vi.spyOn(service, 'cancel').mockImplementation(async () => {
    state.value = 'none';
    return true;
  });
  const engrave = vi.spyOn(service, 'uploadFocusGcode').mockResolvedValue(true);
  ext.updateDeviceInfo({ currentStatus: 'FRAME_WORKING' });
  const { wizard, page } = openFocusWizard(ext);
  // Only the first of the three taps may act, as the stop. Inside the loop, taps is a plain
  // counter that hides the clock of the same name.
  for (let taps = 1; taps <= 3; taps++) await wizard.frame();
  expect(frame).toHaveBeenCalledOnce();
  state.value = 'armed';
  // Here the first tap reaches cancel(), which clears the state. From then on a tap would mean
  // sending the marks.
  for (let taps = 1; taps <= 3; taps++) await wizard.engrave();
  expect(engrave).not.toHaveBeenCalled();
  await taps.read();
  await wizard.frame();
  expect(frame).toHaveBeenCalledTimes(2);
  page.unmount();
});

test('a frame that the lid holds as its stop is tapped does not go on later', async () => {
  holdTapClock();
  const ext = createFakeLaser(SabloMaxExt);
  ext.updateDeviceInfo({ currentStatus: 'FRAME_WORKING' });
  const end = vi.spyOn(ext.frame, 'end').mockResolvedValue();
  const { wizard, page } = openFocusWizard(ext);
  // The status goes to IDLE while the lid holds the frame back. Going by the status alone, the tap
  // would start a frame, but it has to end the held one.
  ext.delivery.frames.hold(true);
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  await wizard.frame();
  expect(end).toHaveBeenCalledOnce();
  page.unmount();
});

test('a frame whose start has no answer yet can be stopped', async () => {
  const taps = holdTapClock();
  const ext = createFakeLaser(SabloMaxExt);
  ext.deviceInfo = { secondOffsetFlag: true };
  const { focusCalibration: service } = ext;
  service.engraving.state.value = 'armed';
  // No call is ever answered, so only the status FRAME_WORKING can tell that the frame runs and
  // free the button. The second call is then the stop.
  const frame = vi.spyOn(service, 'walkBorder').mockReturnValue(new Promise(() => {}));
  const page = mountForTest(FocusSteps, { ext });
  service.engraving.state.value = 'sending';
  await taps.read();
  await vi.waitFor(() => expect(byId('focus-frame').disabled).toBe(false));
  byId('focus-frame').click();
  await vi.waitFor(() => expect(byId('focus-frame').disabled).toBe(true));
  ext.updateDeviceInfo({ currentStatus: 'FRAME_WORKING' });
  await vi.waitFor(() => expect(byId('focus-frame').disabled).toBe(false));
  byId('focus-frame').click();
  expect(frame).toHaveBeenCalledTimes(2);
  page.unmount();
});

test('on a small phone "Engrave" does not move to where "Stop" is expected', () => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.focusCalibration.engraving.state.value = 'armed';
  const page = mountForTest(FocusSteps, { ext });
  find(`${SHEET}__actions`).style.width = '17rem';
  const engrave = byId('focus-engrave');
  engrave.textContent = 'Engrave the marks';
  // The two texts differ much in width. If the engrave button stood beside the short one but
  // wrapped below the long one, its top would change.
  const tops = ['Framing the marks', 'Stop'].map((text) => {
    byId('focus-frame').textContent = text;
    return engrave.getBoundingClientRect().top;
  });
  expect(tops[1]).toBe(tops[0]);
  page.unmount();
});

test('no marks are sent when the user leaves while the frame ends', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.updateDeviceInfo({ currentStatus: 'FRAME_WORKING' });
  let endFrame = (_: true) => {};
  const frame = vi.spyOn(ext.focusCalibration, 'walkBorder').mockReturnValue(
    new Promise((resolve) => {
      endFrame = resolve;
    }),
  );
  const engrave = vi.spyOn(ext.focusCalibration, 'uploadFocusGcode').mockResolvedValue(true);
  const { wizard, page } = openFocusWizard(ext);
  // Not awaited yet: engrave() first has to end the frame, and hangs there until endFrame() is
  // called after the unmount.
  const engraved = wizard.engrave();
  expect(frame).toHaveBeenCalled();
  page.unmount();
  endFrame(true);
  await engraved;
  expect(engrave).not.toHaveBeenCalled();
});

test.each([
  ['the photo', 'capture', 'LR_TAKE_PHOTO_FAIL', 'take_photo_fail'],
  ['a photo that the lid has ended', 'capture', 'LR_GAP_OPEN', 'close_lid'],
  ['a photo behind a lost link', 'capture', 'COMMON_DISCONNECTED', 'device_disconnect'],
  ['the search for the holes', 'runAlgo', 'COMMON_OPERATION_FAIL', 'remove_foreign'],
] as const)('the calibration of the camera says when %s has failed', async (_, step, code, text) => {
  const ext = createFakeLaser(SabloMaxExt);
  const { consistencyCalibration: service } = ext;
  vi.spyOn(service, 'zReset').mockResolvedValue(true);
  vi.spyOn(service, 'capture').mockResolvedValue('');
  vi.spyOn(service, 'ensureModel').mockResolvedValue('');
  // Replaces the outcome of one of the steps mocked above, so those before it still succeed. The
  // link counts as lost only for COMMON_DISCONNECTED.
  vi.spyOn(service, step).mockImplementation(async () => {
    ext.updateDeviceInfo({ connected: code !== 'COMMON_DISCONNECTED' });
    throw { code };
  });
  const page = mountForTest(ConsistencySteps, { ext });
  byId('consistency-home').click();
  await vi.waitFor(() => expect(byId('consistency-start').disabled).toBe(false));
  byId('consistency-start').click();
  await vi.waitFor(() => expect(document.body.textContent).toContain(text));
  // Once the page is closed, nobody could cancel what "try again" begins.
  page.unmount();
  await vi.waitFor(() => expect(document.body.textContent).not.toContain(text));
});

/** Until its last step, which ends as told. */
async function calibrateCamera(ext: SabloMaxExt, runAlgo: () => Promise<never>) {
  // Goes up to runAlgo(), whose outcome the caller decides. The page is unmounted through
  // onTestFinished(), as the caller is not given it.
  const { consistencyCalibration: service } = ext;
  vi.spyOn(service, 'zReset').mockResolvedValue(true);
  vi.spyOn(service, 'capture').mockResolvedValue('');
  vi.spyOn(service, 'ensureModel').mockResolvedValue('');
  vi.spyOn(service, 'runAlgo').mockImplementation(runAlgo);
  onTestFinished(mountForTest(ConsistencySteps, { ext }).unmount);
  await press('consistency-home');
  await press('consistency-start');
}

test.each<[string, string, (ext: SabloMaxExt) => unknown]>([
  ['the question ahead of a homing', 'lr320.z_reset', (ext) => ext.control.reset()],
  ['the end of a job', 'process_burned_tip', (ext) => ext.pageViewConfig.processCompleteHandler()],
  ['a search without result', 'remove_foreign', (ext) => calibrateCamera(ext, () => Promise.reject({}))],
  ['a result', 'hole_centers_tap', (ext) => calibrateCamera(ext, async () => ({ previewPath: '' }) as never)],
])('%s sends nobody to the bed once another phone’s job burns', async (_, text, show) => {
  const ext = createFakeLaser(SabloMaxExt);
  // Not awaited, as the text has to be found while it is still open, and the promise may not
  // settle before that.
  void show(ext);
  const page = () => document.body.textContent;
  await vi.waitFor(() => expect(page()).toContain(text));
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  await vi.waitFor(() => expect(page()).not.toContain(text));
});

test('the end of a job is not told any more once the next one has begun', async () => {
  const ext = createFakeLaser(SabloMaxExt);
  const told = ext.pageViewConfig.processCompleteHandler();
  // The next job begins before the promise of the handler is awaited. The pause of 0 ms then gives
  // a text that was shown after all the chance to reach the page.
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  await told;
  await sleep(0);
  expect(document.body.textContent).not.toContain('process_burned_tip');
});

test('a tap after "start" cancels the calibration of the camera, unless it is the second one of a double tap', async () => {
  const taps = holdTapClock();
  const ext = createFakeLaser(SabloMaxExt);
  const { consistencyCalibration: service } = ext;
  vi.spyOn(service, 'zReset').mockResolvedValue(true);
  vi.spyOn(service, 'capture').mockReturnValue(new Promise(() => {}));
  const cancel = vi.spyOn(service, 'cancel').mockImplementation(() => {});
  const page = mountForTest(ConsistencySteps, { ext });
  byId('consistency-home').click();
  await vi.waitFor(() => expect(byId('consistency-start').disabled).toBe(false));
  // The timeStamp of an event is read-only, so an own property is put over it. That gives exact
  // times between taps without real waiting.
  const tapAt = (timeStamp: number) => {
    const click = new PointerEvent('click', { detail: 1, pointerType: 'touch', bubbles: true });
    find('footer button').dispatchEvent(Object.defineProperty(click, 'timeStamp', { value: timeStamp }));
  };
  await taps.read();
  tapAt(10_000);
  await vi.waitFor(() => expect(find('footer button').textContent).toContain('cancel'));
  // The button that said start now says cancel. A tap 200 ms after the first is dropped as the
  // second of a double tap, while the one at 350 ms counts.
  tapAt(10_200);
  expect(cancel).not.toHaveBeenCalled();
  tapAt(10_350);
  expect(cancel).toHaveBeenCalledOnce();
  page.unmount();
});

test('whoever leaves the calibration of the camera stops the head on its way to its zero', () => {
  const ext = createFakeLaser(SabloMaxExt);
  const { consistencyCalibration: service } = ext;
  // The homing never ends, so it is still running when the page goes, and the unmounting itself
  // has to send the cancel.
  vi.spyOn(service, 'zReset').mockReturnValue(new Promise(() => {}));
  const cancel = vi.spyOn(service, 'cancel');
  const page = mountForTest(ConsistencySteps, { ext });
  byId('consistency-home').click();
  page.unmount();
  expect(cancel).toHaveBeenCalledOnce();
});

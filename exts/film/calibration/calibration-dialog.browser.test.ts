/*
 * Drives the calibration dialog in a real page against a fake printer. Each test replaces single
 * calls of the fake to hold the calibration at a chosen point, then presses buttons, goes back or
 * changes the printer's state, and waits for the text that must follow. begin takes the dialog
 * through its two opening texts to the first step, so it has to run before anything that needs a
 * running calibration. The page is set up before each test and left after it.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { BusinessError } from '@/common/business-error';
import { sleep } from '@/common/timing';
import { find, findAll, preparePage } from '@/ext-framework/widgets/page-for-test';
import { holdTapClock } from '@/ui/foundation/tap-clock-for-test';
import type { FilmPrinter } from '../film-printer';
import { createCalibratedPrinter } from './fake-calibration';
import type { FilmCalibrationController } from './film-calibration-controller';
import { NativeCalibration } from './native-calibration';

// Loads the dialog in advance, which may take longer than a test waits.
beforeAll(() => import('./show-calibration-modal'));

let leavePage: () => void;
beforeEach(() => {
  leavePage = preparePage();
});
afterEach(() => leavePage());

const SHEET = '.film-calibration';
const BUTTONS = `${SHEET} .popup-footer button`;
/**
 * Buttons are counted from 0 within the footer. In these tests 1 goes on from the opening texts,
 * and 0 is used to cancel or close.
 */
const press = (index: number) => findAll(BUTTONS)[index]!.click();
/**
 * Tries again until the text is there. While there is no sheet the text is undefined, which fails
 * the check and so only leads to another try.
 */
const shows = (text: string) => vi.waitFor(() => expect(find(SHEET)?.textContent).toContain(text));
const isGone = () => vi.waitFor(() => expect(findAll(SHEET)).toHaveLength(0));

/**
 * Ends as soon as firstStep is shown. Tests whose fake cleans or fails at once pass the text they
 * expect in place of the usual one.
 */
async function begin(
  calibration: FilmCalibrationController,
  firstStep = 'device.pv210.calibrating_2',
): Promise<void> {
  // Taken before the dialog opens, so that the test and not the real time decides when a text
  // counts as read.
  const taps = holdTapClock();
  calibration.toggleCalibrationModal(true);
  await shows('device.pv210.please_perform_calibration');
  press(1);
  await shows('device.pv210.disconnect_during_calibration');
  // The second tap of a double tap must not start: nobody can have read the text yet.
  press(1);
  // Gives a wrongly accepted tap time to show its effect; without the pause the next check would
  // pass too early.
  await sleep(400);
  await shows('device.pv210.disconnect_during_calibration');
  await taps.read();
  press(1);
  await shows(firstStep);
}

test('leads through the calibration to its result', async () => {
  const { calibration, apis, ext } = createCalibratedPrinter({
    CamCali: [{ value: { X: 1, Y: 2 } }],
    nozzle: [{ detectStatus: 27 }, { result: 'failed', detectStatus: 12 }],
  });
  // Does nothing until the dialog orders a cleaning; from then on it lets that cleaning take
  // place.
  let end = () => {};
  const clean = apis.workHead!;
  // The order is accepted at once, but the fake carries it out only when end is called. That keeps
  // the cleaning step on the screen long enough to check its disabled button.
  apis.workHead = (request) => {
    end = () => void clean(request);
    return Promise.resolve();
  };
  await begin(calibration, 'device.pv210.cleaning_2');
  expect(find<HTMLButtonElement>(BUTTONS).disabled).toBe(true);
  end();
  // Without this wait the second end could come before the nozzle cleaning has begun.
  await vi.waitFor(() => expect(ext.reactiveData.nozzSubStatus).toBe('CLEANING'));
  end();
  await shows('device.pv210.severe_nozzle_blockage');
  // 12 is the detectStatus of the second nozzle answer given to the fake above.
  await shows('(12)');
  // Another phone begins to print while the text asks the user to clean the heads.
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  await shows('device.task.working');
  press(0);
  await isGone();
  // The user has been asked once.
  calibration.toggleCalibrationModal(true);
  // The first text is skipped this time and the warning about disconnecting comes at once.
  await shows('device.pv210.disconnect_during_calibration');
  calibration.toggleCalibrationModal(false);
  await isGone();
});

test('the calibration is ended only by a cancel, and not once it has a result', async () => {
  const { calibration, apis, orders } = createCalibratedPrinter();
  // The order succeeds but brings no result, so the calibration stays at its running step.
  apis.printCalibImage = async () => undefined;
  const goBack = () => dispatchEvent(new PopStateEvent('popstate'));
  calibration.toggleCalibrationModal(true);
  await shows('device.pv210.please_perform_calibration');
  goBack();
  await isGone();
  await begin(calibration);
  // Going back closed the dialog before the start. Now it must not: the press that follows still
  // finds the button and opens the question.
  goBack();
  press(0);
  await vi.waitFor(() => expect(findAll('.ovd-dialog__cancel')).toHaveLength(1));
  // Takes away only the question; the calibration behind it goes on.
  goBack();
  await vi.waitFor(() => expect(findAll('.ovd-dialog')).toHaveLength(0));
  await shows('device.pv210.calibrating_2');
  press(0);
  await vi.waitFor(() => expect(findAll('.ovd-dialog__cancel')).toHaveLength(1));
  // The result arrives while the question is open, which must then disappear without ending the
  // calibration a second time.
  calibration.calibResCard('success', 'success');
  await shows('device.pv210.calibration_succeeded');
  await vi.waitFor(() => expect(findAll('.ovd-dialog')).toHaveLength(0));
  await shows('device.pv210.calibration_succeeded');
  // A cancel sent besides the result would appear here as another order that starts with 'end'.
  expect(orders.filter((order) => order.startsWith('end'))).toEqual(['end success']);
  press(0);
  await isGone();
});

test('when only the LAN could have brought the pictures, the user is told of a lost connection', async () => {
  const { calibration, apis } = createCalibratedPrinter();
  apis.getCalibPicture = () => Promise.reject(new BusinessError('COMMON_CLOUD_ONLY', 'cloud only'));
  await begin(calibration, 't7k_app.calibration_disconnected');
  press(0);
  await isGone();
});

test('a cancel leaves the dialog open until the printer has answered it', async () => {
  const { calibration, apis } = createCalibratedPrinter();
  apis.printCalibImage = async () => undefined;
  let answer = () => {};
  // Stays pending until answer is called, so the time between the cancel and the printer's reply
  // can be examined.
  apis.completePrintCalib = () =>
    new Promise<void>((resolve) => {
      answer = resolve;
    });
  await begin(calibration);
  press(0);
  await vi.waitFor(() => find<HTMLButtonElement>('.ovd-dialog__cancel').click());
  await vi.waitFor(() => expect(find<HTMLButtonElement>(BUTTONS).disabled).toBe(true));
  await shows('device.pv210.calibrating_2');
  answer();
  await isGone();
});

test('the dialog closes when the native screens cancel the calibration', async () => {
  const { ext, calibration, apis } = createCalibratedPrinter();
  apis.printCalibImage = async () => undefined;
  await begin(calibration);
  // Works on the same printer object as the dialog, so the dialog has to notice a cancel that did
  // not come from its own buttons.
  await new NativeCalibration(ext as FilmPrinter).cancel();
  await isGone();
});

test.each([
  ['device.pv210.calibration_failed', 't7k_app.calibration_no_answer', true],
  ['device.pv210.calibrating_2', 't7k_app.calibration_disconnected', false],
])('a lost printer takes the dialog along, and says once why: %s', async (shown, reason, isSilent) => {
  const { ext, calibration, apis } = createCalibratedPrinter();
  const tell = vi.spyOn(ext.message, 'error');
  // The first case fails the order, so the failure is on screen before the connection is lost. The
  // second leaves the calibration running, and the loss itself is the reason.
  apis.printCalibImage = async () => {
    if (isSilent) throw new Error('timeout');
  };
  await begin(calibration, shown);
  ext.updateDeviceInfo({ connected: false });
  calibration.toggleCalibrationModal(false);
  await isGone();
  // Compares the whole list of calls, so a second message fails the test as well as a wrong one.
  expect(tell.mock.calls).toEqual([[reason]]);
});

/*
 * Runs single rules from both tables against small fake devices, in a browser because some of them
 * open a real dialog. A check is called by its name through refuses, and press answers its dialog.
 * As in the check chain, only true means a refusal: undefined lets the job go on, and some checks
 * throw when the user backs out.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { DeviceExtBase } from '../base/device-ext-base';
import type { CheckRule } from './check-chain';
import { commonCheckRules } from './common-check-rules';
import { preProcessChecks } from './pre-process-checks';

afterEach(() => void vi.unstubAllGlobals());

const rules: Record<string, CheckRule> = { ...preProcessChecks, ...commonCheckRules };
/**
 * formatMsg returns the key itself, so press can find a button by a part of its message key.
 * Promise.resolve lets plain and async checks be awaited alike.
 */
const refuses = (name: string, ext: object) =>
  Promise.resolve(rules[name]!.check({ formatMsg: (key: string) => key, ...ext } as DeviceExtBase, []));

/** Presses the button of the dialog that the check has opened, and waits until the dialog is gone. */
async function press(text: string) {
  const find = () => [...document.querySelectorAll('button')].find((el) => el.textContent?.includes(text));
  const button = await vi.waitUntil(find);
  button.click();
  // Otherwise the next press could find the button of a dialog that is still closing.
  await vi.waitUntil(() => !button.isConnected);
}

const onCylinder = { processingMode: 'LASER_CYLINDER', isRoller: false };
const perimeter = (value?: number) => ({
  dataSource: { currentDeviceData: { data: { LASER_CYLINDER: { perimeter: value } } } },
});
/**
 * The area starts at 30, so a job at 5 begins 25 before it. With a height of 400 it also passes
 * the bottom, a side that is ignored in cylinder mode only.
 */
const job = (top: number, height = 10) => ({
  config: { ignoreDirectionInCollision: { LASER_CYLINDER: ['bottom'] } },
  dataParser: { boundingRect: { left: 5, top, width: 10, height } },
  getCurrentArea: () => ({ current: { width: 100, height: 50, startY: 30 } }),
});
const link = (isCloudConnected: boolean, isLocalConnected: boolean) => ({
  connector: { isCloudConnected, isLocalConnected },
});

// A focal length of 0 counts as set, a missing one doesn't.
test.each<[string, object, boolean]>([
  ['elementCount', { dataParser: { elementsTotal: 0 } }, true],
  ['elementCount', { dataParser: { elementsTotal: 2 } }, false],
  ['focalLen', { dataParser: { source: { params: { focalLen: 0 } } } }, false],
  ['focalLen', { dataParser: { source: { params: {} } } }, true],
  ['curveModel', { curve: { curveData: { densityPoints: [] } } }, true],
  ['rotateMultiple', { ...onCylinder, ...perimeter() }, true],
  ['rotateMultiple', { ...onCylinder, ...perimeter(60) }, false],
  ['rotateMultiple', { ...onCylinder, isRoller: true }, false],
  ['boundary', { ...job(5), processingMode: 'LASER_PLANE' }, true],
  ['boundary', { ...job(5), processingMode: 'LASER_PLANE', isIgnoreBoundary: true }, false],
  ['boundary', { ...job(5, 400), ...onCylinder }, false],
  ['boundary', { ...job(5), ...onCylinder, isRoller: true, centralAxis: { centralAxisPosition: 3 } }, true],
  ['boundary', { ...job(5), ...onCylinder, isRoller: true, centralAxis: { centralAxisPosition: {} } }, false],
  ['cloudOnlyBlocked', link(true, false), true],
  ['cloudOnlyBlocked', link(true, true), false],
])('the check %s of %j refuses: %s', async (name, ext, isRefused) => {
  expect(await refuses(name, ext)).toBe(isRefused);
});

const withDefaults = { checkDefaultElement: () => ({ tips: 'tip', data: 1 }) };
const tooFast = { checkOverDict: () => true };

test('untouched parameters are used once the user says so', async () => {
  const goesOn = refuses('paramsHasSet', withDefaults);
  // The button labelled tips_cancel is the one that goes on with the defaults, while tips_confirm
  // stops the job.
  await press('tips_cancel');
  expect(await goesOn).toBeUndefined();
  const stops = refuses('paramsHasSet', withDefaults);
  // The expectation comes first, so that the rejection has a handler while press still waits for
  // the dialog to go.
  await Promise.all([expect(stops).rejects.toThrow('cancel default data tips.'), press('tips_confirm')]);
});

test('a job that overruns the edge goes on only if the user confirms it', async () => {
  const goesOn = refuses('overScan', tooFast);
  await press('prompt_confirm');
  expect(await goesOn).toBeUndefined();
  const stops = refuses('overScan', tooFast);
  await Promise.all([expect(stops).rejects.toThrow('cancel edge collision prompt.'), press('common.cancel')]);
});

test('a job does not start when the question before it closes with its page', async () => {
  const stops = refuses('paramsHasSet', withDefaults);
  // The dialog must be open before the event that closes it.
  await vi.waitUntil(() => document.querySelector('button'));
  const isStopped = expect(stops).rejects.toThrow('cancel default data tips.');
  window.dispatchEvent(new PopStateEvent('popstate'));
  await isStopped;
});

/**
 * The alarm is off and the job can burn, so the check reaches its question. The cases vary only
 * the connection and the outcome of switching the alarm on.
 */
const flammable = (openFlameAlarm = async () => {}) => ({
  connected: true,
  renewSettings: async () => {},
  checkIsFlameAlarmOpen: () => false,
  checkIsFlammability: () => true,
  message: { info: vi.fn() },
  openFlameAlarm,
});

// The positive button goes on without the alarm, but only while connected. The negative one
// switches the alarm on, and the job is refused if that fails.
test.each<[string, object, boolean]>([
  ['positive_text', flammable(), false],
  ['positive_text', { ...flammable(), connected: false }, true],
  ['negative_text', flammable(), false],
  ['negative_text', flammable(() => Promise.reject(new Error('Network Error'))), true],
])('a flammable job after "%s" of %j is refused: %s', async (button, ext, isRefused) => {
  const outcome = refuses('flammability', ext);
  await press(button);
  expect(await outcome).toBe(isRefused);
});

test('in the app the native side asks about a flammable job', async () => {
  // With KWS present the check refuses without a dialog, so there is nothing to press. The hook
  // afterEach removes the stub again.
  vi.stubGlobal('KWS', {});
  expect(await refuses('flammability', flammable())).toBe(true);
});

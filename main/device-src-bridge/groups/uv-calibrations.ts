/*
 * Offers the bridge endpoints of three calibrations of a UV printer: the initial one, the
 * alignment of the scanner, and the alignment of the heads by printed scales. The three groups
 * have a `resumedService` of their own, so their notes of begun work don't mix. A start goes
 * through `toBegin`, a retry or the user's values through `toGoOn`, and the other calls through
 * the plain `target`. What the device answers is put into the declared form by a shape, or in
 * `run` where one call isn't enough.
 */
import * as z from 'zod';
import { isBusinessError } from '@/common/business-error';
import { createTaggedLogger } from '@/common/log';
import { assertExtMethod, callEndpoint, workEndpoint } from '../core/call';
import { maskedFailure } from '../core/errors';
import type { BridgeEndpoint } from '../core/registry';
import { flag, number, numberOr, record, type Shape, text } from '../core/shapes';
import { ackUnlessBusy, parking, readAck, resumedService, startAck } from './uv-tasks';

const logger = createTaggedLogger('[pv-bridge]');

/**
 * The answer to "may it begin?". An empty `code` means that no reason was given.
 */
const gate = z.object({ ok: z.boolean(), code: z.string() });

/** Returns the first of the given fields that contains a reason. */
function readGate(...reasons: string[]): Shape<z.infer<typeof gate>> {
  // A null answer is read like an empty object, as destructuring null would throw.
  return (answer) => {
    const { ok, ...fields } = (answer ?? {}) as Record<string, unknown>;
    // The order of the names decides. With `readGate('i18nKey', 'code')`, an empty `i18nKey` is
    // passed over and a `code` of "E1" is returned; if both are filled, `i18nKey` wins.
    return { ok: flag(ok), code: reasons.map((name) => text(fields[name])).find(Boolean) ?? '' };
  };
}

/**
 * Start and retry must share this one object, as it notes on which printers the work was begun.
 * Begun on A only, a retry on B throws; with no note at all, as after a restart of the app, the
 * retry is let through.
 */
const measuring = resumedService('initCalibration');
const initial = { target: measuring.target };
/**
 * To be spread before an endpoint's own fields: start and retry replace `target`, and a later
 * spread would put the unchecked one back. A busy printer is thrown as an error, while other
 * refusals are answered with `accepted: false`.
 */
const initialAck = { ...initial, response: startAck, shape: ackUnlessBusy('init calibration') };

const initialCalibrationEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    ...initial,
    url: 'pv/initCali/prepare',
    description: 'Whether the initial calibration can begin',
    response: gate,
    method: 'prepare',
    shape: readGate('blockKey'),
  }),
  workEndpoint({
    url: 'pv/initCali/parkPrintHead',
    begins: true,
    description: 'Moves the head out of the way, so that the plate can be looked at',
    response: parking,
    // The method is looked up outside the `try`, so an error from there reaches the caller and
    // isn't turned into a failed parking.
    async run() {
      const park = assertExtMethod(initial.target(), 'parkPrintHead');
      try {
        // The device says `ok` where the page expects `success`; a refusal is thus an ordinary
        // answer with its reason.
        const { ok, code } = readGate('blockKey')(await park());
        return { success: ok, code };
      } catch (error) {
        // Business errors keep their own code for the caller. Other errors are logged in masked
        // form and answered with a general text key.
        if (isBusinessError(error)) throw error;
        logger.error('pv/initCali/parkPrintHead', maskedFailure(error));
        return { success: false, code: 'device.pv220.onboarding.init.unknown_error' };
      }
    },
  }),
  callEndpoint({
    ...initialAck,
    url: 'pv/initCali/start',
    begins: true,
    description: 'Begins the initial calibration',
    target: measuring.toBegin,
    method: 'startCalibration',
  }),
  callEndpoint({
    ...initialAck,
    url: 'pv/initCali/retry',
    begins: true,
    description: 'Takes the initial calibration up where it has failed',
    target: measuring.toGoOn,
    method: 'retryCalibration',
  }),
  workEndpoint({
    url: 'pv/initCali/getState',
    description: 'What the initial calibration is at',
    response: z.object({
      phase: z.string(),
      running: z.boolean(),
      failed: z.boolean(),
      failedPhase: z.string(),
      errorCode: z.string(),
      hdr: z.object({ channel: z.string(), step: z.int(), totalSteps: z.int(), power: z.number() }),
    }),
    // `state` is a property and is read anew at every call. `readInitialState` is defined further
    // down, which works because `run` is called only after the module has loaded.
    run: () => readInitialState((initial.target() as { state?: unknown }).state),
  }),
  callEndpoint({
    ...initial,
    url: 'pv/initCali/reset',
    description: 'Ends the initial calibration and forgets how far it was',
    method: 'reset',
  }),
];

/**
 * The field names have to match the response of `pv/initCali/getState`, including those inside
 * `hdr`.
 */
const readInitialState = record({
  phase: text,
  running: flag,
  failed: flag,
  failedPhase: text,
  errorCode: text,
  hdr: record({ channel: text, step: number, totalSteps: number, power: number }),
});

/**
 * Has its own notes, so beginning an alignment doesn't allow a retry of the initial calibration on
 * another printer.
 */
const aligning = resumedService('scanAlign');
const alignment = { target: aligning.target };
const alignmentAck = { ...alignment, response: startAck, shape: ackUnlessBusy('scan-align calibration') };

const alignmentEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    ...alignment,
    url: 'pv/scanAlign/prepare',
    description: 'Whether the scanner can be aligned',
    response: gate,
    method: 'prepare',
    shape: readGate('i18nKey', 'code'),
  }),
  callEndpoint({
    ...alignmentAck,
    url: 'pv/scanAlign/start',
    begins: true,
    description: 'Begins to align the scanner with the heads',
    target: aligning.toBegin,
    method: 'startCalibration',
  }),
  callEndpoint({
    ...alignmentAck,
    url: 'pv/scanAlign/retry',
    begins: true,
    description: 'Takes the alignment up where it has failed',
    target: aligning.toGoOn,
    method: 'retryCalibration',
  }),
  workEndpoint({
    url: 'pv/scanAlign/getState',
    description: 'Whether the alignment runs, and where it has failed',
    response: z.object({ running: z.boolean(), failedStep: z.string(), errorCode: z.string() }),
    // `running` and `lastErrorCode` are taken before the wait for `getFailedStep`, so a change
    // during that wait doesn't show in them.
    async run() {
      const service = alignment.target();
      const { running, lastErrorCode } = service as { running?: unknown; lastErrorCode?: unknown };
      const failedStep = await assertExtMethod(service, 'getFailedStep')();
      return { running: flag(running), failedStep: text(failedStep), errorCode: text(lastErrorCode) };
    },
  }),
  callEndpoint({
    ...alignment,
    url: 'pv/scanAlign/cancel',
    description: 'Ends the alignment',
    method: 'cancel',
  }),
];

const charts = resumedService('printCali');
const print = { target: charts.target };
/**
 * Unlike the other two groups, this one doesn't throw for a busy printer: "DEVICE_BUSY" arrives as
 * the `code` of a refusal. It contains no target, so its users name theirs.
 */
const printAck = { response: startAck, shape: readAck };

/**
 * `start` and `recalibrate` call the same method, and both count as a new beginning. An example of
 * the notes: printing on A and applying there marks A as continued; printing on B then drops A, so
 * a further `apply` on A throws until A has printed again.
 */
const printCalibrationEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    ...print,
    url: 'pv/printCali/getContext',
    description: 'Whether the two heads can be aligned with each other, and have been',
    response: z.object({ sku: z.int(), printCaliComplete: z.boolean(), eligible: z.boolean() }),
    method: 'getContext',
    shape: record({ sku: numberOr(-1), printCaliComplete: flag, eligible: flag }),
  }),
  ...['start', 'recalibrate'].map((name) =>
    callEndpoint({
      ...printAck,
      url: `pv/printCali/${name}`,
      begins: true,
      description: 'Prints the scales from which the user reads how far the heads are apart',
      target: charts.toBegin,
      method: 'start',
    }),
  ),
  callEndpoint({
    ...printAck,
    url: 'pv/printCali/apply',
    description: 'Takes what the user has read, whole numbers from -10 to 10',
    request: z.object({ x: z.number(), y: z.number() }),
    target: charts.toGoOn,
    method: 'apply',
    // Both values are plain numbers, so only their order tells the method which is which.
    args: ({ x, y }) => [x, y],
  }),
  callEndpoint({
    ...print,
    url: 'pv/printCali/cancel',
    description: 'Ends the print calibration',
    method: 'cancel',
  }),
];

/** The calibrations with which a UV printer measures its own parts. */
export const uvCalibrationEndpoints: BridgeEndpoint[] = [
  ...initialCalibrationEndpoints,
  ...alignmentEndpoints,
  ...printCalibrationEndpoints,
];

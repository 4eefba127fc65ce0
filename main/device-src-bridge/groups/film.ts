/*
 * Declares the calls for film printers: calibration, sending a job, and reading what is known of
 * the print. Calibration and job calls are handed to a method of the printer or of its process
 * manager. The two information calls invoke no method on the printer; they read the state that the
 * extension already holds and bring it into a fixed form. Lists of field names feed both the
 * response schemas and the readers, so the two cannot drift apart.
 */
import * as z from 'zod';
import { isRecord } from '@/common/records';
import type { Ext } from '@/ext-framework/contract/ext';
import { findMeant, findMethod, requireExt } from '@/main/device-src-bridge/core/device-access';
import { callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { connectionGuard } from '../core/schemas';
import { flag, number, optionalFlag, record, type Shape, text } from '../core/shapes';
import { currentExt } from './surface-ext';

/**
 * The printer for a cancel, which names none. Several printers can be calibrated at the same time, and the active one need
 * not be among them.
 */
const calibratedPrinter = () =>
  findMeant(
    (ext) => findMethod(ext, 'cancelCalibration') && findMethod(ext, 'runs.isUnderWay')?.('calibration'),
  ) ?? requireExt();

/**
 * Cancelling passes `calibratedPrinter` itself, not its result, so the search runs at the time of
 * the cancel. A printer is chosen if it has `cancelCalibration` and reports a calibration under
 * way; otherwise `requireExt` decides.
 */
const calibrationEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/startAutoCalibration',
    begins: true,
    description: 'Begins to align the print heads; how it goes comes as pushes',
    throws: connectionGuard,
    method: 'startAutoCalibration',
  }),
  callEndpoint({
    url: 'pv/cancelCalibration',
    description: 'Ends the calibration as failed',
    target: calibratedPrinter,
    method: 'cancelCalibration',
  }),
  callEndpoint({
    url: 'pv/checkFirstCalibration',
    description: 'Whether to offer the first calibration; true once for each printer',
    response: z.boolean(),
    method: 'checkFirstCalibration',
    shape: flag,
  }),
];

/**
 * Must keep the same fields as `readRipResult` below: the schema describes the answer, the reader
 * produces it.
 */
const ripResult = z
  .object({
    taskId: z.string(),
    status: z.string(),
    isQueued: z.boolean(),
    cancelled: z.boolean().optional(),
  })
  .nullable();
const readRipResult = record({ taskId: text, status: text, isQueued: flag, cancelled: optionalFlag });

/** Without a process manager the call fails because of the missing method. */
const processManager = () => currentExt().processManager ?? {};

const jobEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/hasDeviceProcessingTask',
    description: 'Whether the printer has unfinished jobs, of whichever phone',
    response: z.boolean(),
    method: 'hasDeviceProcessingTask',
    shape: flag,
  }),
  callEndpoint({
    url: 'pv/startRipProcessForKws',
    job: 'sends',
    // The print waits at the printer until it is started there.
    begins: false,
    description:
      'Sends the prepared job, of which the printer makes its print; null when there is none, and when it fails',
    throws: connectionGuard,
    request: z.object({ reuseExistingZip: z.boolean().optional() }),
    response: ripResult,
    target: processManager,
    method: 'startRipProcessForKws',
    // The options go over as one object, so `reuseExistingZip` stays a named field and may be
    // absent.
    args: (options) => [options],
    // An empty answer has to be caught before the reader, which would otherwise be asked to build
    // a result with a task out of nothing.
    shape: (answer) => (answer ? readRipResult(answer) : null),
  }),
  callEndpoint({
    url: 'pv/cancelRipTransfer',
    job: 'ends upload',
    description: 'Withdraws a job that is on its way to the printer',
    target: processManager,
    method: 'cancelRipTransfer',
  }),
];

/**
 * `reactiveData` is optional, which is why the readers below reach into it with `?.`.
 */
type PageState = Ext & { readonly reactiveData?: Record<string, unknown> };

/**
 * `as const` keeps the literal names, from which `fieldsOf` derives the keys of its result. A name
 * added here enters the schema and the reader of `pv/getPrintInfo` together.
 */
const texts = [
  'inkMode',
  'dpiAndPassNum',
  'whiteInkLayer',
  'direction',
  'sizeList',
  'processingMode',
] as const;
const numbers = [
  'totalPdFileNum',
  'estimateTime',
  'totalPdFileSize',
  'printArea',
  'xPrecision',
  'yPrecision',
  'passNum',
  'frameNum',
  'feathering',
] as const;

/**
 * Gives every name the same value: `['passNum', 'frameNum']` with `number` becomes `{ passNum:
 * number, frameNum: number }`. The cast restores the key names, which `Object.fromEntries` widens
 * to plain strings.
 */
function fieldsOf<N extends string, T>(names: readonly N[], value: T): Record<N, T> {
  return Object.fromEntries(names.map((name) => [name, value])) as Record<N, T>;
}

const estimatedInk = z.object({ color: z.number(), white: z.number() });
/**
 * Anything but a record gives undefined, which fits the optional field in the schema; the ink is
 * then unknown and not zero.
 */
const readInk: Shape<z.infer<typeof estimatedInk> | undefined> = (value) =>
  isRecord(value) ? record({ color: number, white: number })(value) : undefined;

/**
 * Cuts off decimals and turns an unreadable value into 0, so '12.7' gives 12 and a missing counter
 * 0. `reading` is declared further down, which works because it is used only when `whole` is
 * called.
 */
const whole: Shape<number> = (value) => Math.trunc(reading(value) ?? 0);
const counts = [
  'frameIndex',
  'printNum',
  'currentPrintPass',
  'totalPrintPass',
  'continuePassNumber',
] as const;

/** Null for a missing value. */
const reading: Shape<number | null> = (value) => {
  // `Number` would turn null and an empty string into 0, a believable temperature, so these are
  // sorted out first. '21.5' gives 21.5; 'abc' gives NaN and therefore null, as does an infinite
  // value.
  const known = value === undefined || value === null || value === '' ? Number.NaN : Number(value);
  return Number.isFinite(known) ? known : null;
};

const informationEndpoints: BridgeEndpoint[] = [
  workEndpoint({
    url: 'pv/getPrintInfo',
    description: 'What is known of the prepared print',
    response: z.object({
      ...fieldsOf(texts, z.string()),
      ...fieldsOf(numbers, z.number()),
      estimatedInk: estimatedInk.optional(),
    }),
    run() {
      // Without `reactiveData` or its `printInfo`, the reader is handed undefined.
      const { reactiveData } = currentExt() as PageState;
      return record({ ...fieldsOf(texts, text), ...fieldsOf(numbers, number), estimatedInk: readInk })(
        reactiveData?.printInfo,
      );
    },
  }),
  workEndpoint({
    url: 'pv/getProcessingStatusDetail',
    description: 'How far the print is, and the climate around the printer',
    response: z.object({
      temperature: z.number().nullable(),
      humidity: z.number().nullable(),
      ...fieldsOf(counts, z.int()),
      processingMode: z.string(),
    }),
    run() {
      const { reactiveData, deviceInfo } = currentExt() as PageState;
      // The climate comes from `deviceInfo`, the progress from `reactiveData`. An unknown
      // temperature stays null, while an unknown counter becomes 0.
      const { temp, humity } = deviceInfo as { temp?: unknown; humity?: unknown };
      return {
        temperature: reading(temp),
        humidity: reading(humity),
        ...record({ ...fieldsOf(counts, whole), processingMode: text })(reactiveData?.processingTaskDetail),
      };
    },
  }),
];

/** The endpoints with the prefix "pv/" that belong to the film printers. */
export const filmEndpoints: BridgeEndpoint[] = [
  ...calibrationEndpoints,
  ...jobEndpoints,
  ...informationEndpoints,
];

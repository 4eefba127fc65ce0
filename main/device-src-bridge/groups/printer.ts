/*
 * Declares the bridge endpoints for moving a printer's axes, changing its settings, caring for its
 * heads and scanning its plate. Most entries forward to one method of the extension and turn its
 * loosely typed answer into the fields of the response schema. The one state kept here is
 * `scanned`: a scan enters its printer there for as long as it runs, and the cancel reads the list
 * to find out which printers to stop.
 */
import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import { createTaggedLogger } from '@/common/log';
import { findActiveExt, findMethod, requireExtBySn } from '@/main/device-src-bridge/core/device-access';
import { assertExtMethod, callEndpoint, workEndpoint } from '../core/call';
import type { BridgeEndpoint } from '../core/registry';
import { nameRunningUpdate } from '../core/running-update';
import { freeFormAnswer, freeFormRecord, LONG_WORK_MS } from '../core/schemas';
import { flag, numberOrNull, optionalText, record, type Shape, text, wrapped } from '../core/shapes';
import { currentExt } from './surface-ext';

const logger = createTaggedLogger('[pv-bridge]');

const axis = z.enum(['x', 'y', 'z']);
/** Forward and back. */
const dir = z.literal([1, -1]);

const motionResult = z.object({
  success: z.boolean(),
  /** A text for the user. */
  reason: z.string(),
  errCode: z.int().nullable(),
});
/**
 * Reads a raw answer into the fields of `motionResult`; the two have to keep the same keys.
 * `errCode` is null when the printer gives no number.
 */
export const normalizeMotionResult = record({ success: flag, reason: text, errCode: numberOrNull });

/**
 * One name serves as URL and as method: 'deviceCtrlHomeAll' is reached as "pv/deviceCtrlHomeAll".
 * Without a `request` the endpoint takes no payload.
 */
function motionEndpoint<Request extends z.ZodType = z.ZodVoid>(
  method: string,
  description: string,
  request?: Request,
): BridgeEndpoint {
  // All motion counts as a beginning except the stop, which has to get through even when it
  // arrives late.
  return callEndpoint({
    url: `pv/${method}`,
    begins: method !== 'deviceCtrlStopMove',
    description,
    request,
    response: motionResult,
    method,
    // Without a payload the method is called with no argument at all, not with undefined.
    args: (payload) => (payload ? [payload] : []),
    shape: normalizeMotionResult,
  });
}

const motionEndpoints: BridgeEndpoint[] = [
  motionEndpoint(
    'deviceCtrlStepMove',
    'Moves an axis by a distance in millimetres, or by the printer’s own step',
    z.object({ axis, dir, distance: z.number().optional() }),
  ),
  motionEndpoint(
    'deviceCtrlStartMove',
    'Moves an axis until "pv/deviceCtrlStopMove"',
    z.object({ axis, dir }),
  ),
  motionEndpoint('deviceCtrlStopMove', 'Ends all motion'),
  motionEndpoint('deviceCtrlHomeAxis', 'Brings one axis home', z.object({ axis })),
  motionEndpoint('deviceCtrlHomeAll', 'Brings all axes home'),
  callEndpoint({
    url: 'pv/deviceCtrlGetPosition',
    description: 'Where the head stands, in millimetres; null when the printer doesn’t tell',
    response: z.object({ x: z.number(), y: z.number(), z: z.number() }).nullable(),
    method: 'deviceCtrlGetPosition',
    shape: readPosition,
  }),
];

/**
 * Answers a position just when all three coordinates are known: x 10 and y 5 without a height give
 * null. Like `readPlan` in the laser calibrations, it is used above its declaration while the
 * module loads, so it has to stay a function declaration.
 */
function readPosition(value: unknown) {
  // `z` is renamed because the name belongs to the schema library in this module.
  const { x, y, z: height } = record({ x: numberOrNull, y: numberOrNull, z: numberOrNull })(value);
  // Compared with null and not tested for truth, since 0 is a valid coordinate and a head at 0, 0,
  // 0 has a position.
  return x === null || y === null || height === null ? null : { x, y, z: height };
}

/**
 * For the two setters, where `kv` maps names to values. In "pv/getDeviceConfig" the same key holds
 * just the names that are asked for.
 */
const kv = z.object({ kv: freeFormRecord });

const settingEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/getDeviceConfig',
    description: 'The asked settings as the printer has them; none when it doesn’t tell',
    request: z.object({ kv: z.union([z.string(), z.array(z.string())]) }),
    response: freeFormAnswer,
    method: 'getDeviceConfig',
    // The query goes on whole, with its key `kv`, whereas "pv/setDeviceConfig" unwraps the values:
    // { kv: { a: 1 } } arrives there as { a: 1 }.
    args: (query) => [query],
    // Turns null and undefined into an empty record. The cast itself checks nothing.
    shape: (answer) => (answer ?? {}) as Record<string, unknown>,
  }),
  callEndpoint({
    url: 'pv/setDeviceConfig',
    description: 'Changes settings of the printer',
    request: kv,
    response: z.object({ success: z.literal(true) }),
    method: 'setDeviceConfig',
    args: ({ kv: values }) => [values],
    // There is no false here: a change that fails has to show as a thrown error.
    shape: () => ({ success: true as const }),
  }),
  workEndpoint({
    url: 'pv/setConfigs',
    description: 'Changes settings of a UV printer',
    request: kv,
    response: z.object({ success: z.literal(true) }),
    async run({ kv: values }) {
      const ext = currentExt();
      // The method found is not called. The line makes printers without `apis.setConfigs` fail
      // before anything is changed; the values themselves go through `setDeviceConfig`.
      assertExtMethod(ext, 'apis.setConfigs');
      await assertExtMethod(ext, 'setDeviceConfig')(values);
      return { success: true as const };
    },
  }),
  callEndpoint({
    url: 'pv/resetFactory',
    begins: true,
    description: 'Has the printer forget its settings and users',
    throws: ['COMMON_BUSY', 'COMMON_RESET_FAIL'],
    response: z.object({ accepted: z.boolean().nullable() }),
    method: 'resetFactory',
    shape: wrapped('accepted', (answer) => (typeof answer === 'boolean' ? answer : null)),
  }),
  callEndpoint({
    url: 'pv/enterLowPower',
    description: 'Sends the printer to sleep, which ends its connections; for developers',
    timeoutMs: 10_000,
    method: 'apis.enterLowPower',
    isDetached: true,
  }),
  callEndpoint({
    url: 'pv/refreshDeviceInfo',
    description: 'Reads everything from the printer anew',
    method: 'initDeviceInfo',
  }),
  callEndpoint({
    url: 'pv/startFirmwareUpdate',
    begins: true,
    description: 'Begins the update; how it goes stands in `fmUpdateStatus` of the device’s information',
    method: 'startFirmwareUpdate',
    mapError: nameRunningUpdate,
  }),
];

const head = z.int();
/**
 * The common part of the answers about the heads. Cleaning and inspection extend it with
 * `cancelled`.
 */
const careResult = z.object({ success: z.boolean(), reason: z.string() });

const headEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/cleanPrintHead',
    begins: true,
    description: 'Cleans the heads; which actions there are depends on the model',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ action: z.string(), head }),
    response: careResult.extend({ cancelled: z.boolean() }),
    method: 'cleanPrintHead',
    args: (cleaning) => [cleaning],
    shape: record({ success: flag, reason: text, cancelled: () => false }),
  }),
  callEndpoint({
    url: 'pv/switchMoisturizingInk',
    begins: true,
    description: 'Sends heads to sleep (1) or wakes them (2); head 0 stands for both',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ head, switchStatus: z.int() }),
    response: careResult,
    method: 'switchMoisturizingInk',
    args: (order) => [order],
    shape: record({ success: flag, reason: text }),
  }),
  callEndpoint({
    url: 'pv/nozzleInspection',
    begins: true,
    description: 'Prints a pattern that shows blocked nozzles',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ head, plate: z.enum(['big', 'small', 'roll', 'dtg']), printNum: z.int() }),
    response: careResult.extend({ cancelled: z.boolean(), blockedBy: z.string().optional() }),
    method: 'nozzleInspection',
    // Here `cancelled` is read from the answer, and `blockedBy` may be absent from the response.
    args: (order) => [order],
    shape: record({ success: flag, reason: text, cancelled: flag, blockedBy: optionalText }),
  }),
  callEndpoint({
    url: 'pv/cancelNozzleInspection',
    description: 'Ends the inspection of the nozzles; fails while another phone’s goes on',
    method: 'cancelNozzleInspection',
  }),
];

/**
 * Number(null) and Number('') are both 0, which would report a plate 0 that nobody put in. So the
 * empty values are sorted out first, and '2' becomes 2.
 */
const readNumber: Shape<number | null> = (value) =>
  value === null || value === undefined || value === '' ? null : numberOrNull(Number(value));

/** Printers whose plate is being scanned. A cancel names no printer, and the active one may be another. */
const scanned: object[] = [];

const plateEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/getCurrentPallet',
    description: 'The plate that lies in the printer',
    response: z.object({ pallet: z.int().nullable() }),
    method: 'getCurrentPallet',
    shape: wrapped('pallet', readNumber),
  }),
  workEndpoint({
    url: 'pv/setBackgroundImg',
    begins: true,
    description: 'Scans the plate and answers the full path of the picture',
    timeoutMs: LONG_WORK_MS,
    request: z.object({ processingMode: z.string(), snCode: z.string().optional() }),
    response: z.object({ diskPath: z.string() }),
    // Keeps the printer in `scanned` from before the scan starts until it has ended, whether well
    // or badly.
    async run({ processingMode, snCode }) {
      const ext = requireExtBySn(snCode);
      const found = String(ext.deviceInfo.snCode ?? '');
      // The lookup can answer the active printer instead of the asked one, so the log tells which
      // serial number was asked, which was found and whether they agree.
      logger.log('[pv/setBackgroundImg] 寻址', snCode ?? '(未传)', found || '(空)', matchOf(found, snCode));
      const scan = assertExtMethod(ext, 'setBackgroundImg');
      // Entered before the scan is called, so a cancel that comes right away finds the printer.
      scanned.push(ext);
      try {
        // The `await` inside the `try` keeps the entry until the scan is over. Returning the bare
        // promise would run `finally` at once.
        return readScan(await scan({ processingMode }));
      } finally {
        // Takes out one entry and not all of the same printer: with two scans of it under way, [a,
        // a] becomes [a], and the second can still be cancelled.
        scanned.splice(scanned.indexOf(ext), 1);
      }
    },
  }),
  workEndpoint({
    url: 'pv/cancelCisScan',
    description: 'Ends the scan of the plate; tells whether there was one',
    response: z.object({ cancelled: z.boolean() }),
    // Stops the printers known to be scanning, plus the active one if it has the method. With no
    // scan on record the active printer is asked in any case, and one without the method makes the
    // call fail.
    async run() {
      // The set keeps a printer that is listed twice from being cancelled twice.
      const printers = new Set(scanned);
      // The active printer's own page may also be scanning.
      if (!printers.size || findMethod(findActiveExt(), 'cancelCisScan')) printers.add(currentExt());
      // The cancels start together and don't wait for one another; if one fails, so does the whole
      // call.
      const cancels = [...printers].map((ext) => assertExtMethod(ext, 'cancelCisScan')());
      // One printer that reports a cancelled scan is enough for true.
      return { cancelled: (await Promise.all(cancels)).some(isCancelled) };
    },
  }),
];

/**
 * Methods may answer a bare true or a record with `cancelled`. Anything else, undefined included,
 * counts as no scan.
 */
const isCancelled = (answer: unknown) =>
  answer === true || (answer as { cancelled?: unknown } | undefined)?.cancelled === true;

/**
 * Makes text for the log and decides nothing. Case is ignored, so "ab12" matches "AB12".
 */
function matchOf(found: string, asked?: string): string {
  if (!asked) return '未传→活跃设备';
  return found.toLowerCase() === asked.toLowerCase() ? '是' : '否→已回落活跃设备';
}

/**
 * Turns the printer's report into a path or an error; a reported failure doesn't come back as an
 * ordinary answer.
 */
function readScan(answer: unknown): { diskPath: string } {
  const scan = record({ success: flag, code: text, reason: text, localFilePath: text })(answer);
  // The defaults use `||`, so that an empty code or reason is replaced too: a failure without
  // either becomes 'CAPTURE_BACKGROUND_FAILED'.
  if (!scan.success) {
    throw new BusinessError(
      scan.code || 'CAPTURE_BACKGROUND_FAILED',
      scan.reason || 'capture background failed',
    );
  }
  if (scan.localFilePath) return { diskPath: scan.localFilePath };
  // A success without a path is an error as well, because the response promises a file that the
  // caller can open.
  throw new BusinessError(
    'UNEXPECTED_CAPTURE_RESPONSE',
    'ext.setBackgroundImg succeeded but localFilePath is missing (Bridge expected file path, not blob)',
  );
}

/** Calls that are made for all printers. Each model supports some of them. */
export const printerEndpoints: BridgeEndpoint[] = [
  ...motionEndpoints,
  ...settingEndpoints,
  ...headEndpoints,
  ...plateEndpoints,
];

/*
 * Offers the bridge endpoints for the temperature of a UV printer's heads. The cooling group finds
 * its printer by the serial number in the request, so pages of different printers don't disturb
 * each other; the heating group's requests name no printer. Cooling answers are declared by
 * schemas alone, while the status of the heating and the raw head data are read field by field.
 * Temperature polling belongs to an owner, whom both its start and its stop have to name.
 */
import * as z from 'zod';
import { createTaggedLogger } from '@/common/log';
import { findMethod, requireExtBySn } from '@/main/device-src-bridge/core/device-access';
import { callEndpoint, workEndpoint } from '../core/call';
import { maskedFailure } from '../core/errors';
import type { BridgeEndpoint } from '../core/registry';
import { bySerial, bySerialToStop } from '../core/schemas';
import { flag, list, number, optionalNumber, optionalText, record } from '../core/shapes';
import { currentExt } from './surface-ext';

const logger = createTaggedLogger('[pv-bridge]');

/** Several printers may work at the same time, so each page names its own. */
const target = ({ snCode }: { snCode?: string }) => requireExtBySn(snCode);
/**
 * Spread first, so that an endpoint can put a wider request in its place, as the start of the
 * polling does. The two stop calls take `bySerialToStop` and therefore only share `target`.
 */
const ofPrinter = { request: bySerial, target };

/**
 * A head without a reading can keep its row, so a missing `tempC` must not be shown as 0 degrees.
 */
const headRow = z.object({
  road: z.int(),
  displayName: z.string().optional(),
  /** Null or undefined if it can't be read. */
  tempC: z.number().nullish(),
});
/** True if open; null or undefined if unknown. */
const openOrNot = z.boolean().nullish();
/**
 * Has three values per door: a mere test for falsy would take an unknown door for a closed one.
 */
const doorStatus = z.object({ front: openOrNot, rear: openOrNot, lid: openOrNot });
/**
 * `phase` and `screen` are separate: "highTempIdle" exists only as a screen, "none" only as a
 * phase. The two temperatures at the end must be present but may be null, whereas `alarmCode` may
 * be left out but not be null.
 */
const coolingState = z.object({
  snCode: z.string(),
  deviceId: z.string(),
  generation: z.int(),
  alarmSeq: z.int(),
  supported: z.boolean(),
  phase: z.enum(['cooling', 'highTempPaused', 'none']),
  screen: z.enum(['cooling', 'highTemp', 'highTempIdle']),
  source: z.string(),
  hasRunningTask: z.boolean(),
  continueAllowed: z.boolean(),
  alarmCode: z.int().optional(),
  heads: z.array(headRow),
  thresholdC: z.number().nullable(),
  targetTempC: z.number().nullable(),
  doorStatus,
});
/**
 * The start of the cooling extends this by `missingParts`, which is optional, so a bare `ok` fits
 * there too.
 */
const done = z.object({ ok: z.boolean() });

const coolingEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    ...ofPrinter,
    url: 'pv/getHeadTempCoolingState',
    description: 'How hot the heads are and what can be done about it, as the page knows it',
    timeoutMs: 3000,
    response: coolingState,
    method: 'getHeadTempCoolingState',
  }),
  callEndpoint({
    ...ofPrinter,
    url: 'pv/refreshDoorStatus',
    description: 'Which doors the printer has open now',
    response: doorStatus,
    method: 'refreshHeadCoolingDoorStatus',
  }),
  callEndpoint({
    ...ofPrinter,
    url: 'pv/startHeadCooling',
    description: 'Cools the heads; names the doors that have to be opened for it',
    response: done.extend({ missingParts: z.array(z.string()).optional() }),
    method: 'startHeadCooling',
  }),
  callEndpoint({
    url: 'pv/stopHeadCooling',
    description: 'Ends the cooling; no push follows',
    request: bySerialToStop,
    target,
    response: done,
    method: 'stopHeadCooling',
  }),
  callEndpoint({
    ...ofPrinter,
    url: 'pv/headTempContinue',
    begins: true,
    description: 'Goes on with a job that a hot head has paused; that it does so is told by the state',
    response: z.object({
      accepted: z.boolean(),
      blockedBy: z.string().optional(),
      reason: z.string().optional(),
    }),
    method: 'headTempContinueProcess',
  }),
  callEndpoint({
    ...ofPrinter,
    url: 'pv/simulateHeadOverheat',
    description: 'Pauses the job as an overheated head would; for developers',
    method: 'simulateHeadOverheat',
  }),
  callEndpoint({
    ...ofPrinter,
    url: 'pv/startHeadTempPolling',
    description: 'Has the temperatures pushed until the same owner stops it',
    request: bySerial.extend({ owner: z.string(), intervalMs: z.number().optional() }),
    response: done,
    method: 'startHeadTempPolling',
    // The method gets the whole request as one object, not as a row of arguments, so the owner and
    // the interval arrive by name.
    args: (request) => [request],
  }),
  callEndpoint({
    url: 'pv/stopHeadTempPolling',
    description: 'One owner doesn’t want the temperatures any more',
    request: bySerialToStop.extend({ owner: z.string() }),
    target,
    response: done,
    method: 'stopHeadTempPolling',
    // Has the same form as at the start, so the owner can be compared with the one who began.
    args: (request) => [request],
  }),
];

/**
 * The names with underscores are those of the printer's answer and are passed on unchanged; only
 * the list around them is renamed, to `printerHeadParam`.
 */
const printerHead = z.object({
  ink_road: z.number(),
  exit_state: z.boolean(),
  work_state: z.number(),
  temp: z.number(),
  ink_type: z.number().optional(),
});

const heatingEndpoints: BridgeEndpoint[] = [
  callEndpoint({
    url: 'pv/getHeadTempStatus',
    description: 'Whether the heads of the print are as warm as they have to be',
    response: z.object({
      heads: z.array(
        z.object({
          road: z.int(),
          temp: z.number(),
          targetTemp: z.number(),
          reachTemp: z.number(),
          reached: z.boolean(),
        }),
      ),
      allReached: z.boolean(),
      anyHigh: z.boolean(),
      highMsg: z.string().optional(),
    }),
    method: 'getHeadTempStatus',
    shape: record({
      heads: list(
        record({ road: number, temp: number, targetTemp: number, reachTemp: number, reached: flag }),
      ),
      allReached: flag,
      anyHigh: flag,
      highMsg: optionalText,
    }),
  }),
  callEndpoint({
    url: 'pv/startHeating',
    begins: true,
    description: 'Warms up head 1, head 2 or both (0)',
    request: z.object({ headType: z.number().optional(), targetTemp: z.number().optional() }),
    method: 'startHeating',
    // The place of an argument counts. A request with only `targetTemp: 40` becomes `[undefined,
    // 40]`, so the temperature doesn't slip into the place of the head.
    args: ({ headType, targetTemp }) => [headType, targetTemp],
  }),
  callEndpoint({
    url: 'pv/stopHeating',
    description: 'Lets the heads cool down',
    method: 'stopHeating',
  }),
  workEndpoint({
    url: 'pv/getPrinterHeadInfo',
    description: 'What the printer tells of its heads; nothing when it doesn’t',
    response: z.object({ printerHeadParam: z.array(printerHead).optional() }),
    // Head data is optional for the page: a device without this method, or one whose promise is
    // rejected, leads to an answer without the list and not to an error.
    async run() {
      const read = findMethod(currentExt(), 'apis.getPrinterHeadInfo');
      // `read` is undefined if the method wasn't found. `Promise.resolve` lets a plain value and a
      // promise go the same way, and a rejection ends in the log.
      const answer = await Promise.resolve(read?.()).catch((error) =>
        logger.error('pv/getPrinterHeadInfo', maskedFailure(error)),
      );
      // The fallback to an empty object is needed because null or undefined can't be destructured.
      const { printer_head_param: heads } = (answer ?? {}) as { printer_head_param?: unknown };
      // An empty list is still a list and is passed on as such; the field is left out only if the
      // printer gave no list.
      return Array.isArray(heads) ? { printerHeadParam: readHeads(heads) } : {};
    },
  }),
];

/**
 * `run` above uses this constant before its place in the text. That works as long as no endpoint
 * is called while the module is still loading.
 */
const readHeads = list(
  record({ ink_road: number, exit_state: flag, work_state: number, temp: number, ink_type: optionalNumber }),
);

/** Heating and cooling of a UV printer's heads. */
export const uvHeatEndpoints: BridgeEndpoint[] = [...coolingEndpoints, ...heatingEndpoints];

import { watchForSleep } from '@/common/sleep-watch';
import { timeLeft } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { printKitOf } from '../../printer-core/phone';
import { offerToEndMode } from '../checks/busy';
import { isHeadSleeping } from '../checks/heads';
import { areDoorsOpen, readPeripherals } from '../checks/peripherals';
import { getCurrentPallet } from '../checks/plates';
import { waitForMode } from '../checks/settle';
import { isLidOpen } from '../checks/supplies';
import { UvDeviceState, WORKING_STATUSES } from '../model/device-states';
import { type HeadSelector, PalletKind } from '../model/hardware';
import { leavesOff } from '../motion/halt-head';
import { PROCESSING_INDEX } from '../queue/uv-task';
import type { UvPrinter } from '../uv-printer';
import { isOpenMode } from './borrowed-states';
import { BUSY_KEY, CANCELLED, LID_KEY } from './failures';

export const NO_LAN_KEY = 'device.pv220.onboarding.need_lan';
export const NO_ALGORITHM_KEY = 'device.pv220.onboarding.algorithm_missing';
export const DEVICE_BUSY = 'DEVICE_BUSY';

/** Answers what keeps the printer from a task, as a code or the key of a text. Undefined when nothing does. */
export type Check<Ext extends UvPrinter = UvPrinter> = (
  ext: Ext,
) => string | undefined | Promise<string | undefined>;

/** Runs the checks in their order. */
export async function firstRefusal<Ext extends UvPrinter>(
  ext: Ext,
  checks: readonly Check<Ext>[],
): Promise<string | undefined> {
  for (const check of checks) {
    const refusal = await check(ext);
    if (refusal) return refusal;
  }
  return undefined;
}

/**
 * As `firstRefusal`, for a run that begins right after the answer. It may have been cancelled meanwhile, or another start
 * may have been quicker. With `begin`, only the first of two simultaneous starts begins.
 */
export async function refusalToStart<Ext extends UvPrinter>(
  ext: Ext,
  kind: string,
  checks: readonly Check<Ext>[],
  begin?: () => void,
): Promise<string | undefined> {
  const isCancelled = ext.runs.watchCancel(kind);
  const watch = watchForSleep();
  const refusal = await firstRefusal(ext, checks).finally(watch.end);
  if (isCancelled()) return CANCELLED;
  if (refusal) return refusal;
  // When the phone wakes, somebody may have a hand in the printer.
  if (watch.hasSlept || isTaken(ext)) return DEVICE_BUSY;
  begin?.();
  return undefined;
}

export const isConnected: Check = (ext) => (ext.isDeviceDisconnected() ? 'DISCONNECTED' : undefined);

export const isInLan: Check = ({ deviceInfo }) =>
  deviceInfo.localConnected === false ? NO_LAN_KEY : undefined;

/** Whether this app has the printer print or do something else. */
const isTaken = (ext: UvPrinter) => ext.runs.isUnderWay() || ext.taskQueue.isBringingPrint;
/** Also true while a print dries, while a sleeping printer holds a print, and while the heads are cleaned before one. */
export function isPrinting({ deviceInfo, taskQueue }: UvPrinter): boolean {
  const { currentStatus, currentDeviceMode } = deviceInfo;
  const isCaring = currentDeviceMode === UvDeviceState.CLEAN;
  const hasTask = taskQueue.deviceProTasks.some(({ index }) => isCaring || index === PROCESSING_INDEX);
  return hasTask || WORKING_STATUSES.includes(currentStatus);
}

/** The printer works by itself or for another phone: nothing else may move its head meanwhile. */
const closedModes: readonly string[] = [UvDeviceState.INITIAL, UvDeviceState.CLEAN, UvDeviceState.UPGRADE];
/** The report that the mode has ended may still be on its way. */
const MODE_MS = 1000;
/** Most steps of a run follow each other sooner than this. */
const RUN_REST_MS = 5000;
/** Modes that show between the steps of a calibration. After a calibration by this phone the head goes home. */
const movingModes: readonly string[] = [UvDeviceState.MOTION, UvDeviceState.SCAN];

/**
 * The printer does nothing by itself or for another phone. A mode in which this phone has left it doesn't count, as the next
 * run ends it.
 */
export async function isAtRest(ext: UvPrinter): Promise<boolean> {
  const watch = watchForSleep();
  try {
    for (let look = 0; look < 2; look++) {
      if (!(await isQuietNow(ext))) return false;
      // When the phone wakes, somebody may have a hand in the printer.
      if (!(await goesOn(ext))) return !watch.hasSlept;
    }
    return false;
  } finally {
    watch.end();
  }
}

/** Between two steps, another phone's run may look like rest. */
async function goesOn(ext: UvPrinter): Promise<boolean> {
  const { changedAt, ownUntil } = ext.modeWatch;
  const left = timeLeft(RUN_REST_MS, changedAt);
  const isOwn = Number.isFinite(ownUntil) && Date.now() < ownUntil;
  if (left === 0 || isOwn || ext.deviceInfo.currentDeviceMode !== UvDeviceState.IDLE) return false;
  return waitForMode(ext, (mode) => [...movingModes, ...closedModes].includes(mode), left);
}

async function isQuietNow(ext: UvPrinter): Promise<boolean> {
  const isQuiet = (mode: string) => !movingModes.includes(mode) && (!isOpenMode(mode) || ext.runs.owes(mode));
  const isOpen = (mode: string) => isQuiet(mode) && !closedModes.includes(mode);
  return (await leavesOff(ext, isQuiet)) && waitForMode(ext, isOpen, MODE_MS);
}

/** The printer neither prints nor is being calibrated or cared for. */
export const isFree: Check = async (ext) => {
  // A run of this app is refused at once, without waiting for its end.
  if (isTaken(ext)) return DEVICE_BUSY;
  const isResting = await isAtRest(ext);
  if (!isResting) offerToEndMode(ext);
  return !isResting || isPrinting(ext) || isTaken(ext) ? DEVICE_BUSY : undefined;
};

/**
 * To be called before screens that have the user reach to the plate and the heads, which another phone may be moving.
 * Screens that open again during a run of this app go on with it.
 */
export async function assertHandsMayReachIn(ext: UvPrinter): Promise<void> {
  if (ext.runs.isUnderWay() || !(await isFree(ext))) return;
  raiseCommonError({ ...CommonError.BUSY, msg: ext.formatMsg(BUSY_KEY) });
}

/** The phone's kit evaluates what the sensor has scanned. */
export const hasAlgorithm: Check = (ext) =>
  typeof printKitOf(ext).dtfCisGetResultSync === 'function' ? undefined : NO_ALGORITHM_KEY;

/** A user who is told to open the doors or to exchange the plate reaches into the printer, so it must be free then. */
export const whileFree =
  (check: Check): Check =>
  async (ext) => {
    const refusal = await check(ext);
    return refusal && (await isFree(ext)) ? BUSY_KEY : refusal;
  };

export const isLidClosed: Check = async (ext) => ((await isLidOpen(ext)) ? LID_KEY : undefined);

export const hasOpenDoors: Check = async (ext) => {
  const peripherals = await readPeripherals(ext);
  if (!peripherals) return 'device.pv220.device_peripheral_error';
  return areDoorsOpen(peripherals) ? undefined : 'device.pv220.please_open_doors_before_calibration';
};

export const hasPlate =
  (key: string, ...kinds: PalletKind[]): Check =>
  async (ext) => {
    const pallet = await getCurrentPallet(ext);
    const isMeant = kinds.length ? kinds.includes(pallet) : pallet !== PalletKind.UNKNOWN;
    return isMeant ? undefined : key;
  };

export const isHeadAwake =
  (head: HeadSelector): Check =>
  async (ext) => {
    const state = await isHeadSleeping(ext, head);
    return state.sleeping ? state.i18nKey || 'device.pv220.head_sleeping_wake' : undefined;
  };

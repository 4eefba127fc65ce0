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

/** Answers what keeps the printer from a task, in a code or the key of a text; nothing when all is well. */
export type Check<Ext extends UvPrinter = UvPrinter> = (
  ext: Ext,
) => string | undefined | Promise<string | undefined>;

/** In their order. */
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
 * As `firstRefusal`, for a run that begins at once after the answer: it may have been cancelled meanwhile, or another
 * start have been quicker. With `begin`, only the first of two starts begins that are let through in the same moment.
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
  // By the time the phone wakes somebody may have a hand in the printer.
  if (watch.hasSlept || isTaken(ext)) return DEVICE_BUSY;
  begin?.();
  return undefined;
}

export const isConnected: Check = (ext) => (ext.isDeviceDisconnected() ? 'DISCONNECTED' : undefined);

export const isInLan: Check = ({ deviceInfo }) =>
  deviceInfo.localConnected === false ? NO_LAN_KEY : undefined;

/** By this app, which has it print or do something else. */
const isTaken = (ext: UvPrinter) => ext.runs.isUnderWay() || ext.taskQueue.isBringingPrint;
/** Also while a print dries or is held by a printer that sleeps, or the heads are cared for ahead of one. */
export function isPrinting({ deviceInfo, taskQueue }: UvPrinter): boolean {
  const { currentStatus, currentDeviceMode } = deviceInfo;
  const isCaring = currentDeviceMode === UvDeviceState.CLEAN;
  const hasTask = taskQueue.deviceProTasks.some(({ index }) => isCaring || index === PROCESSING_INDEX);
  return hasTask || WORKING_STATUSES.includes(currentStatus);
}

/** By itself or for another phone: nothing else may move its head meanwhile. */
const closedModes: readonly string[] = [UvDeviceState.INITIAL, UvDeviceState.CLEAN, UvDeviceState.UPGRADE];
/** The report of its end may be on its way. */
const MODE_MS = 1000;
/** Most steps of a run follow each other sooner. */
const RUN_REST_MS = 5000;
/** In between, a calibration shows as these. Behind an own one the head goes home. */
const movingModes: readonly string[] = [UvDeviceState.MOTION, UvDeviceState.SCAN];

/** At nothing by itself nor for another phone. What this one has left it in does not count: the next run ends it. */
export async function isAtRest(ext: UvPrinter): Promise<boolean> {
  const watch = watchForSleep();
  try {
    for (let look = 0; look < 2; look++) {
      if (!(await isQuietNow(ext))) return false;
      // By the time the phone wakes somebody may have a hand in the printer.
      if (!(await goesOn(ext))) return !watch.hasSlept;
    }
    return false;
  } finally {
    watch.end();
  }
}

/** The run of another phone may show as rest between two steps. */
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

/** Neither prints nor is looked after already. */
export const isFree: Check = async (ext) => {
  // Nobody waits for the end of an own run.
  if (isTaken(ext)) return DEVICE_BUSY;
  const isResting = await isAtRest(ext);
  if (!isResting) offerToEndMode(ext);
  return !isResting || isPrinting(ext) || isTaken(ext) ? DEVICE_BUSY : undefined;
};

/**
 * Belongs ahead of screens that send a hand to plate and heads, which another phone may be moving. Those that open anew
 * beside a run of this app go on with that.
 */
export async function assertHandsMayReachIn(ext: UvPrinter): Promise<void> {
  if (ext.runs.isUnderWay() || !(await isFree(ext))) return;
  raiseCommonError({ ...CommonError.BUSY, msg: ext.formatMsg(BUSY_KEY) });
}

/** The phone reads what the sensor has seen. */
export const hasAlgorithm: Check = (ext) =>
  typeof printKitOf(ext).dtfCisGetResultSync === 'function' ? undefined : NO_ALGORITHM_KEY;

/** Whoever is told to open its doors or to exchange its plate has his hands in the printer. */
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

import { askTwice, hasPassed } from '@/common/timing';
import { nameSet, type ValueOf } from '@/common/value-set';
import type { CheckRule, CheckRules } from '@/ext-framework/core/checks/check-chain';
import { commonCheckRules } from '@/ext-framework/core/checks/common-check-rules';
import { isAtRest } from '../calibration/checks';
import { BUSY_KEY, LINK_LOST_KEY } from '../calibration/failures';
import { requireSettings } from '../device/readings';
import { WORKING_STATUSES } from '../model/device-states';
import { UvSku } from '../model/hardware';
import { INK_GUIDE_DONE_STEP } from '../model/onboarding-steps';
import { isHeadAtWork } from '../motion/stop-by-mode';
import { offerToEndUnsent } from '../queue/left-waiting';
import { notePlate } from '../queue/plate-watch';
import { OPENED } from '../queue/start-obstacles';
import type { UvInfo } from '../uv-info';
import { offerToEndMode } from './busy';
import type { CheckedPrinter } from './checked-printer';
import { findAbnormalHead, findColdHead, isAnyHeadHot, isRoomHot, needsHeadSwitch } from './head-rules';
import { hasPrint, isStillMeasured, measureBoard, measureHeight } from './height-rules';
import { currentPrintMode } from './plates';
import { waitForMode } from './settle';
import { wakeDeviceIfSleeping } from './sleeping';
import { findWasteFault, isLidOpen, isWhiteStirCooldownBlocking } from './supplies';
import { findInkIssue, findPlateFault, isDiskFull, isOtherPlateChosen } from './supply-rules';

export const precheckRuleNames = nameSet(
  'connect',
  'cloudOnlyBlocked',
  'isWorking',
  'detectDeviceWake',
  'detectInitSetup',
  'detectOccupied',
  'detectInkTank',
  'detectWasteTank',
  'detectTaskQueue',
  'detectSku',
  'detectFirmwareDiskSpace',
  'detectLid',
  'detectHeadAbnormal',
  'detectHeadProtect',
  'detectHeadTempHigh',
  'detectHeadTemp',
  'detectEnvirTemp',
  'detectWhiteStirCooldown',
  'detectCanvasPallet',
  'detectPallet',
  'detectBigBoardHeight',
  'detectHeight',
);
export type PrecheckRuleName = ValueOf<typeof precheckRuleNames>;

const byPlate: readonly PrecheckRuleName[] = ['detectCanvasPallet', 'detectPallet', 'detectBigBoardHeight'];
const byHeight: readonly PrecheckRuleName[] = ['detectHeight'];
const tails: Readonly<Partial<Record<string, readonly PrecheckRuleName[]>>> = {
  UV_PRINT: byPlate,
  DTF_PRINT: byPlate,
  DTG_PRINT: ['detectPallet', 'detectBigBoardHeight'],
};
const everyTail = [...byPlate, ...byHeight];

/** In the order of checking: rules that move the head come last. */
export function precheckRulesOf(mode: string): PrecheckRuleName[] {
  const shared = Object.values(precheckRuleNames).filter((name) => !everyTail.includes(name));
  return [...shared, ...((Object.hasOwn(tails, mode) && tails[mode]) || byHeight)];
}

/** What a rule has found: a text or key for the user, true for the rule's usual text, or nothing. */
type Finding = string | boolean | null | undefined;

function rule(
  find: (ext: CheckedPrinter, args: readonly unknown[]) => Finding | Promise<Finding>,
  usual?: string | ((ext: CheckedPrinter) => string),
): CheckRule<CheckedPrinter> {
  return {
    async check(ext, args) {
      const found = await find(ext, args);
      ext.precheck.finding = typeof found === 'string' && found ? found : undefined;
      return Boolean(found);
    },
    handler: (ext) => ext.precheck.finding ?? (typeof usual === 'function' ? usual(ext) : usual),
  };
}

const key = (name: string) => `device.pv220.${name}`;
/** The text in the user's language. */
const told =
  (name: string, otherwise = name) =>
  (ext: CheckedPrinter) =>
    ext.formatMsg(name) || otherwise;

const ERROR = key('preprinting_error');
const NO_HEIGHT = told(key('height_measurement_failed'), 'height measurement failed');

function findOccupation(ext: CheckedPrinter): Finding {
  if (ext.isDeviceAvailable({ action: 'print' })) return false;
  offerToEndMode(ext);
  return ext.resolveActionBlockReason('print') || true;
}

/** Why a measurement has failed, if the user can do something about it. */
function whyNotMeasured(ext: CheckedPrinter, answer: boolean | string): Finding {
  if (answer === true) return false;
  const { lid, localConnected } = ext.deviceInfo;
  if (localConnected === false) return LINK_LOST_KEY;
  if (lid === true) return key('close_lid_to_process');
  return hasPrint(ext) ? key('task_running_wait') : answer || true;
}

/**
 * Material that turns or is rolled is measured without a mode of its own. If another phone does that, the printer reports
 * that it is idle for this long between two moves.
 */
const BETWEEN_MOVES_MS = 2000;

/**
 * Measures the height. Fails when something else has begun since the first checks, such as a picture of the plate or another
 * phone's measurement: both would move the head in turns.
 */
const measuredBy = (measure: typeof measureBoard, lookMs = 0) =>
  rule(async (ext) => {
    const ordered = ext.orders.begin('job');
    const isExchanged = notePlate(ext);
    if (await isStillMeasured(ext)) return false;
    const hasRested = hasPassed(lookMs, ext.modeWatch.changedAt);
    if (!hasRested) await waitForMode(ext, () => isHeadAtWork(ext), lookMs);
    ordered.throwIfAborted();
    if (ext.runs.isUnderWay()) return key('task_running_wait');
    const fault = findOccupation(ext) || whyNotMeasured(ext, await measure(ext));
    // If a door was opened while the head went home, the design could be printed beside its place.
    return fault || (isExchanged() && OPENED);
  }, NO_HEIGHT);

/** Between two moves that another phone has ordered, the user must not be told to exchange the plate. */
const ofPlate = (find: (ext: CheckedPrinter) => Promise<Finding>, usual?: (ext: CheckedPrinter) => string) =>
  rule(async (ext) => {
    const fault = await find(ext);
    return fault && !(await isAtRest(ext)) ? BUSY_KEY : fault;
  }, usual);

/** What a new printer still lacks. */
export function initSetupBlockKey(info: UvInfo): string | undefined {
  if (!info.initCaliComplete) return key('init_calibration_incomplete');
  if ((info.guideStep ?? 0) < INK_GUIDE_DONE_STEP) return key('init_ink_loading_incomplete');
  return info.cisAlignCaliComplete ? undefined : key('init_cis_calibration_incomplete');
}

export const uvPrecheckRules: CheckRules<CheckedPrinter> &
  Record<PrecheckRuleName, CheckRule<CheckedPrinter>> = {
  ...commonCheckRules,
  connect: { ...commonCheckRules.connect, handler: told('device.status.please_connect_device') },
  cloudOnlyBlocked: { ...commonCheckRules.cloudOnlyBlocked, handler: told('kt190_editor_process_error_1') },
  isWorking: rule(
    // On a roll, the next print may be started: it waits for the present one.
    (ext) =>
      WORKING_STATUSES.includes(ext.deviceInfo.currentStatus) && currentPrintMode(ext) !== 'ROLL_MATERIAL',
    told('device.process.device_is_working', 'device is working'),
  ),
  detectDeviceWake: rule((ext) => {
    const ordered = ext.orders.begin('job');
    return wakeDeviceIfSleeping(ext, { shouldAbort: () => ordered.aborted });
  }),
  detectInitSetup: rule(async (ext) => {
    const findGap = () => ext.appContext.appType === 'vyx' && initSetupBlockKey(ext.deviceInfo);
    // A printer that hasn't told its settings only looks new, and another phone may have set it up since.
    if (findGap()) await requireSettings(ext, { anew: true }).catch(() => undefined);
    return findGap();
  }),
  detectOccupied: rule(findOccupation, told(ERROR)),
  detectInkTank: rule(findInkIssue, ERROR),
  detectWasteTank: rule(findWasteFault),
  detectTaskQueue: rule(async (ext) => {
    try {
      await askTwice(() => ext.taskQueue.readTasks());
    } catch {
      return ERROR;
    }
    offerToEndUnsent(ext);
    return ext.taskQueue.deviceProTasks.length > 0 && currentPrintMode(ext) !== 'ROLL_MATERIAL';
  }, key('task_running_wait')),
  detectSku: rule(
    (ext) =>
      ['DTF_PRINT', 'DTG_PRINT'].includes(currentPrintMode(ext)) &&
      ext.deviceInfo.sku !== UvSku.DOUBLE_UV_DTG,
    key('print_head_mode_mismatch'),
  ),
  detectFirmwareDiskSpace: rule((ext, [type]) => isDiskFull(ext, type), key('device_disk_insufficient')),
  detectLid: rule(isLidOpen, key('close_lid_to_process')),
  detectHeadAbnormal: rule(findAbnormalHead),
  detectHeadProtect: rule(needsHeadSwitch, ERROR),
  detectHeadTempHigh: rule(isAnyHeadHot, key('print_head_temp_high')),
  detectHeadTemp: rule(findColdHead),
  detectEnvirTemp: rule(isRoomHot, key('ambient_temp_high')),
  detectWhiteStirCooldown: rule(async (ext) => {
    const { blocked, remainSec } = await isWhiteStirCooldownBlocking(ext);
    return blocked && (ext.formatMsg(key('white_stir_cooldown_toast'), { remainSec }) || true);
  }),
  detectCanvasPallet: ofPlate(isOtherPlateChosen, told(key('plate_validation_failed_tip'))),
  detectPallet: ofPlate(findPlateFault),
  detectBigBoardHeight: measuredBy(measureBoard),
  detectHeight: measuredBy(measureHeight, BETWEEN_MOVES_MS),
};

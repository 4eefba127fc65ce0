import { HeadState, UvSku } from '../model/hardware';
import { type CheckedPrinter, headTypeOf, PRECHECK_TAG, printInfoOf } from './checked-printer';
import { isSwitchedOff } from './developer-switches';
import {
  getHeadTempHighThreshold,
  hasReading,
  headTempLowRuleOf,
  judgedHeads,
  readPrinterHeadParams,
} from './heads';
import { planHeadProtect } from './plan-head-protect';
import { currentPrintMode } from './plates';

// What is wrong with the heads: a text for the user, true for the rule's usual text, or nothing.

/** A head that has nothing to print for longer than this is put to sleep meanwhile. */
const SLEEP_SWITCH_DEFAULT_SECONDS = 14_400;

/** The user has chosen to print all the same, which counts once. */
function takeOnce(ext: CheckedPrinter, flag: string): boolean {
  if (ext.reactiveData[flag] !== true) return false;
  ext.updateReactiveData(flag, false);
  return true;
}

const areTemperaturesIgnored = () =>
  isSwitchedOff('IGNORE_DETECT_HEAD_TEMP_HIGH') && isSwitchedOff('IGNORE_DETECT_HEAD_TEMP_LOW');

export async function findAbnormalHead(ext: CheckedPrinter): Promise<string | undefined> {
  if (ext.reactiveData.suppressHeadTempCheckOnce === true || areTemperaturesIgnored()) return undefined;
  const heads = await readPrinterHeadParams(ext);
  const roads = ext.deviceInfo.sku === UvSku.SINGLE_UV ? [1] : [1, 2];
  const name = roads.find((road) => {
    const head = heads.find(({ ink_road }) => ink_road === road);
    return head?.exit_state === true && head.work_state === HeadState.ABNORMAL;
  });
  const key = 'device.pv220.printhead_abnormal_wake';
  return name ? ext.formatMsg(key, { name }) || key : undefined;
}

/** Whether heads have to be woken or put to sleep first. The plan is kept for the code that reports the refusal. */
export async function needsHeadSwitch(ext: CheckedPrinter): Promise<boolean> {
  ext.precheck.headProtectPlan = undefined;
  if (takeOnce(ext, 'suppressHeadProtectCheckOnce')) return false;
  const heads = await readPrinterHeadParams(ext);
  const { sku, uvPrintNorunTimeSwitchMoisturizing: limit } = ext.deviceInfo;
  const mode = currentPrintMode(ext);
  const seconds = Number(printInfoOf(ext).estimateTime);
  const copies = mode === 'ROLL_MATERIAL' ? Number(ext.currentModeData.frameNum) || 1 : 1;
  const estimatedSeconds = seconds > 0 && Number.isFinite(seconds) ? seconds * copies : 0;
  if (!estimatedSeconds) ext.logWarn('[PV220HeadProtect]', 'detectHeadProtect.estimateNotReady');
  const isLimit = typeof limit === 'number' && Number.isFinite(limit) && limit > 0;
  const thresholdSeconds = isLimit ? limit : SLEEP_SWITCH_DEFAULT_SECONDS;
  const print = { mode, sku, headType: headTypeOf(ext), estimatedSeconds, thresholdSeconds };
  const plan = planHeadProtect(heads, print);
  ext.logInfo('[PV220HeadProtect]', 'detectHeadProtect', { ...print, plan });
  ext.precheck.headProtectPlan = plan;
  return plan !== undefined;
}

export async function isAnyHeadHot(ext: CheckedPrinter): Promise<boolean> {
  if (takeOnce(ext, 'suppressHeadTempHighOnce')) return false;
  const threshold = ext.services.headTemp.getOverheatThresholdForCheck();
  if (typeof threshold !== 'number') return false;
  const heads = await readPrinterHeadParams(ext);
  return heads.filter(hasReading).some(({ temp }) => temp >= threshold);
}

/** The key of the text for heads that are too cold. */
export async function findColdHead(ext: CheckedPrinter): Promise<string | undefined> {
  if (takeOnce(ext, 'suppressHeadTempCheckOnce')) return undefined;
  if (isSwitchedOff('IGNORE_DETECT_HEAD_TEMP_LOW')) return undefined;
  const heads = await readPrinterHeadParams(ext);
  const rule = headTempLowRuleOf(currentPrintMode(ext), ext.deviceInfo.sku);
  if (!heads.length || !rule) return undefined;
  const isCold = judgedHeads(rule, ext).some((index) => Number(heads[index]?.temp ?? 0) < rule.threshold);
  return isCold ? rule.key : undefined;
}

export async function isRoomHot(ext: CheckedPrinter): Promise<boolean> {
  const answer = await ext.apis!.tempHumity<{ temp?: unknown } | undefined>().catch((error) => {
    ext.logError(PRECHECK_TAG, 'tempHumity error', error);
    return undefined;
  });
  const temp = Number(answer?.temp ?? ext.deviceInfo.temp);
  return temp > getHeadTempHighThreshold();
}

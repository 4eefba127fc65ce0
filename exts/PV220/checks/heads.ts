/*
 * Reads the state of the print heads and judges their warmth and sleep. Both judgements start from
 * readPrinterHeadParams, which asks the printer and falls back on the values in deviceInfo. For
 * warmth, print mode and sku choose a rule, and judgedHeads narrows it to the heads in use. Warmth
 * goes by a head's index in the list, counted from 0, but sleep by its ink_road, counted from 1.
 */
import { isRecord } from '@/common/records';
import { askTwice } from '@/common/timing';
import { type HeadSelector, HeadState, UvSku } from '../model/hardware';
import {
  HEAD_TEMP_HIGH_DEFAULT,
  HEAD_TEMP_LOW_DTG,
  HEAD_TEMP_LOW_UV,
  HEAT_TARGET_DOUBLE_UV,
  HEAT_TARGET_DTG,
} from '../model/limits';
import { NO_READING_TEMP } from '../model/open-constants';
import type { PrintHead } from '../uv-info';
import type { UvPrinter } from '../uv-printer';
import { headTypeOf } from './checked-printer';
import { isSwitchedOff, readSwitch } from './developer-switches';
import { roadsOfHead } from './ink-slots';
import { currentPrintMode } from './plates';

const TAG = '[PV220Heating]';

/**
 * The present values of the heads, or else the last known ones. Those may be from warmer heads, so the printer is asked
 * twice.
 */
export async function readPrinterHeadParams(ext: UvPrinter): Promise<PrintHead[]> {
  // Taken before the printer is asked, so the fallback is the list known when the call began, or
  // an empty one.
  const { printerHeadParam = [] } = ext.deviceInfo;
  type Answer = { printer_head_param?: PrintHead[] };
  const ask = async () => {
    const { printer_head_param: heads } = await ext.apis!.getPrinterHeadInfo<Answer>();
    // The throw makes an answer without a list count as a failed one. An empty list passes.
    if (!Array.isArray(heads)) throw new Error('the printer tells nothing of its heads');
    return heads.filter((head) => isRecord(head));
  };
  try {
    return await askTwice(ask);
  } catch (error) {
    ext.logError(TAG, 'getPrinterHeadInfo error', error);
    return printerHeadParam;
  }
}

/**
 * A head that doesn't tell its exit_state still counts; only an explicit false rules it out.
 */
export const hasReading = (head: PrintHead | undefined): head is PrintHead & { temp: number } =>
  head !== undefined &&
  head.exit_state !== false &&
  typeof head.temp === 'number' &&
  head.temp !== NO_READING_TEMP;

export function getHeadTempHighThreshold(): number {
  const stored = readSwitch('HEAD_TEMP_HIGH_THRESHOLD');
  // Number would turn an unset switch into 0, and then nearly any head would pass for too hot. As
  // NaN it leads to the default, as does a text that is no number.
  const threshold = stored ? Number(stored) : Number.NaN;
  return Number.isNaN(threshold) ? HEAD_TEMP_HIGH_DEFAULT : threshold;
}

export interface HeadTempLowRule {
  modes: readonly string[];
  sku: UvSku;
  /** Indexes in the list of heads. */
  heads: readonly number[];
  threshold: number;
  key: string;
}

const film = {
  modes: ['DTF_PRINT', 'DTG_PRINT'],
  threshold: HEAD_TEMP_LOW_DTG,
  key: 'device.pv220.head_temp_low_wait_25',
};
const uv = {
  modes: ['UV_PRINT', 'ROLL_MATERIAL', 'ROTATE_ATTACHMENT'],
  threshold: HEAD_TEMP_LOW_UV,
  key: 'device.pv220.head_temp_low_wait_35',
};

/** How warm which heads have to be before they print. */
export const headTempLowRules: readonly HeadTempLowRule[] = [
  { ...film, sku: UvSku.DOUBLE_UV_DTG, heads: [1] },
  { ...uv, sku: UvSku.SINGLE_UV, heads: [0] },
  { ...uv, sku: UvSku.DOUBLE_UV_DTG, heads: [0] },
  { ...uv, sku: UvSku.DOUBLE_UV, heads: [0, 1] },
];

/**
 * At most one rule fits, since the two for DOUBLE_UV_DTG have no mode in common. Without a rule,
 * no head is judged for being too cold.
 */
export const headTempLowRuleOf = (mode: string, sku: unknown): HeadTempLowRule | undefined =>
  headTempLowRules.find((rule) => rule.sku === sku && rule.modes.includes(mode));

/** The heads of a rule that the print uses. */
export function judgedHeads({ heads }: HeadTempLowRule, ext: Parameters<typeof headTypeOf>[0]) {
  const headType = headTypeOf(ext);
  // The head type counts from 1, the indexes from 0: type 2 turns [0, 1] into [1]. Any type but 1
  // and 2 keeps all heads of the rule.
  return headType === 1 || headType === 2 ? heads.filter((index) => index === headType - 1) : heads;
}

export function heatingTargetOf(index: number, sku: unknown): number {
  if (index === 0 || sku === UvSku.DOUBLE_UV) return HEAT_TARGET_DOUBLE_UV;
  return sku === UvSku.DOUBLE_UV_DTG ? HEAT_TARGET_DTG : 0;
}

/**
 * A head counts as reached from reachTemp on, whatever its targetTemp is.
 */
export interface HeadTempStatus {
  heads: { road: number; temp: number; targetTemp: number; reachTemp: number; reached: boolean }[];
  allReached: boolean;
  anyHigh: boolean;
  highMsg?: string;
}

/** Whether the heads of the present print mode are as warm as they have to be. */
export async function computeHeadTempStatus(ext: UvPrinter): Promise<HeadTempStatus> {
  const params = await readPrinterHeadParams(ext);
  const { sku } = ext.deviceInfo;
  const threshold = getHeadTempHighThreshold();
  const isIgnored = isSwitchedOff('IGNORE_DETECT_HEAD_TEMP_HIGH');
  // Looks at all reported heads, also those that the print mode doesn't use. A missing temp
  // becomes NaN, which is never above the threshold.
  const anyHigh = !isIgnored && params.some((head) => Number(head.temp) > threshold);
  const rule = headTempLowRuleOf(currentPrintMode(ext), sku);
  const heads = (rule ? judgedHeads(rule, ext) : []).flatMap((index) => {
    const head = params[index];
    if (!rule || !hasReading(head)) return [];
    const { temp } = head;
    const { threshold: reachTemp } = rule;
    const targetTemp = heatingTargetOf(index, sku);
    return [{ road: index + 1, temp, targetTemp, reachTemp, reached: temp >= reachTemp }];
  });
  // The check for length is needed because every() is true for an empty list, which would report
  // heads without a reading as warm.
  const status: HeadTempStatus = {
    heads,
    allReached: heads.length > 0 && heads.every(({ reached }) => reached),
    anyHigh,
    ...(anyHigh && { highMsg: ext.formatMsg('device.pv220.print_head_temp_high') }),
  };
  ext.logInfo(TAG, 'computeHeadTempStatus', status);
  return status;
}

export type HeadSleep = { sleeping: false } | { sleeping: true; headIndex: number; i18nKey: string };

export async function isHeadSleeping(ext: UvPrinter, head: HeadSelector): Promise<HeadSleep> {
  const params = await readPrinterHeadParams(ext);
  // With both heads asleep, the first road is the one reported.
  const headIndex = roadsOfHead(head).find((road) => {
    const found = params.find(({ ink_road }) => ink_road === road);
    return found?.exit_state === true && found.work_state === HeadState.ASLEEP;
  });
  if (!headIndex) return { sleeping: false };
  return { sleeping: true, headIndex, i18nKey: `device.pv220.printhead_${headIndex}_sleeping_wake` };
}

/*
 * Turns whatever a start has failed with into one flat record for the native screens. The rule's
 * name, text and arguments are read from the error first; then the text is translated or kept,
 * with a message key beside it. A failure that was converted before keeps its description. The
 * codes for heads come from a plan of heads to wake or put to sleep and are chosen apart from that
 * conversion, which gives -1 itself.
 */
import { isRecord, ownEntry, type PlainRecord } from '@/common/records';
import type { ExtAppContext } from '@/ext-framework/contract/app-context';
import type { HeadProtectPlan } from './precheck-notes';

// Codes by which the native screens know what to offer after a refused start.
export const START_CODE_HEAD_TEMP_LOW = -2101;
export const START_CODE_HEATING_STARTED = -2102;
export const START_CODE_HEAD_TEMP_HIGH = -2103;
export const START_CODE_HEAD_SLEEP = -2104;
export const START_CODE_HEAD_WAKE = -2105;
export const START_CODE_HEAD_WAKE_AND_SLEEP = -2106;

/**
 * Expects a plan with at least one head to switch: two empty lists would also give the code for
 * sleep. A plan with `wake: [1]` and `sleep: []` gives -2105.
 */
export function headProtectCode({ wake, sleep }: HeadProtectPlan): number {
  if (wake.length > 0 && sleep.length > 0) return START_CODE_HEAD_WAKE_AND_SLEEP;
  return wake.length > 0 ? START_CODE_HEAD_WAKE : START_CODE_HEAD_SLEEP;
}

export interface PrecheckFailure {
  code: number;
  /** For the user. */
  msg: string;
  taskId: null;
  errorCode: string;
  errorKey: string;
  /** The rule that refuses. */
  checkKey: string;
  i18nKey: string;
  args: PlainRecord;
}

const OTHERWISE = 'device.pv220.preprinting_error';

/** Used for rules whose own text is no key, so that other screens couldn't translate it. */
export const precheckMessageKeys: Readonly<Record<string, string>> = {
  connect: 'device.status.please_connect_device',
  cloudOnlyBlocked: 'kt190_editor_process_error_1',
  isWorking: 'device.process.device_is_working',
  detectOccupied: OTHERWISE,
  detectWasteTank: 'device.pv220.guide.waste_data_abnormal',
  detectWhiteStirCooldown: 'device.pv220.white_stir_cooldown_toast',
  detectInitSetup: OTHERWISE,
  detectInkTank: OTHERWISE,
  detectTaskQueue: 'device.pv220.task_running_wait',
  detectSku: 'device.pv220.print_head_mode_mismatch',
  detectFirmwareDiskSpace: 'device.pv220.device_disk_insufficient',
  detectPallet: 'device.pv220.pallet_not_installed',
  detectCanvasPallet: 'device.pv220.plate_validation_failed_tip',
  detectHeadAbnormal: 'device.pv220.printhead_abnormal_wake',
  detectHeadProtect: OTHERWISE,
  detectHeadTemp: 'device.pv220.head_temp_low_wait_35',
  detectHeadTempHigh: 'device.pv220.print_head_temp_high',
  detectEnvirTemp: 'device.pv220.ambient_temp_high',
  detectLid: 'device.pv220.close_lid_to_process',
  detectHeight: 'device.pv220.height_measurement_failed',
  detectBigBoardHeight: 'device.pv220.height_measurement_failed',
};

/**
 * 'height measurement failed' is plain text because of its blanks; a single word without a dot or
 * underscore is text too.
 */
const looksLikeMessageKey = (text: string) => /^\S+$/.test(text) && /[._]/.test(text);

/**
 * 'detectHeadTemp' becomes 'detect_Head_Temp' and then 'DETECT_HEAD_TEMP'.
 */
const upperSnakeCase = (name: string) =>
  name
    .replace(/([a-z0-9])([A-Z])/g, '$1_$2')
    .replace(/[^a-zA-Z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .toUpperCase();

type Description = Pick<PrecheckFailure, 'errorCode' | 'errorKey' | 'checkKey' | 'i18nKey'> & {
  /** The text that the rule itself has given. */
  text?: string;
  args?: unknown;
};

const isDescription = (error: PlainRecord): error is PlainRecord & Description =>
  ['checkKey', 'errorKey', 'errorCode', 'i18nKey'].every((field) => typeof error[field] === 'string');

function describe(error: unknown): Description {
  // A thrown string or null becomes an empty record, so it ends as rule 'unknown' with the general
  // message.
  const record = (error !== null && typeof error === 'object' ? error : {}) as PlainRecord;
  // `msg` is read as well because a converted failure has no `message`; its text would be lost the
  // second time.
  const text = String(record.message || record.msg || '');
  // This failure has already been converted once.
  if (isRecord(error) && isDescription(error)) return { ...error, text };
  const rule = typeof record.key === 'string' && record.key ? record.key : 'unknown';
  const isKey = looksLikeMessageKey(text);
  // A key goes into `i18nKey` and leaves `text` undefined, so that it gets translated instead of
  // shown raw.
  return {
    errorCode: `PV220_PRECHECK_${upperSnakeCase(rule)}`,
    errorKey: rule,
    checkKey: rule,
    i18nKey: isKey ? text : (ownEntry(precheckMessageKeys, rule) ?? OTHERWISE),
    text: isKey ? undefined : text,
    args: record.args,
  };
}

/** Converts whatever a start has failed with into the form that the native screens read. */
export function normalizePrecheckFailure(
  { formatMsg }: Pick<ExtAppContext, 'formatMsg'>,
  error: unknown,
): PrecheckFailure {
  const { errorCode, errorKey, checkKey, i18nKey, text, args: given } = describe(error);
  const args = isRecord(given) ? given : {};
  const msg = text || formatMsg(i18nKey, args) || i18nKey;
  // The error's own code isn't taken over, not even from a converted failure.
  return { code: -1, msg, taskId: null, errorCode, errorKey, checkKey, i18nKey, args };
}

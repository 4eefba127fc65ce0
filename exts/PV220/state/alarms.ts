import { isRecord, type PlainRecord } from '@/common/records';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { OVERHEAT_ALARM_CODE } from '../model/limits';
import { logPushHandler } from '../push/trace';
import type { UvPrinter } from '../uv-printer';
import {
  canBeIgnored,
  consumableWarningKeys,
  isAxisAlarm,
  isPrinterAlarm,
  readOverheat,
  resolveAlarmNameKey,
  segmentOf,
} from './alarm-catalogue';
import type { ReportingPrinter } from './reporting-printer';

function isRepeated({ shownAlarms }: UvPrinter, identity: string): boolean {
  const isKnown = shownAlarms.has(identity);
  shownAlarms.add(identity);
  return isKnown;
}

/** What users see of an alarm. The native screens translate its keys. */
function toException(ext: UvPrinter, code: number, message: string): DeviceException {
  const alarm = { code: String(code), canBeIgnored: canBeIgnored(code), useNativeI18n: true };
  const segment = segmentOf(code);
  const keys = segment && consumableWarningKeys(segment.kind, code);
  if (keys) {
    const { sku } = ext.deviceInfo;
    const { nameKey, level } = resolveAlarmNameKey(segment.group, code, message, sku);
    const details = { code, rawMsg: message, sku, segment: segment.kind, level, nameKey };
    ext.logInfo('alarmHandler 耗材告警', details);
    // Some codes stand for any cartridge, which only the name tells.
    const identity = `${code}:${nameKey}`;
    return { ...alarm, identity, title: keys.titleKey, content: keys.contentKey, msg: nameKey };
  }
  const title = `device_pv220_${code}`;
  return { ...alarm, title, content: [`${title}_content`, message].filter(Boolean).join('\n') };
}

const codeOf = ({ info }: PlainRecord) => (isRecord(info) ? info.code : undefined);
const codeIn = (identity: string) => identity.split(':')[0]!;

/** Removes alarms that have ended, so that they are shown again if they come back. */
function withdrawEnded(
  { shownAlarms, deviceErrorManager }: UvPrinter,
  lasting: readonly PlainRecord[],
): void {
  const codes = lasting.map((alarm) => String(codeOf(alarm)));
  const isOver = (identity: string) => !codes.includes(codeIn(identity));
  for (const identity of shownAlarms) if (isOver(identity)) shownAlarms.delete(identity);
  // Also removes alarms from the connection before.
  deviceErrorManager.withdrawErrors(
    (identity) => isPrinterAlarm({ code: codeIn(identity) }) && isOver(identity),
  );
}

/** Takes in all alarms that last at present. An empty report means that all have ended. */
export function alarmHandler(ext: ReportingPrinter, data: unknown): void {
  logPushHandler(ext, 'alarmHandler', data);
  const { headTemp } = ext.services;
  const alarms = [data].flat().filter((alarm): alarm is PlainRecord => isRecord(alarm));
  const isNone = !alarms.some((alarm) => Object.keys(alarm).length);
  const isReadable = alarms.some((alarm) => typeof codeOf(alarm) === 'number');
  // An alarm that comes alone may be a new one beside the others, and unreadable ones may be the others.
  if (isNone || (isReadable && Array.isArray(data))) withdrawEnded(ext, alarms);
  if (isNone) {
    ext.logInfo('alarmHandler：本帧无有效告警，按「全部已清除」处理', data);
    headTemp.onOverheatCleared();
    return;
  }
  let isTooHot = false;
  for (const alarm of alarms) {
    const { code, message } = isRecord(alarm.info) ? alarm.info : {};
    const text = typeof message === 'string' ? message.trim() : '';
    if (typeof code !== 'number') ext.logInfo('alarmHandler 跳过单条：data.info.code 非 number', alarm);
    else if (code === OVERHEAT_ALARM_CODE) {
      if (!isTooHot) headTemp.onOverheatAlarm(readOverheat(text));
      isTooHot = true;
    } else {
      const error = toException(ext, code, text);
      if (isRepeated(ext, [error.identity ?? code, alarm.timestamp ?? 'na'].join(':'))) continue;
      // The height was measured from a place that the axis has lost.
      if (isAxisAlarm(String(code))) ext.height.forget();
      ext.onReceiveError(error);
    }
  }
  if (!isTooHot) headTemp.onOverheatCleared();
}

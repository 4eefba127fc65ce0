/*
 * Passes the inkjet head's reports on to the parts that keep its state or raise its alarms, and
 * shapes its error codes as alarm records. A report is looked up by its type; unknown types are
 * logged and otherwise ignored.
 */
import { isRecord, ownEntry } from '@/common/records';
import { INK_CAP_CODES } from '../alarms';
import type { Cm420Ext } from '../device/cm420-ext';

/**
 * 0 is a valid code, but an empty string is not.
 */
const isCode = (code: unknown) => typeof code === 'number' || (typeof code === 'string' && code !== '');

/** Brings the head's alarms into the form of all others. */
export function fourColorAlarms(info: unknown): object[] {
  const { codes, ERRORS, code } = isRecord(info) ? info : {};
  // The first array wins even if it is empty: { codes: [], code: 7 } gives no alarm, while { code:
  // 7 } gives one.
  const list = [codes, ERRORS].find(Array.isArray) ?? [code];
  return list.filter(isCode).map((known) => ({ info: { code: known }, level: 'error' }));
}

export const inkCapAlarm = (kind: string) => ({
  info: { code: kind === 'uncap' ? INK_CAP_CODES.uncap : INK_CAP_CODES.cap },
  level: 'error',
});

const events: Readonly<Record<string, (ext: Cm420Ext, info: unknown) => unknown>> = {
  CONNECT: (ext) => ext.inkjet.connect(),
  DISCONNECT: (ext) => ext.inkjet.disconnect(),
  INKJET_CONNECT: (ext) => ext.inkjet.takeCartridge(),
  INKJET_DISCONNECT: (ext) => ext.inkjet.loseCartridge(),
  FOUR_COLOR_ERROR: (ext, info) => ext.alarms.reportFourColorError(info),
  FOUR_COLOR_UNCAP_ERROR: (ext) => ext.alarms.reportFourColorCapError('uncap'),
  FOUR_COLOR_CAP_ERROR: (ext) => ext.alarms.reportFourColorCapError('cap'),
};

export function fourColorPrinterHandler(ext: Cm420Ext, data: unknown): Promise<unknown> {
  const reports = (Array.isArray(data) ? data : [data]).filter(isRecord);
  // The handlers start in the order of the reports but don't wait for each other, and one that
  // fails makes the whole call fail.
  return Promise.all(
    reports.map((report) => {
      // The type may be nested in `content` or stand in the report itself.
      const { type, info } = isRecord(report.content) ? report.content : report;
      if (typeof type !== 'string') return undefined;
      const take = ownEntry(events, type);
      if (!take) ext.logInfo('fourColorPrinterHandler: unhandled', type);
      return take?.(ext, info);
    }),
  );
}

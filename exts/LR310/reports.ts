import { isRecord } from '@/common/records';

/** A report that the machine sends by itself. */
export interface ReportData {
  level: string;
  module: string;
  type: string;
  info: unknown;
}

export interface ReportFrame {
  type: string;
  data: ReportData;
  timestamp: number;
}

const asText = (value: unknown) => (typeof value === 'string' ? value : '');

function parseText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Undefined if the frame is no report. Through the cloud, reports come wrapped. */
export function parseReportFrame(frame: unknown, timestamp: number): ReportFrame | undefined {
  const record = typeof frame === 'string' ? parseText(frame) : frame;
  if (!isRecord(record)) return undefined;
  const fields = isRecord(record.data) ? record.data : record;
  const module = asText(fields.module);
  if (!module) return undefined;
  const data = { level: asText(fields.level), module, type: asText(fields.type), info: fields.info };
  return { type: module, data, timestamp };
}

/** The firmware writes "warnning". So every level above a notice counts as an alarm. */
export const isAlarmReport = ({ level, module }: ReportData, alarmModules: readonly string[]): boolean =>
  !['', 'notice'].includes(level) && alarmModules.includes(module);

/** A report names its subject as a text or in a list. */
export function mentions(info: unknown, word: string): boolean {
  return (typeof info === 'string' || Array.isArray(info)) && info.includes(word);
}

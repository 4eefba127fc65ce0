import { isRecord, type PlainRecord } from '@/common/records';

/** A report of the machine: several reports by path, a named notice, or a single one with its path as `url`. */
export interface MqttReport extends PlainRecord {
  url?: unknown;
  method?: unknown;
  data?: unknown;
}

interface RoutedItem extends MqttReport {
  url: string;
}

type WarnOfReport = (text: string, report: MqttReport, element?: unknown) => void;

const MAX_WRAPPERS = 8;

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const isPath = (key: string) => key.startsWith('/');
const hasPaths = (value: unknown) => isRecord(value) && Object.keys(value).some(isPath);
const nameOf = (item: PlainRecord) =>
  trimmed(item.name) || (isRecord(item.info) ? trimmed(item.info.name) : '');

/** Depending on the connection, reports are wrapped once or several times. */
function unwrap(report: MqttReport): MqttReport {
  let value = report.data;
  for (let level = 0; level < MAX_WRAPPERS && isRecord(value); level++) {
    if (hasPaths(value)) return { ...report, data: value };
    const inner = value.data;
    if (hasPaths(inner)) return { ...report, data: inner };
    if (!isRecord(inner) || !('data' in inner)) return report;
    value = inner;
  }
  return report;
}

/** Splits a report into its items. A report that can't be read is returned as it is, without a usable `url`. */
export function normalizeMqttReport(message: MqttReport, warn: WarnOfReport): MqttReport[] {
  const report = unwrap(message);
  const { data } = report;
  if (trimmed(report.url)) return [report];
  if (Array.isArray(data)) {
    const items = data.flatMap((element): RoutedItem[] => {
      const name = isRecord(element) ? nameOf(element) : '';
      if (!name) warn('a notice without a name', report, element);
      return name ? [{ ...report, url: name, data: element }] : [];
    });
    if (items.length) return items;
    warn('no notice has a name', report);
    return [report];
  }
  if (isRecord(data) && hasPaths(data)) {
    return Object.entries(data).flatMap(([path, payload]): RoutedItem[] => {
      if (isPath(path)) return [{ ...report, url: path, data: payload }];
      warn('a part without a path', report, path);
      return [];
    });
  }
  const isReport = String(report.method ?? '').toUpperCase() === 'REPORT';
  const name = isRecord(data) && !isReport ? nameOf(data) : '';
  if (name) return [{ ...report, url: name }];
  warn('neither paths nor a name', report);
  return [report];
}

/** Firmware leaves out the version, the slash, or both. */
export function routePath(url: unknown): string {
  const path = trimmed(url);
  if (!path || path.startsWith('/v1/')) return path;
  return `/v1${path.startsWith('/') ? '' : '/'}${path}`;
}

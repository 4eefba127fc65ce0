import { ownEntry } from '@/common/records';
import type { DeviceException } from '../../contract/device-exception';

/** A message that a device sends by itself. */
export interface DeviceReport {
  level?: string;
  module?: string;
  type?: string;
  info?: unknown;
}

/** Handles the report, and answers the alarm that it raises, if any. */
export type ReportHandler<E> = (ext: E, report: DeviceReport) => DeviceException | undefined;

/** By level, module and type. A handler in place of the types is used for all of them. */
export type ReportMap<E> = Readonly<
  Record<string, Readonly<Record<string, ReportHandler<E> | Readonly<Record<string, ReportHandler<E>>>>>>
>;

/** The names come from the device, so only own entries of the map count. */
export function findReportHandler<E>(
  map: ReportMap<E>,
  { level = '', module = '', type = '' }: DeviceReport,
): ReportHandler<E> | undefined {
  const handlers = ownEntry(ownEntry(map, level), module);
  return typeof handlers === 'function' ? handlers : ownEntry(handlers, type);
}

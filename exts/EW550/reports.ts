/*
 * Handles the machine's reports in two ways. The traits read a set of reports keyed by path and
 * say how to get a version and which states matter, while routeReport hands a single report to the
 * part of the ext that handles its path. Wherever the info is taken out, anything but a record
 * becomes undefined.
 */
import { failureText } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { type CloudReportTraits, packageVersionOf, UNKNOWN_VERSION } from '../cloud-reports/cloud-frames';
import type { Ew550Ext } from './ew550-ext';
import type { Ew550Status } from './work-status';

const infoOf = (report: unknown) =>
  isRecord(report) && isRecord(report.info) ? (report.info as PlainRecord) : undefined;

export const ew550ReportTraits: CloudReportTraits = {
  readFrames: (reports) => ({
    deviceInfo: infoOf(reports['/device/info']),
    configInfo: infoOf(reports['/device/config']),
    statusInfo: infoOf(reports['/device/status']) as Ew550Status | undefined,
  }),
  // Without firmware there is no version at all; firmware that yields no package version gives
  // UNKNOWN_VERSION.
  versionOf: (info) => (info.firmware ? (packageVersionOf(info) ?? UNKNOWN_VERSION) : undefined),
  freeStates: ['P_IDLE', 'P_SLEEP'],
  updatableStates: ['P_UPGRADE', 'P_ERROR'],
};

export interface Ew550Report {
  url?: string;
  data?: { info?: unknown; level?: unknown };
}

/** By the end of the report's path. */
const routes: [path: string, take: (ext: Ew550Ext, data: NonNullable<Ew550Report['data']>) => void][] = [
  ['/device/status', (ext, data) => ext.takeStatus(infoOf(data))],
  ['/device/config', (ext, data) => ext.takeConfig(infoOf(data))],
  ['/device/info', (ext, data) => ext.takeInfo(infoOf(data))],
  ['/device/alarm', (ext, data) => data.level !== 'notice' && ext.handleDeviceAlarm(data)],
  ['/device/vacuum-distance-calibration', (ext, data) => ext.calibration.handleVacuumCalibrationNotify(data)],
  ['/device/font', (ext, data) => ext.fontSupplement.handleFontReport(data)],
];

/** A report that can't be read is dropped: the next one counts again. */
export function routeReport(ext: Ew550Ext, { url = '', data = {} }: Ew550Report): void {
  // Only the end has to match, so whatever precedes the path doesn't matter. A null url becomes
  // the text 'null' and finds no route.
  const route = routes.find(([path]) => String(url).endsWith(path));
  if (!route) return;
  try {
    ext.logInfo('report', url, data);
    route[1](ext, data);
  } catch (error) {
    ext.logError('report failed', url, failureText(error), data);
  }
}

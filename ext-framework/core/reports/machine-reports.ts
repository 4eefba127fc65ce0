import { isRecord, ownEntry } from '@/common/records';
import { type DeviceReport, findReportHandler } from './report-map';
import type { ReportingExt } from './reporting-ext';
import { noteTask, parseStatusControllerModule, parseWorkResultModule } from './work-reports';

/** Handles a report of the LAN channel. Alarms are shown to the user. */
export function parseLanReport(ext: ReportingExt, report: DeviceReport): void {
  const { level, module = '', type, info } = report;
  // The result of a job comes after its end, so it doesn't name the running task.
  if (module !== 'WORK_RESULT') noteTask(ext, report);
  ext.logInfo('socket 信息', level, module, type, info);
  if (module === 'STATUS_CONTROLLER') parseStatusControllerModule(ext, report);
  else if (module === 'WORK_RESULT') parseWorkResultModule(ext, report);
  else if (isRecord(info)) ownEntry(ext.config.moduleReports, module)?.(ext as never, report);
  handleSocketInfo(ext, report);
}

/** A machine's report through the cloud. `url` is its topic. */
export interface CloudMessage {
  url?: string;
  data?: DeviceReport;
}

export function parseCloudMessage(ext: ReportingExt, { url = '', data = {} }: CloudMessage): void {
  const takeReport = ownEntry(ext.config.cloudTopics, url);
  if (!takeReport) return;
  takeReport(ext as never, data);
  ext.emitDeviceInfoUpdate();
}

/** Runs the model's handler for the report. `shouldRaise` is false for alarms that are only read again. */
export function handleSocketInfo(ext: ReportingExt, report: DeviceReport, shouldRaise = true): void {
  const alarm = findReportHandler(ext.config.socketInfo, report)?.(ext as never, report);
  if (alarm && shouldRaise) ext.onReceiveError(alarm);
}

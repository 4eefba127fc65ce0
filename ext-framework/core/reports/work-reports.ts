import { isRecord, ownEntry } from '@/common/records';
import { jobStages } from '../../contract/job-stages';
import type { MachineState } from '../../contract/machine-state';
import { isFramingState, isProcessingState } from '../job/processing-state';
import type { ReportPayload } from './event-waiter';
import type { DeviceReport } from './report-map';
import type { ReportingExt } from './reporting-ext';

const ENDS = ['WORK_FINISHED', 'WORK_STOPED', 'WORK_FAILED'];

/** Whatever follows the state sees the new one and whether it is a job at the same time. */
function setStatus(ext: ReportingExt, currentStatus: MachineState): void {
  ext.statusReports++;
  ext.isWarmingAhead = currentStatus === 'HEAT_STARTED' && !isProcessingState(ext);
  ext.updateDeviceInfo({ currentStatus });
  ext.updateDeviceInfo({ isInProcessing: ext.isInProcessing });
}

/** The machine tells what it is at. */
export function parseStatusControllerModule(ext: ReportingExt, report: DeviceReport): void {
  const { type = '', info } = report;
  if (Object.hasOwn(ext.config.workEvents, type)) emitReport(ext, type, { info });
  if (ENDS.includes(type)) ext.realtimeTaskId = '';
  const status = statusAfter(ext, type, info);
  ext.logInfo('parseStatusControllerModule', type, status, report);
  if (status) setStatus(ext, status);
}

/** The model has declared the events of its table. */
function emitReport(ext: ReportingExt, type: string, payload: ReportPayload): void {
  const emitter = ext as unknown as { emit(name: string, payload: ReportPayload): void };
  emitter.emit(type, payload);
}

function statusAfter(ext: ReportingExt, type: string, info: unknown): MachineState | undefined {
  if (type === 'MODE_CHANGE') return statusOfMode(ext, String((isRecord(info) && info.mode) || ''));
  if (info === 'framing') return type === 'WORK_STARTED' ? 'FRAME_WORKING' : 'IDLE';
  // A focus that is ended behind the back of a job or frame says nothing about it.
  const isAtWork = isProcessingState(ext) || isFramingState(ext);
  if (isAtWork && /^(FOCUS|MEASURE|HEAT)_(STOPED|FINISHED)$/.test(type)) return undefined;
  // Nor does the end of the heating about the end of its job.
  if (type === 'HEAT_STOPED' && ext.deviceInfo.currentStatus !== 'HEAT_STARTED') return undefined;
  return ownEntry(ext.config.workEvents, type);
}

/** What a machine is at without a job: nothing else tells that it is over. */
const PASSING: readonly unknown[] = [
  ...['DISCONNECT', 'SLEEP', 'UPGRADE', 'error'],
  ...['AUTOFOCUS', 'MEASURE', 'HEAT_STOPED'],
];

/** Between the steps of a job the machine reports itself idle. A job whose id is known ends by its own report. */
function statusOfMode(ext: ReportingExt, mode: string): MachineState | undefined {
  if (mode !== 'P_IDLE') {
    const state = ownEntry(ext.config.workModes, mode);
    // Its mode does not tell a frame from a job.
    return isFramingState(ext) && jobStages.includes(state ?? '') ? undefined : state;
  }
  const { currentStatus } = ext.deviceInfo;
  const isJobOver = !ext.realtimeTaskId && (ext.isInProcessing || currentStatus === 'HEAT_STARTED');
  return PASSING.includes(currentStatus) || isJobOver ? 'IDLE' : undefined;
}

/** Makes good for a report of the end that did not arrive. */
export function parseWorkResultModule(ext: ReportingExt, { type, info }: DeviceReport): void {
  if (type !== 'WORK_FINISHED' || !isProcessingState(ext) || !isRecord(info)) return;
  const taskId = typeof info.taskId === 'string' ? info.taskId.trim() : '';
  if (info.result !== 'success' || !taskId) return;
  const activeTaskId = ext.processManager?.getProcessingState().taskId?.trim();
  const { currentStatus } = ext.deviceInfo;
  if (taskId !== activeTaskId) {
    const facts = { reportTaskId: taskId, activeTaskId, currentStatus };
    ext.logInfo('parseWorkResultModule 跳过：taskId 与当前任务不符', facts);
    return;
  }
  ext.logInfo('parseWorkResultModule 兜底加工完成', { taskId, currentStatus });
  ext.realtimeTaskId = '';
  setStatus(ext, 'FINISH_PROCESS');
}

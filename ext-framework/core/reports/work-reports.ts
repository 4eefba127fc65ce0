import { isRecord, ownEntry } from '@/common/records';
import { startLimit } from '@/common/timing';
import { burningStages, jobStages, LONGEST_REST_MS, STEP_REST_MS } from '../../contract/job-stages';
import type { MachineState } from '../../contract/machine-state';
import type { DeviceExtBase } from '../base/device-ext-base';
import { currentProcessingState, isFramingState, isProcessingState } from '../job/processing-state';
import type { ReportPayload } from './event-waiter';
import type { DeviceReport } from './report-map';
import type { ReportingExt } from './reporting-ext';

const ENDS = ['WORK_FINISHED', 'WORK_STOPED', 'WORK_FAILED'];
/** After these reports somebody may reach into the machine. */
const HALTS = [...ENDS, 'WORK_PAUSED'];

/** What reports about a frame say in place of a task. */
export const FRAMING = 'framing';

function taskOf(info: unknown): string {
  if (info === FRAMING) return info;
  return isRecord(info) && typeof info.taskId === 'string' ? info.taskId.trim() : '';
}

type DoubtingExt = Pick<DeviceExtBase, 'config' | 'deviceInfo' | 'emit'>;

/**
 * Whether an end or a pause was reported for another job than the running one. Reports may be late or repeated, and must not
 * be taken for the running job's. The machine is asked for its state instead.
 */
export function isHaltOfFormer(ext: DoubtingExt & Pick<ReportingExt, 'delivery'>, taskId: string): boolean {
  const isFormer = isProcessingState(ext) && ext.delivery.jobs.isFormer(taskId);
  if (isFormer) ext.emit('STATE_DOUBTED', 0);
  return isFormer;
}

export const tellsHaltOfFormer = (
  ext: Parameters<typeof isHaltOfFormer>[0],
  { type = '', info }: DeviceReport,
): boolean => HALTS.includes(type) && isHaltOfFormer(ext, taskOf(info));

/** Reports about the work name the task. Not so an end: the machine may work on something else by now. */
export function noteTask(ext: ReportingExt, report: DeviceReport): void {
  const { type = '', info } = report;
  if (!isRecord(info) || !('taskId' in info) || ENDS.includes(type) || tellsHaltOfFormer(ext, report)) return;
  ext.realtimeTaskId = info.taskId;
}

/** Listeners get the new state together with whether it is a job. */
function setStatus(ext: ReportingExt, currentStatus: MachineState): void {
  ext.statusReports++;
  ext.isWarmingAhead = currentStatus === 'HEAT_STARTED' && !isProcessingState(ext);
  ext.updateDeviceInfo({ currentStatus });
  ext.updateDeviceInfo({ isInProcessing: ext.isInProcessing });
}

/** Handles a report about what the machine is doing. */
export function parseStatusControllerModule(ext: ReportingExt, report: DeviceReport): void {
  const { type = '', info } = report;
  if (Object.hasOwn(ext.config.workEvents, type)) emitReport(ext, type, { info });
  if (tellsHaltOfFormer(ext, report)) {
    ext.logInfo('parseStatusControllerModule', 'the end or a pause of another task', report);
    return;
  }
  if (ENDS.includes(type)) {
    ext.realtimeTaskId = '';
    // After a failed job the machine is idle, as between two steps. So the job has to be ended here.
    ext.delivery.leaveJob();
  }
  const status = statusAfter(ext, type, info);
  ext.logInfo('parseStatusControllerModule', type, status, report);
  if (status) setStatus(ext, status);
  else doubtRest(ext, report);
}

/** A job may end without a report, so the machine is asked what it is doing. */
export function doubtRest(ext: DoubtingExt, { type, info }: DeviceReport): void {
  if (type !== 'MODE_CHANGE' || !isRecord(info)) return;
  const stage = currentProcessingState(ext) ?? '';
  // The report of the end may follow right away. It tells whether the job is finished or cancelled.
  const isOver = info.mode === 'P_WORK_DONE' || info.mode === 'P_ERROR';
  if (isOver && jobStages.includes(stage)) ext.emit('STATE_DOUBTED', STEP_REST_MS);
  // The machine may only rest between two steps, or during a pause.
  if (info.mode === 'P_IDLE' && burningStages.includes(stage)) ext.emit('STATE_DOUBTED', LONGEST_REST_MS);
}

/** The model has declared the events of its table. */
function emitReport(ext: ReportingExt, type: string, payload: ReportPayload): void {
  const emitter = ext as unknown as { emit(name: string, payload: ReportPayload): void };
  emitter.emit(type, payload);
}

function statusAfter(ext: ReportingExt, type: string, info: unknown): MachineState | undefined {
  if (type === 'MODE_CHANGE') return statusOfMode(ext, String((isRecord(info) && info.mode) || ''));
  if (info === FRAMING) return type === 'WORK_STARTED' ? 'FRAME_WORKING' : 'IDLE';
  // The end of a focus measurement or of heating, during a job or a frame, doesn't mean the end of that work.
  const isAtWork = isProcessingState(ext) || isFramingState(ext);
  if (isAtWork && /^(FOCUS|MEASURE|HEAT)_(STOPED|FINISHED)$/.test(type)) return undefined;
  // The end of the heating doesn't mean the end of the job either.
  if (type === 'HEAT_STOPED' && ext.deviceInfo.currentStatus !== 'HEAT_STARTED') return undefined;
  return ownEntry(ext.config.workEvents, type);
}

/** States without a job. The machine doesn't report their end, except by being idle. */
const PASSING: readonly unknown[] = [
  // Told again, it is newer than the answer to a question that the machine is just being asked.
  'IDLE',
  // It was connected in a mode that says nothing about a job, as while it starts up.
  undefined,
  ...['DISCONNECT', 'SLEEP', 'UPGRADE', 'error'],
  ...['AUTOFOCUS', 'MEASURE', 'HEAT_STOPED'],
];

/** Between the steps of a job the machine reports that it is idle. So a job with a known id only ends by its own report. */
function statusOfMode(ext: ReportingExt, mode: string): MachineState | undefined {
  const { currentStatus } = ext.deviceInfo;
  if (mode !== 'P_IDLE') {
    const state = ownEntry(ext.config.workModes, mode);
    // The mode doesn't show whether it is a frame or a job, nor whether a job was cancelled or finished. The machine may
    // report it before the frame itself. If that frame passed for a job that was cancelled before, it would be stopped.
    const { frames } = ext.delivery;
    const mayFrame = isFramingState(ext) || frames.isDue || frames.isHeld;
    if (mayFrame && jobStages.includes(state ?? '')) {
      // If no frame is reported, it may be a job whose own report got lost, and nobody could cancel that.
      if (frames.isDue) startLimit(STEP_REST_MS, () => frames.isDue && ext.emit('STATE_DOUBTED', 0));
      return undefined;
    }
    const isToldOtherwise =
      currentStatus === 'CANCEL_PROCESS' || (ext.realtimeTaskId !== '' && isProcessingState(ext));
    return state === 'FINISH_PROCESS' && isToldOtherwise ? undefined : state;
  }
  const isJobOver = !ext.realtimeTaskId && (ext.isInProcessing || currentStatus === 'HEAT_STARTED');
  return PASSING.includes(currentStatus) || isJobOver ? 'IDLE' : undefined;
}

/** Ends a job whose end was not reported. */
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

import { isRecord } from '@/common/records';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { type DeviceWorkEvent, deviceModeStateMap, workEventStateMap } from '../series/states';

const ENDS = ['WORK_FINISHED', 'WORK_STOPED', 'WORK_FAILED'];

/** Whatever follows the state sees the new one and whether it is a job at the same time. */
function setStatus(ext: SabloMaxDevice, currentStatus: MachineState): void {
  ext.statusReports++;
  ext.deviceInfo = { currentStatus };
  ext.deviceInfo = { isInProcessing: ext.isInProcessing };
}

const isWorkEvent = (type: string): type is DeviceWorkEvent => Object.hasOwn(workEventStateMap, type);

/** The machine tells what it is at. */
export function parseStatusControllerModule(ext: SabloMaxDevice, report: DeviceReport): void {
  const { type = '', info } = report;
  if (isWorkEvent(type)) ext.emit(type, { info });
  if (ENDS.includes(type)) ext.realtimeTaskId = '';
  const status = statusAfter(ext, type, info);
  ext.logInfo('parseStatusControllerModule', type, status, report);
  if (status) setStatus(ext, status);
}

function statusAfter(ext: SabloMaxDevice, type: string, info: unknown): MachineState | undefined {
  if (type === 'MODE_CHANGE') return statusOfMode(ext, String((info as DeviceInfo | undefined)?.mode ?? ''));
  if (info === 'framing') return type === 'WORK_STARTED' ? 'FRAME_WORKING' : 'IDLE';
  return isWorkEvent(type) ? workEventStateMap[type] : undefined;
}

/** Between the steps of a job the machine reports itself idle. A job whose id is known ends by its own report. */
function statusOfMode(ext: SabloMaxDevice, mode: string): MachineState | undefined {
  if (mode !== 'P_IDLE') return deviceModeStateMap[mode];
  const isJobOver = !ext.realtimeTaskId && ext.isInProcessing;
  return ext.deviceInfo.currentStatus === 'DISCONNECT' || isJobOver ? 'IDLE' : undefined;
}

/** Makes good for a report of the end that did not arrive. */
export function parseWorkResultModule(ext: SabloMaxDevice, { type, info }: DeviceReport): void {
  if (type !== 'WORK_FINISHED' || !ext.isInGrave || !isRecord(info)) return;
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

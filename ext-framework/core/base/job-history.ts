/*
 * Describes the current job in two forms: full details for a page, and a short status report for
 * the main view. reportJob maps the raw status, drops what the history doesn't need, and adds
 * details only while firstStartProcess is set on the extension. It clears that flag itself, so a
 * later start carries details only after the flag has been set anew.
 */
import { mapProcessingState } from '../job/processing-state';
import type { ExtBase } from './ext-base';

/** What a page needs to show a job of the device in its history. */
export interface TaskDetails {
  fileName?: string;
  deviceName: string;
  totalTime: unknown;
  snCode?: string;
  filePath: string;
  imgUrl: string;
  cannotReconnect: boolean;
  finishTime: string;
  extInstanceId: string;
  manualSet: boolean;
  processingMode?: unknown;
  processStartPoint?: unknown;
  projectId?: string;
}

/** Facts about the current job; models add their own. */
export interface TaskDeviceInfo {
  totalTime?: unknown;
  canvasSnapshotImg?: string;
  processingMode?: unknown;
  processStartPoint?: unknown;
  [field: string]: unknown;
}

export function taskDetailsOf(ext: ExtBase): TaskDetails {
  const { appContext, config, deviceInfo, taskDeviceInfo } = ext;
  return {
    fileName: appContext.projectName,
    deviceName: `${config.id}-${deviceInfo.name ?? ''}`,
    totalTime: taskDeviceInfo.totalTime,
    snCode: deviceInfo.snCode,
    filePath: '',
    imgUrl: '',
    cannotReconnect: config.cannotReconnect ?? false,
    finishTime: new Date().toLocaleString(),
    extInstanceId: ext.instanceId,
    manualSet: false,
    processingMode: taskDeviceInfo.processingMode,
    processStartPoint: taskDeviceInfo.processStartPoint,
    projectId: appContext.projectId,
  };
}

/** Reports the job of this extension to the main view's history, if the status matters there. */
export async function reportJob(ext: ExtBase, rawStatus: string): Promise<void> {
  const status = mapProcessingState(ext, rawStatus) ?? rawStatus;
  const { deviceInfo, appContext } = ext;
  const task = ext.taskManager.getTask(deviceInfo.snCode ?? '');
  const isIdleWithTask = status === 'IDLE' && Boolean(deviceInfo.taskId);
  const isSameTask = !ext.supportTaskId || deviceInfo.taskId === task.id;
  const isReported = ext.shouldHandleEvent.includes(status) || isIdleWithTask;
  // With supportTaskId, the machine must show the stored task: if its taskId is '8' and the task's
  // id is '7', nothing is sent.
  if (!isReported || !ext.hasUploadGcode || !isSameTask) return;

  const report: Record<string, unknown> = { currentStatus: status, id: task.id };
  if (status === 'START_PROCESS' && ext.firstStartProcess) {
    // Cleared before the await, so a second START_PROCESS during the wait sends a plain report and
    // not the details again.
    ext.firstStartProcess = false;
    Object.assign(report, ext.taskDetails);
    const tab = await ext.postMessageToMain<{ url?: string }>('GetTabInfo', appContext.projectId);
    report.filePath = tab?.url;
    report.imgUrl = ext.taskDeviceInfo.canvasSnapshotImg;
    report.hasLaserElement = ext.hasLaserElement();
  }
  // An idle machine that still has a taskId is reported as finished, even where shouldHandleEvent
  // lists IDLE itself.
  if (isIdleWithTask) report.currentStatus = 'FINISH_PROCESS';
  report.finishTime = new Date().toLocaleString();
  void ext.postMessageToMain('GetProcessTaskInfo', report);
}

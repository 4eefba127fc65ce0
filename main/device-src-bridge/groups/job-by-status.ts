/*
 * Builds a processing-state snapshot for models that have no process manager. An upload recorded
 * for the instance decides first; without one, the machine is asked for its status, and a status
 * among the accepted stages leads on to a query for the task number. Null means that there is no
 * job to follow. When a query throws, the value last held in `deviceInfo` takes its place.
 */
import { failureText } from '@/common/failure-text';
import { createTaggedLogger } from '@/common/log';
import { begunStages } from '@/ext-framework/contract/job-stages';
import { jobStateOf, type ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import { machineModels } from '@/main/device/models';
import { asText, textOrNull } from '../core/shapes';
import { type SurfaceExt, serialOf } from './surface-ext';
import { readUploadSnapshot } from './upload-snapshot';

// Some models have no process manager. The native screens can still follow their jobs: by the machine's status, and by the
// uploads that were started here.

export const pmLogger = createTaggedLogger('[pm-bridge]');

/** The stages in which a model without a process manager has a job. */
export const noPmFallbackStages: Readonly<Partial<Record<string, readonly string[]>>> = Object.fromEntries(
  machineModels.flatMap(({ extId, jobStages }) => (jobStages ? [[extId, jobStages]] : [])),
);

/**
 * Has to hold before `processingStateFallback` is called, which reads the map entry without a
 * check. `Object.hasOwn` keeps an id that equals an inherited name, such as "toString", from
 * matching.
 */
export function isNoPmFallbackExt(ext: SurfaceExt): boolean {
  return !ext.processManager && Object.hasOwn(noPmFallbackStages, ext.id);
}

/**
 * `isProcessing` is true just for 'START_PROCESS', so a job in another stage still gets a
 * snapshot, with the flag false.
 */
function createSnapshot(
  ext: SurfaceExt,
  status: string,
  job: Pick<ProcessingStateSnapshot, 'taskId' | 'uploadProgress'>,
): ProcessingStateSnapshot {
  return jobStateOf(status, {
    ...job,
    isConnected: true,
    isProcessing: status === 'START_PROCESS',
    snCode: serialOf(ext),
    instanceId: String(ext.instanceId),
    isLocalTask: true,
  });
}

export async function processingStateFallback(ext: SurfaceExt): Promise<ProcessingStateSnapshot | null> {
  const upload = readUploadSnapshot(String(ext.instanceId));
  if (!upload) return snapshotFromDeviceStatus(ext, 'getProcessingState', noPmFallbackStages[ext.id]!);
  // With an upload on record the stage list isn't consulted: a machine with an empty status gets a
  // snapshot too, with 'IDLE' as its status.
  const status = asText(ext.deviceInfo.currentStatus) || 'IDLE';
  return createSnapshot(ext, status, { taskId: upload.taskId, uploadProgress: upload.percent });
}

async function snapshotFromDeviceStatus(
  ext: SurfaceExt,
  operation: string,
  activeStages: readonly string[],
): Promise<ProcessingStateSnapshot | null> {
  const snCode = serialOf(ext);
  let stage: string;
  try {
    stage = asText(await ext.getCurrentStatus!());
  } catch (error) {
    pmLogger.warn('[nopm-fallback]', operation, failureText(error));
    // A machine that doesn't answer may still be burning, so its last known status counts.
    stage = asText(ext.deviceInfo.currentStatus);
  }
  // Tested ahead of the task number, so an idle machine is spared the second query.
  if (!activeStages.includes(stage)) {
    pmLogger.log('[nopm-fallback]', operation, '设备不在加工中', { snCode, stage, activeStages });
    return null;
  }
  const taskId = await fetchDeviceTaskIdFallback(ext);
  if (!taskId) {
    pmLogger.log('[nopm-fallback]', operation, '设备没有任务号', { snCode, stage });
    return null;
  }
  pmLogger.log('[nopm-fallback]', operation, '命中', { snCode, taskId, stage, instanceId: ext.instanceId });
  // No upload is looked up on this path, hence the progress of 0.
  return createSnapshot(ext, stage, { taskId, uploadProgress: 0 });
}

/**
 * Prefers the extension's own method to the one in `apis`. Just a thrown error brings in the
 * cached number; an answer without one stands.
 */
export async function fetchDeviceTaskIdFallback(ext: SurfaceExt): Promise<string | null> {
  try {
    return textOrNull(await (ext.getDeviceTaskId ? ext.getDeviceTaskId() : ext.apis?.getTaskId?.()));
  } catch (error) {
    pmLogger.warn('[nopm-fallback] 设备任务号查询失败', failureText(error));
    return textOrNull(ext.deviceInfo.taskId);
  }
}

export async function resumeLocalTaskFallback(
  ext: SurfaceExt,
  snCode: string,
): Promise<ProcessingStateSnapshot | null> {
  const own = serialOf(ext);
  // Case doesn't matter, but an empty serial number of the machine is refused, even if the asked
  // one is empty as well.
  if (own && own.toLowerCase() === snCode.toLowerCase()) {
    return snapshotFromDeviceStatus(ext, 'resumeLocalTask', begunStages);
  }
  pmLogger.warn('[nopm-fallback] resumeLocalTask: snCode 不一致，拒绝恢复', { own, snCode });
  return null;
}

/** The progress of an upload that was started by a call of the native side. */
export interface UploadProgressSnapshot {
  readonly instanceId: string;
  taskId: string;
  /** 0 to 100; null until the first report. */
  percent: number | null;
}

/** The last upload to each machine, by its instance id. */
const uploads = new Map<string, UploadProgressSnapshot>();

/** Replaces an older upload to the machine, whose progress no longer counts. */
export function beginUploadSnapshot(instanceId: string): UploadProgressSnapshot {
  const snapshot = { instanceId, taskId: '', percent: null };
  uploads.set(instanceId, snapshot);
  return snapshot;
}

export function updateUploadSnapshot(
  snapshot: UploadProgressSnapshot,
  fraction: number,
  taskId: string,
): void {
  snapshot.percent = Number.isFinite(fraction) ? Math.min(Math.max(fraction * 100, 0), 100) : 0;
  if (taskId) snapshot.taskId = taskId;
}

export function clearUploadSnapshot(snapshot: UploadProgressSnapshot): void {
  const { instanceId } = snapshot;
  if (uploads.get(instanceId) === snapshot) uploads.delete(instanceId);
}

/** The progress of the upload to the device; undefined before the first report. */
export function readUploadSnapshot(instanceId: string): { percent: number; taskId: string } | undefined {
  const { percent = null, taskId = '' } = uploads.get(instanceId) ?? {};
  return percent === null ? undefined : { percent, taskId };
}

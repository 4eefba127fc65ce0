/** The progress of an upload that this surface has started itself. */
export interface UploadProgressSnapshot {
  readonly instanceId: string;
  taskId: string;
  /** 0 to 100; null until the first report. */
  percent: number | null;
}

/** The last one of each machine, by its instance id. */
const uploads = new Map<string, UploadProgressSnapshot>();

/** Takes the place of an older upload to the machine, whose reports no longer count. */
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

/** What is known of the device's upload, once it has reported progress. */
export function readUploadSnapshot(instanceId: string): { percent: number; taskId: string } | undefined {
  const { percent = null, taskId = '' } = uploads.get(instanceId) ?? {};
  return percent === null ? undefined : { percent, taskId };
}

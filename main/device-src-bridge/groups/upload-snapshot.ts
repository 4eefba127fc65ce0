/** The progress of the one upload that this surface has started itself. */
export interface UploadProgressSnapshot {
  readonly instanceId: string;
  taskId: string;
  /** 0 to 100; null until the first report. */
  percent: number | null;
}

let current: UploadProgressSnapshot | undefined;

/** Takes the place of an older upload, whose reports no longer count. */
export function beginUploadSnapshot(instanceId: string): UploadProgressSnapshot {
  current = { instanceId, taskId: '', percent: null };
  return current;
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
  if (current === snapshot) current = undefined;
}

/** What is known of the device's upload, once it has reported progress. */
export function readUploadSnapshot(instanceId: string): { percent: number; taskId: string } | undefined {
  if (!current || current.percent === null || current.instanceId !== instanceId) return undefined;
  const { percent, taskId } = current;
  return { percent, taskId };
}

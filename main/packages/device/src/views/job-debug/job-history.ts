/*
 * Turns successive job states into history rows and formats durations for display. It keeps no
 * state itself: the caller holds the baseline and replaces it with the new state whenever an entry
 * comes back, so each row tells what changed since the row before.
 */
import type { JobSnapshot } from './job-watch';

/**
 * The upload progress is copied into every entry but left out here, as otherwise each percent
 * would add a row. The satisfies clause rejects a name that the snapshot doesn't have.
 */
const WATCHED = [
  'stage',
  'normalizedStatus',
  'rawStatus',
  'isConnected',
  'isProcessing',
  'isWalkBordering',
  'taskId',
  'canStart',
  'canPause',
  'canCancel',
  'lastError',
] as const satisfies (keyof JobSnapshot)[];
export type WatchedField = keyof JobSnapshot;

export interface HistoryEntry
  extends Pick<
    JobSnapshot,
    'stage' | 'normalizedStatus' | 'rawStatus' | 'uploadProgress' | 'taskId' | 'lastError'
  > {
  time: string;
  changedFields: string[];
}

/** The changes since the last entry; undefined if no watched field has changed. */
export function historyEntry(
  state: JobSnapshot,
  baseline: JobSnapshot | undefined,
  time: string,
  watched: readonly WatchedField[] = WATCHED,
): HistoryEntry | undefined {
  // Values are compared by identity. Without a baseline the placeholder fills the list, so a first
  // state is recorded whatever it contains.
  const changedFields = baseline ? watched.filter((field) => state[field] !== baseline[field]) : ['(初始)'];
  if (changedFields.length === 0) return undefined;
  const { stage, normalizedStatus, rawStatus, uploadProgress, taskId, lastError } = state;
  return { time, stage, normalizedStatus, rawStatus, uploadProgress, taskId, lastError, changedFields };
}

/** Shows hours only if there are any. */
export function durationText(ms: number): string {
  if (!Number.isFinite(ms) || ms <= 0) return '00:00';
  const seconds = Math.floor(ms / 1000);
  // For example, 3,725,000 ms are 3725 s, which gives [1, 2, 5] and "01:02:05". For 59,000 ms the
  // parts are [0, 0, 59]; the zero hour is cut off and "00:59" remains.
  const parts = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60), seconds % 60];
  return parts
    .slice(parts[0] ? 0 : 1)
    .map((part) => String(part).padStart(2, '0'))
    .join(':');
}

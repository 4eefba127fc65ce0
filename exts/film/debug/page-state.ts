/*
 * Translates the machine's stages into the fewer names that the page uses, and derives from them
 * what the page shows and permits. `toPageState` does the translation; `describeChange` compares
 * two of its results, while `panelPageOf` and `titleOf` take the translated name. `statusLabelOf`
 * is the exception and expects the machine's own status. Nothing is remembered here, so the caller
 * has to keep the state before.
 */
import { ownEntry } from '@/common/records';
import type { ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';

const pageStages: Readonly<Record<string, string>> = {
  WAIT_START: 'waitingStart',
  TRANSFERRING: 'waitingStart',
  WAIT_PRINT: 'waitingPrint',
  BEFORE_START: 'uploading',
  START_PROCESS: 'processing',
  PRINTING: 'processing',
  PAUSE_PROCESS: 'paused',
  PAUSED: 'paused',
  FINISH_PROCESS: 'finished',
  CANCEL_PROCESS: 'canceled',
  CUTTING: 'cutting',
  DISCONNECT: 'disconnected',
  error: 'error',
};

export interface PageState extends Omit<ProcessingStateSnapshot, 'stage'> {
  stage: string;
  /** The machine's own. */
  normalizedStatus: string;
  /** A printer frames nothing. */
  isWalkBordering: false;
  canStart: boolean;
  canPause: boolean;
  canCancel: boolean;
}

export function toPageState(state: ProcessingStateSnapshot): PageState {
  // A stage that isn't in the table becomes 'idle', which permits neither start, pause nor cancel.
  const stage = ownEntry(pageStages, state.stage) ?? 'idle';
  // The spread comes first so that the translated stage replaces the machine's, which lives on as
  // `normalizedStatus`. CUTTING, for example, becomes 'cutting': it can be paused but not
  // cancelled. Cancelling is defined by its exceptions, so a new stage name could be cancelled
  // unless it is added there.
  return {
    ...state,
    stage,
    normalizedStatus: state.stage,
    isWalkBordering: false,
    canStart: ['waitingStart', 'paused'].includes(stage),
    canPause: ['processing', 'cutting'].includes(stage),
    canCancel: !['idle', 'finished', 'canceled', 'error', 'cutting'].includes(stage),
  };
}

/**
 * Fields left out here, such as `updatedAt`, may change without causing a line in the log.
 */
const trackedFields = [
  'stage',
  'normalizedStatus',
  'rawStatus',
  'isConnected',
  'isProcessing',
  'isMinimized',
  'isWalkBordering',
  'uploadProgress',
  'taskId',
  'estimatedTimeSec',
  'canStart',
  'canPause',
  'canCancel',
  'lastError',
] as const;

/** Undefined when both look the same. */
export function describeChange(state: PageState, before?: PageState): string | undefined {
  // Without an earlier state the marker text stands in for the field names, so the first state is
  // always described.
  const changed = before
    ? trackedFields.filter((field) => state[field] !== before[field]).join(', ')
    : '(初始)';
  if (!changed) return undefined;
  const { stage, normalizedStatus, rawStatus, uploadProgress, taskId, lastError } = state;
  // Parts that are false, empty or undefined are filtered out: a progress of 45 adds 'upload=45%',
  // and a progress of 0 adds nothing.
  return [
    stage,
    `[${changed}]`,
    `n=${normalizedStatus || '—'}`,
    `raw=${rawStatus || '—'}`,
    uploadProgress > 0 && `upload=${uploadProgress}%`,
    taskId && `task=${taskId}`,
    lastError && `err=${lastError}`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** Which page the control panel shows. */
export function panelPageOf(stage: string, isBehindOthers: boolean): 'prepare' | 'processing' | 'terminal' {
  // Comes before the stages, so a print behind others shows 'prepare' even when it has finished.
  if (isBehindOthers) return 'prepare';
  if (['waitingPrint', 'waitingStart', 'processing', 'cutting', 'paused'].includes(stage))
    return 'processing';
  // 'idle' and 'uploading' are in neither list and so lead to 'prepare'.
  return ['finished', 'canceled', 'error', 'disconnected'].includes(stage) ? 'terminal' : 'prepare';
}

const titles: Readonly<Record<string, string>> = {
  waitingPrint: '等待打印',
  waitingStart: '等待开始',
  processing: '加工中',
  cutting: '加工中',
  paused: '加工中',
  finished: '✅ 加工完成',
  canceled: '⚪ 加工已取消',
  error: '❌ 加工失败',
  disconnected: '❌ 设备已断开',
};
export const titleOf = (stage: string) => ownEntry(titles, stage) ?? '加工准备';

const statusLabels: Readonly<Record<string, string>> = {
  WAIT_PRINT: '等待中',
  WAIT_START: '等待开始',
  START_PROCESS: '加工中',
  PRINTING: '加工中',
  PAUSE_PROCESS: '已暂停',
  PAUSED: '已暂停',
  CUTTING: '刀切中',
  CANCEL_PROCESS: '已取消',
  FINISH_PROCESS: '已完成',
};
/**
 * An unknown status is shown as it came, so it can still be recognised; only an empty one becomes
 * a dash.
 */
export const statusLabelOf = (status = '') => ownEntry(statusLabels, status) ?? (status || '—');

const twoDigits = (value: number) => String(value).padStart(2, '0');

/** "05:09", with hours when there are any. */
export function formatDuration(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0) return '00:00';
  // Fractions are cut off, not rounded: 59.9 gives '00:59'. For 3661 the 61 whole minutes leave 1
  // after the hour is taken out, and the hour goes in front.
  const whole = Math.floor(seconds);
  const parts = [Math.floor(whole / 60) % 60, whole % 60];
  const hours = Math.floor(whole / 3600);
  return (hours > 0 ? [hours, ...parts] : parts).map(twoDigits).join(':');
}

/*
 * Turns task records into flat entries for the native screens, and sums up lists of them in a
 * text. Values of the wrong type are dropped on the way, so an entry holds plain strings and
 * finite numbers. Comparing two signatures then tells whether the screens need news.
 */
import type { FilmTaskRecord } from './film-task';

/** A task as the native screens show it. */
export interface TaskListSnapshotEntry {
  taskId: string;
  name: string;
  imgThumbUrl?: string;
  currentStatus: string;
  estimatedTimeSec?: number;
  processingTime?: number;
  currentPrintPass?: number;
  totalPrintPass?: number;
  heatStatus?: number;
  heatProgress?: number;
  heatFrame?: number;
  feathering?: number;
  /**
   * Not signed, like feathering, direction and whiteInkLayer: a change in these alone leaves the
   * signature as it was.
   */
  passNum?: number;
  direction?: number;
  whiteInkLayer?: string;
  frameIndex?: number;
  printNum?: number;
}

export interface TaskListSnapshot {
  processing: TaskListSnapshotEntry[];
  history: TaskListSnapshotEntry[];
  updatedAt: number;
}

/**
 * An empty text counts as missing, so that `??` goes on to the next candidate.
 */
const toText = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
/**
 * Keeps 0, but drops NaN, infinite values and numbers given as text.
 */
const toNumber = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

export function toSnapshotEntry(task: FilmTaskRecord): TaskListSnapshotEntry {
  const { id, name, projectName, fileName, estimatedTime, estimateTime, totalTime } = task;
  return {
    taskId: id ?? '',
    name: toText(name) ?? toText(projectName) ?? toText(fileName) ?? '',
    imgThumbUrl: toText(task.imgThumbUrl),
    currentStatus: String(task.currentStatus ?? ''),
    estimatedTimeSec: toNumber(estimatedTime) ?? toNumber(estimateTime) ?? toNumber(totalTime),
    processingTime: toNumber(task.processingTime),
    currentPrintPass: toNumber(task.currentPrintPass),
    totalPrintPass: toNumber(task.totalPrintPass),
    heatStatus: toNumber(task.heatStatus),
    heatProgress: toNumber(task.heatProgress),
    heatFrame: toNumber(task.heatFrame),
    feathering: toNumber(task.feathering),
    passNum: toNumber(task.passNum),
    direction: toNumber(task.direction),
    whiteInkLayer: toText(task.whiteInkLayer),
    frameIndex: toNumber(task.frameIndex),
    printNum: toNumber(task.printNum),
  };
}

/** Only fields that may change while a task is shown. */
const signedFields = [
  'taskId',
  'currentStatus',
  'name',
  'imgThumbUrl',
  'estimatedTimeSec',
  'processingTime',
  'currentPrintPass',
  'totalPrintPass',
  'frameIndex',
  'printNum',
  'heatStatus',
  'heatProgress',
  'heatFrame',
] as const;

/** Lists with the same signature look the same on the screen. */
export function snapshotSignature({ processing, history }: TaskListSnapshot): string {
  // A missing field and an empty one read the same, while 0 differs from both. The order of the
  // entries counts.
  const textOf = (entries: TaskListSnapshotEntry[]) =>
    entries.map((entry) => signedFields.map((field) => entry[field] ?? '').join('|')).join(';');
  // The # keeps the lists apart, so a task that moves to the history unchanged still alters the
  // signature.
  return `${textOf(processing)}#${textOf(history)}`;
}

/** A job that this app has given to a printer. Whoever writes it adds what it knows. */
export interface FilmTaskRecord {
  id: string;
  /** The installation of the app. */
  clientId?: string;
  snCode?: string;
  extInstanceId?: string;
  /** Marks the tasks of printers: only these are compared with the printer's queue. */
  isPVTask?: boolean;
  /** A machine state. */
  currentStatus?: string;
  type?: string;
  name?: string;
  fileName?: string;
  imgUrl?: string;
  imgThumbUrl?: string;
  manualSet?: boolean;
  cannotReconnect?: boolean;
  finishTime?: string;

  feathering?: unknown;
  passNum?: unknown;
  direction?: unknown;
  whiteInkLayer?: unknown;
  material?: number;
  /** Bytes of one pass. */
  pdFileSize?: number;
  totalPdFileNum?: number;
  /** Seconds; the first is the phone's, the second the printer's. */
  estimateTime?: number;
  estimatedTime?: number;
  processingTime?: number;

  /** Its place in the printer's queue, and how many wait there. */
  index?: number;
  total?: number;
  /** How much of its data the printer has, in percent. */
  transformProgress?: number;
  heatStatus?: number;
  order?: object;
  [field: string]: unknown;
}

export type TaskPatch = Partial<FilmTaskRecord>;

/** The task has ended. */
const endedStates: readonly string[] = ['FINISH_PROCESS', 'CANCEL_PROCESS'];
export const isEnded = ({ currentStatus = '' }: TaskPatch) => endedStates.includes(currentStatus);

export interface LocalTaskListSnapshot {
  processingTasks: FilmTaskRecord[];
  historyTasks: FilmTaskRecord[];
}

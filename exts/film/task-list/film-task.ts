/** A job that this app has given to a printer. Other code may add fields. */
export interface FilmTaskRecord {
  id: string;
  /** The id of the app's installation. */
  clientId?: string;
  snCode?: string;
  extInstanceId?: string;
  /** Marks the tasks of printers: only these are compared with the printer's queue. */
  isPVTask?: boolean;
  /** A machine state, see `MachineState`. */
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
  /** The size of one pass, in bytes. */
  pdFileSize?: number;
  totalPdFileNum?: number;
  /** In seconds. The first is estimated by the phone, the second by the printer. */
  estimateTime?: number;
  estimatedTime?: number;
  processingTime?: number;

  /** Its place in the printer's queue, and the length of that queue. */
  index?: number;
  total?: number;
  /** How much of its data the printer has got, in percent. */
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

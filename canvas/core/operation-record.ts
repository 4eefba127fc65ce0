import type { Matrix } from '../geometry/types';
import type { DisplayJSON } from '../vocab/display-json';
import type { OperationRecordType } from '../vocab/events';
import type { SubEditMode, ToolMode } from '../vocab/tools';
import type { GroupMap, LayerMap } from './tables';

/** A display as a history record keeps it. */
export type DisplaySnapshot = DisplayJSON & {
  /** Places the display exactly; the record's `x` and `y` are those of its box. */
  matrixByViewport: Matrix;
  base64?: string;
  isFill?: boolean;
};

export interface DisplaysSnapshot {
  curIDs: ReadonlySet<string>;
  curAttributes: ReadonlyMap<string, DisplaySnapshot>;
}

/** What else a change leaves behind, by display; `texture` asks for records with their pictures. */
export type EffectData = { texture?: boolean } & Record<string, unknown>;

export interface HistoryStack {
  readonly undoStack: readonly OperationRecord[];
  readonly redoStack: readonly OperationRecord[];
  readonly top: OperationRecord | undefined;
  initOperation: OperationRecord | undefined;
}

/** What a gesture did to the selection; also the `type` of its record. */
export type TransformKind = 'translate' | 'rotate' | 'scale' | 'skew' | 'matrix';
export type RecordType = OperationRecordType | TransformKind;

/** Applies a record in its own way; `skipRedraw` leaves the displays as they are then. */
export type ReplayRecord = (
  stack: HistoryStack,
  record: OperationRecord,
  // biome-ignore lint/suspicious/noConfusingVoidType: most recorders return nothing
) => { skipRedraw?: boolean } | undefined | void;

/** One step of undo and redo: the state after an action. Never changed once it is on the stack. */
export interface OperationRecord extends Partial<DisplaysSnapshot> {
  /** The ids of all displays that were there afterwards. */
  allIDs: ReadonlySet<string>;
  type?: RecordType;
  mode?: ToolMode;
  subMode?: SubEditMode;
  prevSelectedIDs: readonly string[];
  nextSelectedIDs: readonly string[];
  prevSelectedGroupTags: readonly string[];
  nextSelectedGroupTags: readonly string[];
  layerData: LayerMap;
  groupData: GroupMap;
  zOrderImage: ReadonlyMap<string, number>;
  effectData: EffectData;
  /** Free for the recorder's own use. */
  id?: string;
  cmd?: string;
  action?: string;
  data?: { skipRedraw?: boolean } & Record<string, unknown>;
  onUndo?: ReplayRecord;
  onRedo?: ReplayRecord;
}

/** What a recorder may say about its record; the canvas fills in the rest. */
export type RecordProps = Partial<OperationRecord> & {
  /** Stands for the selection both before and after the action. */
  selectedIDs?: readonly string[];
  selectedGroupTags?: readonly string[];
};

export interface RecordOptions {
  type?: RecordType;
  /** False makes the record the state at which the history begins. */
  needRecord?: boolean;
  actionTag?: string;
  effectData?: EffectData;
  /** Takes the id under which the host keeps the record. */
  callback?(logId: string): void;
}

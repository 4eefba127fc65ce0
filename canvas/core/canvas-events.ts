import type { EventEmitter } from '@/common/events';
import type { Point } from '../geometry/types';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import type { SubEditMode, ToolMode } from '../vocab/tools';
import type { ChannelMessage } from './channels';
import type { SelectedData } from './selected-data';

/** What a change was about: the attributes that were set, or a keyword for them. */
export type ChangedAttributes = DisplayPatch | ChangeKind;
export type ChangeKind =
  | 'all'
  | 'matrix'
  | 'scale'
  | 'group'
  | 'texture'
  | 'path'
  | 'text'
  | 'zOrder'
  | 'visibleState'
  | 'lockState'
  | 'groupMapAttributes';

/** `getData` makes the records, so that this happens only if a listener needs them. */
export interface SelectionPayload {
  getData(): SelectedData & { enableUndo: boolean; enableRedo: boolean; enableCombine?: boolean };
}

export interface AddedInfo {
  canvasId: string;
  fromProjectInit: boolean;
  formHistory: boolean;
  sourceCanvasId: string;
}

export interface HistoryAdded {
  canvasId: string;
  displaysInfo: DisplayJSON[];
  actionTag: string;
  /** With this, the host returns the id under which it stores the record. */
  callback(logId: string): void;
}

export interface SubModeSide {
  subEditMode?: SubEditMode;
  options?: unknown;
  editorDisplay?: string[];
}

export interface SubEditModeChange {
  prev: SubModeSide;
  next: SubModeSide;
  phase: 'before' | 'after';
  editMode?: ToolMode;
  actionTag: string;
}

/**
 * The events that a canvas sends to its host, with the arguments for listeners. Other events can't be sent or listened to.
 */
export interface CanvasEvents {
  NEW_DISPLAYS_ADDED: [records: DisplayJSON[], info: AddedInfo];
  DISPLAYS_REMOVED: [records: DisplayJSON[], info?: { canvasId: string } & Record<string, unknown>];
  DRAW_DISPLAY_DONE: [];
  THUMBNAIL_CHANGED: [ids: string[], attributes?: ChangedAttributes];
  DISPLAYS_HOVER_CHANGED: [items: unknown[]];

  SELECT_OBJECT: [payload: SelectionPayload];
  SELECT_OBJECT_TRANSFORMERED: [
    payload: SelectionPayload,
    attributes?: ChangedAttributes,
    extra?: Record<string, unknown>,
  ];
  SELECTED_TRANSFORM_COMMIT: [payload: SelectionPayload, extra: Record<string, unknown>];

  HISTORY_ADD: [added: HistoryAdded];
  UNDO_HISTORY_CAN_DO_CHANGE: [canUndo: boolean, canRedo: boolean];

  MODE_CHANGE: [mode?: ToolMode, subMode?: SubEditMode, otherData?: Record<string, unknown>];
  SUB_EDIT_MODE_CHANGED: [change: SubEditModeChange];

  MOVED: [];
  MOVED_END: [];
  ZOOMED: [zoom: number];
  ZOOMED_END: [];
  VIEWPORT_RESIZE: [size: { viewportWidth: number; viewportHeight: number; id: string }];
  VIEWPORT_WORLD_PADDING_CHANGE: [padding: { top: number; right: number; bottom: number; left: number }];
  UPDATE_BACKDROP_RESULT: [isShown: boolean];
  UPDATE_CENTRAL_AXIS: [x: number];
  GET_POSITION: [point: Point];

  PLUGIN_EVENT: [event: { type: string }];
  SET_MIN_SCALED: [message: { data: unknown }];
  TRANSFORMER_SIZE_CHANGED: [message: { data: unknown }];
  UPDATE_IMAGE_PROCESS_VISIBLE: [isVisible: boolean];
  UPDATE_IMAGE_TRACING_VISIBLE: [isVisible: boolean];

  /** Messages between the canvas and its plugins; see `plugins/`. */
  MESSAGE_TO_MAIN: [message: ChannelMessage];
  MESSAGE_TO_PLUGIN: [message: ChannelMessage];
}

export type CanvasEmitter = EventEmitter<CanvasEvents>;

/*
 * Names the events that the canvas and its parts emit, and the kinds of history records. Each set
 * is exported twice under one name, as a value and as the union type of its members, so a single
 * import serves both and a new name widens the type by itself. The sets overlap in wording but not
 * in spelling, and strings are compared with their case, so take a name from its own set.
 */
import { nameSet, type ValueOf } from '@/common/value-set';

/** Messages of the canvas, to its host or, on "MESSAGE_TO_PLUGIN", to its plugins. */
export const CanvasEvent = nameSet(
  'HISTORY_ADD',
  'SELECT_OBJECT',
  'SELECTED_TRANSFORM_COMMIT',
  'SELECT_OBJECT_TRANSFORMERED',
  'ZOOMED',
  'UPDATE_BACKDROP_RESULT',
  'ZOOMED_END',
  'UPDATE_CENTRAL_AXIS',
  'VIEWPORT_RESIZE',
  'VIEWPORT_WORLD_PADDING_CHANGE',
  'DRAW_DISPLAY_DONE',
  'UPDATE_IMAGE_PROCESS_VISIBLE',
  'UPDATE_IMAGE_TRACING_VISIBLE',
  'NEW_DISPLAYS_ADDED',
  'DISPLAYS_REMOVED',
  'DISPLAYS_HOVER_CHANGED',
  'THUMBNAIL_CHANGED',
  'SET_MIN_SCALED',
  'TRANSFORMER_SIZE_CHANGED',
  'PLUGIN_EVENT',
  'MOVED',
  'MOVED_END',
  'DISPLAY_ATTR_CHANGED',
  'OPERATION_EXEC',
  'DISPLAY_PARSE',
  'GENERATE_OUTLINE',
);
export type CanvasEvent = ValueOf<typeof CanvasEvent>;

/**
 * `ATTRS_CHANGED` is not the same name as `DISPLAY_ATTR_CHANGED` of the canvas or
 * `SELECT_ATTR_CHANGED` of the modes.
 */
export const DisplayEvent = nameSet('ATTRS_CHANGED', 'TEXTURE_UPDATED');
export type DisplayEvent = ValueOf<typeof DisplayEvent>;

/** Emitted by a display while a tool draws it. */
export const DrawEvent = nameSet('DRAW_BEGIN', 'DRAW_UPDATE', 'DRAW_DONE', 'CONTENT_UPDATED');
export type DrawEvent = ValueOf<typeof DrawEvent>;

/** Recognisers also emit their name with "-start", "-move" and "-end". */
export const GestureEvent = nameSet(
  'DOUBLE_CLICK',
  'PINCH',
  'PAN',
  'PINCH_START',
  'PINCH_CHANGE',
  'PINCH_END',
  'TWO_FINGER_TAP',
  'LONG_PRESS',
);
/**
 * The names with a suffix are not part of this type: "PINCH-start" is a different string from
 * `PINCH_START`.
 */
export type GestureEvent = ValueOf<typeof GestureEvent>;

/**
 * `SELECT` is also a tool mode and a selection message, so the bare string doesn't tell which of
 * them is meant.
 */
export const TransformerEvent = nameSet('transformchange', 'transformcommit', 'SELECT');
export type TransformerEvent = ValueOf<typeof TransformerEvent>;

export const SelectorEvent = nameSet('SELECTING_VIEWPORT_ELEMENTS', 'SELECT_VIEWPORT_ELEMENTS');
export type SelectorEvent = ValueOf<typeof SelectorEvent>;

export const ModeEvent = nameSet(
  'MODE_CHANGE',
  'EDIT_MODE_CHANGED',
  'SUB_EDIT_MODE_CHANGED',
  'SELECT_ATTR_CHANGED',
);
export type ModeEvent = ValueOf<typeof ModeEvent>;

/**
 * Lower case sets these apart from `ZOOMED` and `MOVED` of `CanvasEvent`. A listener for one
 * spelling doesn't match the other.
 */
export const ViewportEvent = nameSet('zoomed', 'moved');
export type ViewportEvent = ValueOf<typeof ViewportEvent>;

export const DisplayConfigEvent = nameSet('DISPLAY_CONFIG_CHANGE');
export type DisplayConfigEvent = ValueOf<typeof DisplayConfigEvent>;

export const HistoryEvent = nameSet('UNDO_HISTORY_CAN_DO_CHANGE');
export type HistoryEvent = ValueOf<typeof HistoryEvent>;

export const PositionPickEvent = nameSet('GET_POSITION');
export type PositionPickEvent = ValueOf<typeof PositionPickEvent>;

/** The `type` of a history record. */
export const OperationRecordType = nameSet(
  'add',
  'delete',
  'update',
  'display_parse',
  'generate_outline',
  'vector_editor_enter',
  'vector_editor_exit',
  'compound_path_enter',
  'compound_path_exit',
  'text_enter',
  'text_exit',
  'bitmap_mask_enter',
  'make_compound_path',
  'release_compound_path',
  'bool_operation',
  'batch_create',
  'weld',
  'text_curve',
);
/**
 * Not every "_enter" has an "_exit" here: `bitmap_mask_enter` stands alone, so code that pairs
 * records can't rely on the suffix.
 */
export type OperationRecordType = ValueOf<typeof OperationRecordType>;

import { nameSet, type ValueOf } from '@/common/value-set';

/** The channels between the canvas, its plugins and the manager of its edit modes. */
export const PluginMessage = nameSet('MESSAGE_TO_MAIN', 'MESSAGE_TO_PLUGIN', 'MESSAGE_TO_MANAGER');
export type PluginMessage = ValueOf<typeof PluginMessage>;

// The sets up to `ZoomMessage` name the requests that the canvas takes on "MESSAGE_TO_MAIN".

export const SelectionMessage = nameSet(
  'SELECT',
  'SELECT_REMOVE',
  'SELECTION_EXEC_SELECT',
  'CUR_SELECT_ELES',
  'SEL_REGIONAL_ELEMENTS',
);

export const ModeMessage = nameSet(
  'UPDATE_EDIT_MODE',
  'BACK_TO_NORMAL_SELECT',
  'GET_MODE_MANAGER',
  'UPDATE_SUB_EDIT_MODE',
  'SUB_EDIT_MODE_END',
);

export const HistoryMessage = nameSet('RECORD', 'UNDO', 'REDO', 'GENERATOR_RECORD_ID');

export const DisplayMessage = nameSet(
  'QUERY',
  'CREATE',
  'DESTROY',
  'HIT_PATH_ON_POINT',
  'REFRESH_DISPLAYS_ATTR',
  'GET_DISPLAY_DPATH',
  'GET_POINT_ON_CURVE_INFO',
);

export const CanvasMessage = nameSet(
  'ADD_CHILD',
  'REMOVE_CHILD',
  'HIT_ELEMENT',
  'HIT_CURVE_ON_DISPLAY',
  'GET_INTERACT_ELEMENT',
  'GET_ELEMENT',
  'CHANGE_CURSOR',
  'DISPLAY_TRANSLUCENT',
  'CUR_LAYER_CONFIG',
  'INTERACTIVE_CHILDREN',
  'CANVAS_CONFIG',
  'UPDATE_THUMBNAIL',
);

export const TransformerMessage = nameSet(
  'TRANSFORMER_CHANGE_VISIBLE',
  // The misspelling has to stay, as plugins use it.
  'TRANSFORMER_SET_LIMTT_SIZE',
  'TRANSFORMER_CHANGE_SIZE',
);

export const TextCurveMessage = nameSet('TEXT_CURVE_CHANGE_VISIBLE');
export const GuidelineMessage = nameSet('UPDATE_INTERNAL_DATA', 'CLEAR_LINE');
export const ToolReportMessage = nameSet('EVENT_TRACKING', 'CUTTING_LINE');
export const PluginRegistryMessage = nameSet('REGISTER', 'UNREGISTER');
export const ImportMessage = nameSet('IMPORT_DISPLAY_JSON');
/** "ZOOM_CHANGE" is a notice to the plugins. */
export const ZoomMessage = nameSet('SET_ZOOM', 'ZOOM_CHANGE');

/** Sent by a sub-edit mode on "MESSAGE_TO_MANAGER". */
export const ManagerNotice = nameSet('UPDATE_EDIT_MODE', 'UPDATE_SUB_EDIT_MODE');

/** Sent by the canvas on "MESSAGE_TO_PLUGIN" after a change of the history. */
export const HistoryNotice = nameSet('RECORD_ADD', 'UNDO', 'REDO');

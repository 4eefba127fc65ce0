import { nameSet, type ValueOf } from '@/common/value-set';
import { DisplayType } from './display-types';

export const ToolMode = nameSet(
  'SELECT',
  'TEXT',
  'RECT',
  'CIRCLE',
  'LINE',
  'REGULAR_POLYGON',
  'STAR',
  'PEN',
  'DRAG',
  'ZOOM',
  'INSERT',
  'BITMAP_MASK',
);
export type ToolMode = ValueOf<typeof ToolMode>;

/** The tools that draw a new display with the pointer, and what they draw. */
export const drawingToolDisplayTypes: Partial<Record<ToolMode, DisplayType>> = {
  CIRCLE: DisplayType.CIRCLE,
  RECT: DisplayType.RECT,
  LINE: DisplayType.LINE,
  REGULAR_POLYGON: DisplayType.REGULAR_POLYGON,
  STAR: DisplayType.STAR,
};

export const SubEditMode = nameSet(
  'VECTOR_EDITOR',
  'COMPOUND_PATH_EDIT',
  'TEXT_EDIT',
  'TANGENT_LINE_EDIT',
  'GRADIENT_FILL',
  'COMPONENT_EDIT',
  'IMAGE_PROCESS',
  'IMAGE_TRACING',
  'BITMAP_MASK',
);
export type SubEditMode = ValueOf<typeof SubEditMode>;

/** "ADD" draws a new path with the pen, "EDITOR" moves the nodes of existing ones. */
export const VectorEditModel = nameSet('ADD', 'EDITOR');
export type VectorEditModel = ValueOf<typeof VectorEditModel>;

export const VectorEditAction = nameSet(
  'ADD',
  'UPDATE',
  'DELETE',
  'CLOSE',
  'ENTER_VECTOR_EDIT',
  'EXIT_VECTOR_EDIT',
  'MODEL_EXCHANGE',
  'CUTTING_LINE',
  'SIMPLIFY_POINT',
);
export type VectorEditAction = ValueOf<typeof VectorEditAction>;

export const VectorOperatorKind = nameSet('Cutting');
export type VectorOperatorKind = ValueOf<typeof VectorOperatorKind>;

export const VectorCursor = nameSet(
  'default',
  'cutting',
  'vectorMove',
  'vectorPointAdd',
  'draw',
  'drawClose',
);
export type VectorCursor = ValueOf<typeof VectorCursor>;

export const VectorTrackingEvent = nameSet(
  'fusionNode',
  'anchorTypeChanged',
  'addNode',
  'parseNode',
  'doubleClickEnd',
);
export type VectorTrackingEvent = ValueOf<typeof VectorTrackingEvent>;

export const PenTrackingEvent = nameSet('exitVectorDraw');
export type PenTrackingEvent = ValueOf<typeof PenTrackingEvent>;

export const ImageProcessToolName = nameSet('cutter', 'magicWand', 'eraser');
export type ImageProcessToolName = ValueOf<typeof ImageProcessToolName>;

export const LayerOrderAction = nameSet('UP', 'DOWN', 'TOP', 'END');
export type LayerOrderAction = ValueOf<typeof LayerOrderAction>;

export const AlignType = nameSet(
  'alignToLeft',
  'alignToRight',
  'alignToTop',
  'alignToBottom',
  'alignToHorizontalCenter',
  'alignToVerticalCenter',
  'horizontalDistribute',
  'verticalDistribute',
  'alignCenter',
);
export type AlignType = ValueOf<typeof AlignType>;

export const BatchArrayType = nameSet('createLinerArrays', 'createRadialArrays');
export type BatchArrayType = ValueOf<typeof BatchArrayType>;

/** The names of the key that selects several displays, with the flag of a pointer event that each one reads. */
export const ModifierKey = {
  Shift: 'shiftKey',
  Control: 'ctrlKey',
  Alt: 'altKey',
  Win: 'metaKey',
  Command: 'metaKey',
} as const;
export type ModifierKey = keyof typeof ModifierKey;

/** Names of the vector tools' auxiliary displays, and of their plugin. */
export const VectorToolName = {
  PLUGIN: 'VectorPlugin',
  AUXILIARY_POINT: 'auxiliaryPoint',
  AUXILIARY_LINE: 'AuxiliaryLine',
  HOVER_POINT: 'hoverTempPoint',
} as const;

import { nameSet, type ValueOf } from '@/common/value-set';

/** The processing mode of a job; also the key of a definition's entries per mode. */
export const ProcessMode = nameSet(
  'LASER_PLANE',
  'LASER_CYLINDER',
  'FREE_PLANE',
  'PASS_THROUGH',
  'SUPER_LASER_PLANE',
  'KNIFE_CUT',
  'PRINTER_KNIFE_CUT',
  'LASER_CONVEYOR_FEEDER',
  'CURVE_PROCESS',
  'LASER_CYLINDER_CURVED_SURFACE',
  'LASER_EXTENDER',
  'FLOOR_PLANE',
  'PASSIVE_KNIFE_CUT',
  'ACTIVE_KNIFE_CUT',
  'PRESS_PRINT',
  'DISC_PRESS_CUT',
  'BRUSH_PAINTING',
  'INK_PRINT',
  'SCREEN_PRINT',
  'FREE_COMBINATION',
  'BATCH_PROCESS',
  'CONVEYOR_EXTENSION',
  'RELIEF_PROCESS',
  'KNIFE_COMBINE',
  'HONEYCOMB_PANEL',
  'BATCH_PROCESS_VARIABLES',
  'UV_PRINT',
  'DTF_PRINT',
  'DTG_PRINT',
  'ROTATE_ATTACHMENT',
  'ROLL_MATERIAL',
);
export type ProcessMode = ValueOf<typeof ProcessMode>;

/** How one canvas element is processed. */
export const ProcessingType = nameSet(
  'VECTOR_CUTTING',
  'VECTOR_ENGRAVING',
  'FILL_VECTOR_ENGRAVING',
  'BITMAP_ENGRAVING',
  'KNIFE_CUTTING',
  'ACTIVE_KNIFE_CUT',
  'ACTIVE_PRESS',
  'ACTIVE_PRESS_FILL',
  'ACTIVE_DISC_PRESS',
  'BRUSH_PAINTING_LINE',
  'BRUSH_PAINTING_BLOCK',
  'INK_PRINT',
  'RELIEF',
  'INTAGLIO',
  'NUM_CTRL_CLEAN',
  'LINE_HOT_PEN',
  'FILL_HOT_PEN',
  'COLOR_ENGRAVE',
  'COLOR_FILL_ENGRAVE',
  'VECTOR_PRINT',
  'BITMAP_PRINT',
  'VELMORA_PRINT',
  'VECTOR_RELIEF_PRINT',
  'BITMAP_RELIEF_PRINT',
  'VECTOR_TEXTURE_PRINT',
  'BITMAP_TEXTURE_PRINT',
  'INNER_THREE_D',
  'INNER_THREE_D_FILL',
  'INNER_BITMAP_ENGRAVING',
  'INNER_THREE_D_POINT_CLOUD',
);
export type ProcessingType = ValueOf<typeof ProcessingType>;

/** A job with an element of one of these types fires the laser. */
export const laserProcessingTypes: readonly ProcessingType[] = [
  'VECTOR_ENGRAVING',
  'FILL_VECTOR_ENGRAVING',
  'BITMAP_ENGRAVING',
  'VECTOR_CUTTING',
  'RELIEF',
];

/** The step of the processing page. */
export const ProcessStep = {
  PREVIEW: 'PREVIEW',
  UPLOAD: 'UPLOAD',
  PROCESSING: 'PROCESSING',
  FINISH: 'Finish',
} as const;
export type ProcessStep = ValueOf<typeof ProcessStep>;

export const ImageType = nameSet('BITMAP', 'VECTOR');
export type ImageType = ValueOf<typeof ImageType>;

/** What the batch template data was opened for. */
export const BatchEntryType = {
  BATCH_PROCESSING: 'BATCH_PROCESSING',
  BATCH_TEMPLATE: 'BATCH_TEMPLATE',
} as const;
export type BatchEntryType = ValueOf<typeof BatchEntryType>;

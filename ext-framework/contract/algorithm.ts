import type { ValueOf } from '@/common/value-set';

/** Function names of the native algorithm kit, passed to its general call `zqmHandle`. */
export const AlgorithmName = {
  GEN_GCODE: 'genGcode',
  IMAGE_CV: 'imageCv',
  DITHER_CV: 'ditherCv',
  SVG_JSON_TO_PNG: 'svgsJsonToPngSync',
  CHECK_BREAK_POINT: 'CheckUnbreakSync',
  PRINT_CUT_JSON: 'printMatch',
  ESTIMATED_TIME: 'GCodeTimeEstimateSync',
  GEN_SURFACE_SYNC: 'GenSurfaceSync',
  LR320_CORRECT_IMAGE: 'LR320CorrectImageJPGSync',
  LR320_MEASURE: 'LR320MeasureOneSpotSync',
  Marrel_NEAR_CAMERA: 'MarrelLocalCorrectImageSync',
  Marrel_NEAR_MEASURE: 'MarrelLocalMeasureOneSpotSync',
  Marrel_FAR_CAMERA: 'MarrelGlobalCorrectImageSync',
  Marrel_FAR_MEASURE: 'MarrelGlobalMeasureOneSpotSync',
  LR320_DETECT_MARK_SYNC: 'DetectMarkSync',
  NQ830_CORRECT_IMAGE: 'NQCorrectImage',
  LR320_COINCIDE_MEASURE: 'lr320AutoFocusSync',
  FULL_IMAGE_DATA: 'FullImageSync',
  GEN_CYL_SURFACE_SYNC: 'GenCylSurfaceSync',
  GENE_UNFOLDED_VIEW_SYNC: 'GenerateUnfoldedViewSync',
} as const;
export type AlgorithmName = ValueOf<typeof AlgorithmName>;

/** The setting type that the kit's time estimate expects for an extension id; other ids have none. */
export const EstimatedTimeId: Readonly<Partial<Record<string, number>>> = {
  Marrel_RULE_ONE: 3,
  Brisel: 2,
  Marrel_RULE_TWO: 1,
  Sablo: 4,
  LR310: 4,
  LR350: 4,
  Fennow: 5,
  Calder: 5,
  CalderPro: 5,
  'CalderPro 2.0': 5,
  SabloMax: 6,
  LR330: 6,
  LR340: 6,
  LR360: 10,
  LR370: 6,
  LR380: 6,
  LR390: 12,
  'LR390-CLASS-4': 12,
  FennowMax: 7,
};

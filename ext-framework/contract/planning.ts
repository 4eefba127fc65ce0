import { nameSet, type ValueOf } from '@/common/value-set';

// Values of the mode data and of an element's processing parameters, named after the fields they fill.

export const FillPlanning = {
  GROUP: 'group',
  SEPARATE: 'separate',
  SMART: 'smart',
  DEFAULT: 'default',
} as const;
export type FillPlanning = ValueOf<typeof FillPlanning>;

export const PathPlanning = { AUTO: 'auto', CUSTOM: 'custom', NO_SUPPORT: 'noSupport' } as const;
export type PathPlanning = ValueOf<typeof PathPlanning>;

export const ScanDirection = { TOP_TO_BOTTOM: 'topToBottom', BOTTOM_TO_TOP: 'bottomToTop' } as const;
export type ScanDirection = ValueOf<typeof ScanDirection>;

/** The `direct` of a process direction. */
export const PathDirection = {
  LEFT_TO_RIGHT: 'leftToRight',
  TOP_TO_BOTTOM: 'topToBottom',
  BOTTOM_TO_TOP: 'bottomToTop',
  GREEDY_TSP_BOTTOM_TO_TOP: 'greedyTspBottomToTop',
  GREEDY_TSP: 'greedyTsp',
} as const;
export type PathDirection = ValueOf<typeof PathDirection>;

export const ProcessPath = { AUTO: 'auto', LAYER: 'layer' } as const;
export type ProcessPath = ValueOf<typeof ProcessPath>;

export const MaterialType = { CUSTOMIZE: 'customize', OFFICIAL: 'official' } as const;
export type MaterialType = ValueOf<typeof MaterialType>;

export const BitmapScanMode = { Z_MODE: 'zMode', ONEWAY: 'oneWay' } as const;
export type BitmapScanMode = ValueOf<typeof BitmapScanMode>;

export const BitmapEngraveMode = { NORMAL: 'normal', DOT: 'dot' } as const;
export type BitmapEngraveMode = ValueOf<typeof BitmapEngraveMode>;

/** `Grayscale` keeps the grey levels; every other value names a dither algorithm. */
export const BitmapMode = {
  Grayscale: 'grayscale',
  ...nameSet('Bayer', 'Stucki', 'Atkinson', 'Jarvis', 'Sierra', 'Floyd'),
} as const;
export type BitmapMode = ValueOf<typeof BitmapMode>;

export const BreakPointMode = { COUNT: 'count', DISTANCE: 'distance' } as const;
export type BreakPointMode = ValueOf<typeof BreakPointMode>;

export const TabType = { NONE: 'None', TAB_DIST: 'TabDist', TAB_NUM: 'TabNum' } as const;
export type TabType = ValueOf<typeof TabType>;

/** The `type` of a manifest element. */
export const GcodeElementType = { VECTOR: 'Vector', BITMAP: 'bitmap' } as const;
export type GcodeElementType = ValueOf<typeof GcodeElementType>;

export const ProcessingLightSource = {
  OFFICIAL: 'official',
  BLUE: 'blue',
  RED: 'red',
  STANDARD: 'standard',
  LARGE: 'large',
  SMALLER: 'smaller',
} as const;
export type ProcessingLightSource = ValueOf<typeof ProcessingLightSource>;

/** A missing value counts as `ROLLER`. */
export const RotaryAttachmentType = { ROLLER: 'roller', CATCH: 'catch' } as const;
export type RotaryAttachmentType = ValueOf<typeof RotaryAttachmentType>;

/** The `mode` of the walk-border parameters. */
export const WalkBorderMode = { OUTLINE: 'outline', RECT: 'rect', SCAN: 'scan' } as const;
export type WalkBorderMode = ValueOf<typeof WalkBorderMode>;

/** Element kinds that a mode's preview may keep. */
export const PreviewFilterKind = nameSet('BITMAP', 'VECTOR_FILL', 'VECTOR');
export type PreviewFilterKind = ValueOf<typeof PreviewFilterKind>;

/** The side to which the job size grows to cover the content. */
export const ExtendDirection = {
  LEFT: 'left',
  RIGHT: 'right',
  TOP: 'top',
  BOTTOM: 'bottom',
  CENTER: 'center',
} as const;
export type ExtendDirection = ValueOf<typeof ExtendDirection>;

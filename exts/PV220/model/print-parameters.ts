import { ownEntry } from '@/common/records';
import { nameSet, type ValueOf } from '@/common/value-set';

// Parameters of a print, as projects hold them.

export const HalftoneType = nameSet('FLOYD_TYPE', 'BLUE_NOISE_TYPE', 'BLUE_FLOYD_TYPE');
export type HalftoneType = ValueOf<typeof HalftoneType>;

const halftones: Readonly<Record<string, HalftoneType>> = {
  ...HalftoneType,
  floydType: 'FLOYD_TYPE',
  blueNoiseType: 'BLUE_NOISE_TYPE',
  blueFloydType: 'BLUE_FLOYD_TYPE',
};
export const readHalftone = (stored: unknown): HalftoneType =>
  ownEntry(halftones, String(stored)) ?? 'FLOYD_TYPE';

/** Where white ink stays as wide as what covers it. */
export const WhiteShrinkReverse = { SPOT_W2: 'spot-W2', NONE: 'none' } as const;

export const PrintDirection = { unidirectional: 0, bidirectional: 1 } as const;
export const CuringDirection = { BIDIRECTIONAL: 0, FORWARD: 1, BACKWARD: 2 } as const;

/** Dots an inch, across and along. */
export const DpiPassMode = {
  DPI7: '360_180',
  DPI8: '360_360',
  DPI9: '360_540',
  DPI10: '360_720',
  DPI11: '360_900',
  DPI12: '360_1080',
  DPI13: '720_180',
  DPI14: '720_360',
  DPI15: '720_540',
  DPI16: '720_720',
  DPI17: '720_900',
  DPI18: '720_1080',
  DPI19: '720_1440',
} as const;

export const PaperSetting = nameSet('NORMAL', 'A3');

/** From the bottom: C the process colours, W white, V gloss. */
export const InkLayerOrder = {
  COLOR: 'C',
  WHITE: 'W',
  GLOSS: 'V',
  WHITE_COLOR: 'WC',
  WHITE_COLOR_GLOSS: 'WCV',
  GLOSS_COLOR_WHITE: 'VCW',
  COLOR_WHITE_COLOR: 'CWC',
  COLOR_WHITE_COLOR_GLOSS: 'CWCV',
  COLOR_WHITE: 'CW',
  WHITE_COLOR_WHITE_COLOR: 'WCWC',
  WHITE_WHITE_COLOR: 'WWC',
} as const;

export const InkModeGroup = {
  NORMAL: 'normal',
  FLUORESCENT: 'fluorescent',
  SPOT_COLOR: 'spotColor',
} as const;

/** The element has its own list of layers. */
export const SPOT_COLOR_MODE = 'SPOT_COLOR_MODE';

export const GlossType = {
  MIRROR_SURFACE: 'mirrorSurface',
  GOLD_STAMPING: 'goldStamping',
  SAND_BLASTING: 'sandBlasting',
  FLUORESCENT_YELLOW: 'fluorescentYellow',
  FLUORESCENT_RED: 'fluorescentRed',
} as const;
export type GlossType = ValueOf<typeof GlossType>;

export const EdgeChamfer = { VERTICAL: 'vertical', ROUND: 'round', CUT: 'cut' } as const;
export type EdgeChamfer = ValueOf<typeof EdgeChamfer>;

/** The slicer's names for them. */
export const chamferCurveType: Readonly<Record<EdgeChamfer, string>> = {
  vertical: 'none',
  round: 'circularArc',
  cut: 'linear',
};

/** The name of the white ink's area for the pictures of a film print. */
export function whiteRangeToken(layer: string | undefined): string {
  const tokens: Record<string, string> = { fill: 'content', full: 'bounds', w1: 'spot-W1' };
  return layer === undefined ? 'content' : (ownEntry(tokens, layer) ?? layer);
}

export const WhiteInkKind = { SINGLE_WHITE: 'W', SOFT_WHITE: 'SW', HARD_WHITE: 'HW' } as const;
export type WhiteInkKind = ValueOf<typeof WhiteInkKind>;

const whiteKinds: Readonly<Record<string, WhiteInkKind>> = {
  ...{ W: 'W', SW: 'SW', HW: 'HW' },
  ...{ singleWhite: 'W', softWhite: 'SW', hardWhite: 'HW' },
};
export const readWhiteKind = (stored: unknown): WhiteInkKind | undefined =>
  ownEntry(whiteKinds, String(stored));

/** Where a roll is cut: at the user's lines, or after each print. */
export const AutoCutMode = { CUSTOM: 'custom', TASK: 'task' } as const;

// Ways of printing an element.

export const printKindByProcessingType: Readonly<Partial<Record<string, PrintKind>>> = {
  BITMAP_RELIEF_PRINT: 'RELIEF_PRINT',
  VECTOR_RELIEF_PRINT: 'RELIEF_PRINT',
  VECTOR_PRINT: 'PLANE_PRINT',
  BITMAP_PRINT: 'PLANE_PRINT',
  VECTOR_TEXTURE_PRINT: 'TEXTURE_PRINT',
  BITMAP_TEXTURE_PRINT: 'TEXTURE_PRINT',
};
export type PrintKind = 'RELIEF_PRINT' | 'PLANE_PRINT' | 'TEXTURE_PRINT';

/** How the canvas exports each kind of print. */
export const canvasExportTypeByPrintKind: Readonly<Record<PrintKind, 'emboss' | 'texture' | 'flat'>> = {
  RELIEF_PRINT: 'emboss',
  TEXTURE_PRINT: 'texture',
  PLANE_PRINT: 'flat',
};

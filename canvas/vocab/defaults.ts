/*
 * Holds the starting values for displays, the viewport and its grid, the selection tools, image
 * adjustment, text and data export. `as const` makes the fields read-only for the type checker but
 * freezes nothing at run time. Spreading one of these objects copies only its top level, so nested
 * ones such as `stroke` stay shared until they are spread too.
 */
import type { DisplayConfig, DisplayStyle } from './display-style';

// These objects are shared and must not be changed. For other values, merge them into a copy.

export const defaultDisplayStyle = {
  fill: { paintType: 'color', visible: false, color: 0, alpha: 1 },
  stroke: {
    paintType: 'color',
    visible: true,
    color: 0,
    alpha: 1,
    width: 1,
    cap: 'butt',
    join: 'miter',
    miterLimit: 4,
    alignment: 0.5,
  },
} as const satisfies DisplayStyle;

/**
 * `satisfies` checks `viewType` against `ViewType`, so a misspelt name doesn't compile.
 * `lineColor`, `fillColor` and `skipLayerColor` have no default and read as undefined.
 */
export const defaultDisplayConfig = {
  hoverColor: 0x04fffd,
  originLayerData: {},
  viewType: 'laser',
} as const satisfies DisplayConfig;

/** Lengths are in millimetres. Ratios are fractions of the screen. */
export const defaultViewportConfig = {
  worldWidth: 388,
  worldHeight: 300,
  minScale: 0.25,
  maxScale: 10,
  fitOffsetRatio: 0.1,
  focusOffsetRatio: 0.5,
  backgroundColor: 0xffffff,
  backgroundAlpha: 1,
  outlineNative: true,
  outlineWidth: 1,
  outlineColor: 0x36ad6a,
  outlineAlpha: 0.5,
} as const;

/** The colour around the work area. */
export const canvasBackgroundColor = 0xe7e9ed;

/**
 * 100 / 10 = 10, so with a common start each line of the second grid falls on every tenth line of
 * the first. This holds only while `cellSize2` is a multiple of `cellSize`.
 */
export const defaultGridConfig = {
  cellSize: 10,
  lineNative: true,
  lineWidth: 1,
  lineColor: 0,
  lineAlpha: 0.3,
  cellSize2: 100,
  lineNative2: true,
  lineWidth2: 1,
  lineColor2: 0,
  lineAlpha2: 0.8,
} as const;

export const defaultSelectorStyle = { fillColor: 0x000ccc, fillAlpha: 0.2, active: true } as const;

export const defaultCutterAreaStyle = {
  fillColor: 0x000ccc,
  fillAlpha: 0.2,
  buttonWidth: 30,
  buttonHeight: 27,
} as const;

export const defaultPointerInteraction = {
  multiSelect: { enabled: true },
  groupSelect: { enabled: true },
  hoverEnabled: true,
  lockSelectEnabled: false,
} as const;

export const defaultTransformerConfig = {
  rotateEnabled: true,
  boxRotationEnabled: false,
  group: [],
  wireframeStyle: { thickness: 1, color: 0 },
  elementMinWidth: 1,
  handleEnabled: true,
  wireframeEnabled: true,
  outWireframeEnabled: true,
  enableDBClick: true,
} as const;

/**
 * `SHARPNESS` starts at 50, so a test for untouched settings has to compare with this object, not
 * with zero.
 */
export const defaultImageAdjust = {
  SHARPNESS: 50,
  BRIGHTNESS: 0,
  CONTRAST: 0,
  SATURATION: 0,
  TEMPERATURE: 0,
  TONE: 0,
  GRAY_VALUE: [0, 255],
  COLOR_INVERTED: false,
  IS_GRAY: false,
  AUTO_STRENGTH: 0,
} as const;

export const defaultText = 'HELLO';

export const defaultTextStyle = {
  fontSize: 72,
  fontFamily: 'Lato',
  fontSubfamily: 'Regular',
  fontSource: 'build-in',
  letterSpacing: 0,
  leading: 0,
  align: 'center',
  curveX: 56,
  curveY: 0,
  isUppercase: false,
  isWeld: false,
} as const;

/**
 * A shallow merge with `{ pathOptions: { keepCurve: true } }` replaces the whole inner object, and
 * `optimizePathInterpolation` becomes undefined instead of false.
 */
export const defaultCanvasDataOptions = {
  vectorScaleNum: 10,
  imageData: true,
  path: true,
  pathOptions: { keepCurve: false, optimizePathInterpolation: false },
  vectorAsNoFill: false,
  exportVectorPathWhenFill: false,
  excludeOutSide: true,
  clearSelected: true,
  autoEndEditMode: true,
  trimImage: true,
} as const;

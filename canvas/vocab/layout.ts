/*
 * Names the choices for fitting, aligning and addressing parts of the canvas. `ViewportAlignMode`
 * spells out its keys because a value such as "top-left" differs from its key; the other sets are
 * plain lists of names.
 */
import { nameSet, type ValueOf } from '@/common/value-set';

/** How the viewport fits the world into the screen; "auto" and unknown values act as "center". */
export const ViewportAlignMode = {
  CENTER: 'center',
  TOP_LEFT: 'top-left',
  AUTO: 'auto',
  WIDTH: 'width',
  HEIGHT: 'height',
} as const;
export type ViewportAlignMode = ValueOf<typeof ViewportAlignMode>;

export const HorizontalAlign = nameSet('left', 'center', 'right');
export type HorizontalAlign = ValueOf<typeof HorizontalAlign>;

/**
 * The middle is "center" here, while a 2D context's `textBaseline` calls it "middle", so the value
 * can't be passed there unchanged.
 */
export const VerticalAlign = nameSet('top', 'center', 'bottom');
export type VerticalAlign = ValueOf<typeof VerticalAlign>;

export const CornerName = nameSet('topLeft', 'topRight', 'bottomLeft', 'bottomRight');
export type CornerName = ValueOf<typeof CornerName>;

export const DisplayQueryScope = nameSet('all', 'specified', 'selected');
export type DisplayQueryScope = ValueOf<typeof DisplayQueryScope>;

export const TargetContainer = nameSet('viewport', 'tempLayer');
export type TargetContainer = ValueOf<typeof TargetContainer>;

export const LayerScope = nameSet('displayLayer', 'tempLayer');
export type LayerScope = ValueOf<typeof LayerScope>;

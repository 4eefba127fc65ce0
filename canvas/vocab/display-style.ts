import type { GradientType, PaintType, ViewType } from './display-types';

export interface GradientStop {
  /** 24-bit RGB. */
  color: number;
  alpha: number;
  /** 0 to 1. */
  offset: number;
}

/** Lengths and positions are fractions of the box that the gradient covers. */
export interface Gradient {
  type?: GradientType;
  stops: GradientStop[];
  /** In degrees: the direction of a linear gradient, or the rotation of a radial one. */
  angle?: number;
  /** Linear only. */
  length?: number;
  cx?: number;
  cy?: number;
  /** Radial only. */
  r?: number;
  ry?: number;
}

export interface Paint {
  paintType: PaintType;
  visible: boolean;
  /** 24-bit RGB. */
  color: number;
  alpha: number;
  gradient?: Gradient;
}

export interface StrokePaint extends Paint {
  /** Points, 72 to the inch. */
  width: number;
  cap: CanvasLineCap;
  join: CanvasLineJoin;
  miterLimit: number;
  /** 0 is inside of the outline, 0.5 is centred on it, and 1 is outside. */
  alignment: number;
}

/** The fill and stroke of a display in the print view. */
export interface DisplayStyle {
  fill?: Paint;
  stroke?: StrokePaint;
  /** Set by the host. Removed as soon as the style is changed. */
  refId?: string;
}

/** Any part of a style, as a record may have it. */
export type DisplayStylePatch = {
  fill?: Partial<Paint>;
  stroke?: Partial<StrokePaint>;
  refId?: string;
  /** "replace" drops the old style. By default both are merged. */
  _setStyleMode?: string;
};

/** The settings with which vector displays are drawn. The canvas gives the same ones to all. */
export interface DisplayConfig {
  viewType?: ViewType;
  /** The colour of the outline under the pointer. */
  hoverColor?: number;
  originLayerData?: Record<string, unknown>;
  /** Colours of the laser view for displays without a layer. */
  lineColor?: number;
  fillColor?: number;
  skipLayerColor?: boolean;
}

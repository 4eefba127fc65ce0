import type { GradientType, PaintType, ViewType } from './display-types';

export interface GradientStop {
  /** 24-bit RGB. */
  color: number;
  alpha: number;
  /** 0 to 1. */
  offset: number;
}

/** Lengths and positions are shares of the box that the gradient spans. */
export interface Gradient {
  type?: GradientType;
  stops: GradientStop[];
  /** Degrees: the direction of a linear gradient, the turn of a radial one. */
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
  /** 0 inside the outline, 0.5 centred on it, 1 outside. */
  alignment: number;
}

/** How the print view paints a display. */
export interface DisplayStyle {
  fill?: Paint;
  stroke?: StrokePaint;
  /** Set by the host; lost as soon as the style differs from the one that it came with. */
  refId?: string;
}

/** What a record may say about a style: any part of it. */
export type DisplayStylePatch = {
  fill?: Partial<Paint>;
  stroke?: Partial<StrokePaint>;
  refId?: string;
  /** "replace" drops the old style, which is merged with the new one otherwise. */
  _setStyleMode?: string;
};

/** How a vector display shows itself; the canvas hands the same one to all. */
export interface DisplayConfig {
  viewType?: ViewType;
  /** Outline of a display under the pointer. */
  hoverColor?: number;
  originLayerData?: Record<string, unknown>;
  /** Colours of the laser view for displays without a layer. */
  lineColor?: number;
  fillColor?: number;
  skipLayerColor?: boolean;
}

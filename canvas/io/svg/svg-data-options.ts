import type { Container } from 'pixi.js';
import type { SvgElementRecord } from './svg-writer';

/** How displays are converted to elements. */
export interface SvgDataOptions {
  /** The container whose coordinates are used. By default these are the stage's. */
  relativeObj?: Container;
  /** Receives the gradients and masks to which elements refer. */
  defsChildren?: SvgElementRecord[];
  /** The number of decimals in transforms and points. */
  fractionPrecision?: number;
  /** In the laser view: "as-fill" fills everything, "as-is" only what is filled there. */
  fillStrokeExportMode?: 'as-is' | 'as-fill';
  /** Gives filled shapes an outline, too, so that parts thinner than a pixel are visible. */
  fillAlwaysAddStroke?: boolean;
  /** Uses one element for fill and stroke, if possible. */
  tryMergeFillAndStroke?: boolean;
  /** Replaces curves by lines if the stroke is wider than the whole path. Some programs draw such curves badly. */
  convertStrokeOversizePath?: boolean;
}

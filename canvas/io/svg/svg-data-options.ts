import type { Container } from 'pixi.js';
import type { SvgElementRecord } from './svg-writer';

/** How displays become elements. */
export interface SvgDataOptions {
  /** In whose coordinates they are written; the stage's without it. */
  relativeObj?: Container;
  /** Takes the gradients and masks that elements name. */
  defsChildren?: SvgElementRecord[];
  /** Digits of transforms and points. */
  fractionPrecision?: number;
  /** In the laser view: everything filled, or what is filled there. */
  fillStrokeExportMode?: 'as-is' | 'as-fill';
  /** Filled shapes have an outline too: what is thinner than a pixel shows. */
  fillAlwaysAddStroke?: boolean;
  /** One element for both paints, where that is possible. */
  tryMergeFillAndStroke?: boolean;
  /** Lines in place of curves under strokes that are wider than the whole path, which some programs draw badly. */
  convertStrokeOversizePath?: boolean;
}

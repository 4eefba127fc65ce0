/*
 * Turns a choice of area, size and look into the settings for writing displays as SVG, adding
 * style rules for a single colour if a tint is set.
 */
import type { Display } from '../../displays/display';
import type { Rect } from '../../geometry/types';
import type { SvgGenerationOptions } from '../svg/svg-generation';
import { type Look, toHex } from './stage';

/** The part of the world that a picture shows, and its size. */
export interface Painting {
  area: Rect;
  scale: number;
  padding: number;
  /**
   * Only sets `recurseDrawGroup`; the fill and stroke settings below stay the same either way.
   */
  withStroke: boolean;
  look: Look;
}

/** Gives the same colour to everything that has one. */
const tintRules = (color: string) => [
  `[stroke="none"]:not([fill="none"]) { fill: ${color} }`,
  `[fill="none"]:not([stroke="none"]) { stroke: ${color} }`,
  `[path-stroke="true"] { fill: ${color}; stroke: ${color} }`,
];

export function svgOptions(
  displays: readonly Display[],
  { area, scale, padding, withStroke, look: { showHidden, tintColor } }: Painting,
): SvgGenerationOptions {
  // With `original` and no `sizeFit`, pictures keep their own pixel size whatever `scale` is. Only
  // an undefined `tintColor` leaves colours alone, so 0 still tints.
  return {
    query: displays,
    excludeHidden: !showHidden,
    autoEndEditMode: false,
    unit: 'px',
    frame: { box: area, scale, padding },
    bitmapExtra: { enabled: true, sizeMode: 'original' },
    getDataOptions: {
      fillStrokeExportMode: 'as-is',
      fillAlwaysAddStroke: true,
      tryMergeFillAndStroke: false,
      convertStrokeOversizePath: true,
    },
    recurseDrawGroup: withStroke,
    styleChildren: tintColor === undefined ? undefined : tintRules(toHex(tintColor)),
  };
}

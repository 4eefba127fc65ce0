import type { ImageSource } from './bitmap/image-source';

/** The SVG element for a display's outline, without its transform and colours. */
export interface SvgShape {
  tag: string;
  /** Pictures are converted to text when the SVG is written. */
  attrs: Record<string, string | number | ImageSource>;
  /** A scale for the element, applied before the display's own transform. */
  scale?: number;
}

export interface SvgShapeOptions {
  /** The number of decimals in coordinates. */
  fractionPrecision?: number;
}

const NUMBER = /[-+]?(?:\d*\.\d+|\d+\.?)(?:e[-+]?\d+)?/gi;

/** The coordinates of an SVG polygon or polyline, as one list. Compact files leave out separators where they can. */
export function readSvgPoints(element: Element): number[] {
  return (element.getAttribute('points') ?? '').match(NUMBER)?.map(Number) ?? [];
}

import type { ImageSource } from './bitmap/image-source';

/** The SVG element that draws a display's outline, without its transform and its paints. */
export interface SvgShape {
  tag: string;
  /** Pictures become text when they are written. */
  attrs: Record<string, string | number | ImageSource>;
  /** What the element has to be enlarged by, before the display's own transform. */
  scale?: number;
}

export interface SvgShapeOptions {
  /** Decimals of coordinates. */
  fractionPrecision?: number;
}

const NUMBER = /[-+]?(?:\d*\.\d+|\d+\.?)(?:e[-+]?\d+)?/gi;

/** The coordinates of an SVG polygon or polyline, as one list. Small files leave out what needn't separate them. */
export function readSvgPoints(element: Element): number[] {
  return (element.getAttribute('points') ?? '').match(NUMBER)?.map(Number) ?? [];
}

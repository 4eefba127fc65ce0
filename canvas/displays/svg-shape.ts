/** The SVG element that draws a display's outline, without its transform and its paints. */
export interface SvgShape {
  tag: string;
  attrs: Record<string, string | number>;
  /** What the element has to be enlarged by, before the display's own transform. */
  scale?: number;
}

export interface SvgShapeOptions {
  /** Decimals of coordinates. */
  fractionPrecision?: number;
}

/** The coordinates of an SVG polygon or polyline, as one list. */
export function readSvgPoints(element: Element): number[] {
  const text = (element.getAttribute('points') ?? '').replaceAll(',', ' ').trim();
  return text === '' ? [] : text.split(/\s+/).map(Number);
}

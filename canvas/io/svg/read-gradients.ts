import { IDENTITY, matrixOf } from '../../geometry/matrix';
import type { Matrix, Rect } from '../../geometry/types';
import type { Gradient, GradientStop } from '../../vocab/display-style';
import { readHref } from './clean-svg';
import { readCssColor } from './css-colors';
import { linearGradientRecord, radialGradientRecord } from './gradient-records';

/** A gradient can inherit from another one, and so on. No drawing needs a longer chain. */
const LONGEST_CHAIN = 16;

/** The place of a painted element. */
export interface PaintedArea {
  /** In the element's coordinates, as measured by the browser. */
  elementBox: Rect;
  /** Leads from the element's coordinates to the display's. */
  toDisplay: Matrix;
  /** The display's own box. */
  displayBox: Rect;
}

/** A number, or a percentage as a fraction of 1. */
export function svgLengthFraction(text: string): number {
  const value = Number.parseFloat(text);
  return text.includes('%') ? value / 100 : value;
}

/** The gradient in the canvas's form. Undefined if the element is no gradient, or has no colours. */
export function resolveGradientElement(gradient: Element, area: PaintedArea): Gradient | undefined {
  const chain = templatesOf(gradient);
  const stops = readGradientStops(chain.find((element) => element.querySelector('stop')) ?? gradient);
  if (stops.length === 0) return undefined;
  const attribute = (name: string, fallback = '') =>
    chain.find((element) => element.hasAttribute(name))?.getAttribute(name) ?? fallback;
  const isOnPage = attribute('gradientUnits') === 'userSpaceOnUse';
  const length = (name: string, fallback: string): number => {
    const kind = gradient.localName;
    const owner = chain.find((element) => element.localName === kind && element.hasAttribute(name));
    if (!isOnPage) return svgLengthFraction(owner?.getAttribute(name) ?? fallback);
    const lengths = (owner ?? gradient) as unknown as Record<string, SVGAnimatedLength>;
    return lengths[name]!.baseVal.value;
  };
  const { x, y, width, height } = area.elementBox;
  const toElement = isOnPage ? IDENTITY : { a: width, b: 0, c: 0, d: height, tx: x, ty: y };
  const matrix = matrixOf(gradientTransform(chain), toElement, area.toDisplay);
  if (gradient.localName === 'linearGradient') {
    const axis = {
      x1: length('x1', '0'),
      y1: length('y1', '0'),
      x2: length('x2', '1'),
      y2: length('y2', '0'),
    };
    return linearGradientRecord(axis, matrix, area.displayBox, stops);
  }
  const circle = { cx: length('cx', '0.5'), cy: length('cy', '0.5'), r: length('r', '0.5') };
  return radialGradientRecord(circle, matrix, area.displayBox, stops);
}

export const isGradientElement = (element: Element | null | undefined): element is Element =>
  element?.localName === 'linearGradient' || element?.localName === 'radialGradient';

/** The gradient and those from which it inherits, nearest first. */
function templatesOf(gradient: Element): Element[] {
  const chain: Element[] = [];
  const root = gradient.getRootNode() as ShadowRoot | Document;
  let at: Element | null | undefined = gradient;
  while (isGradientElement(at) && !chain.includes(at) && chain.length < LONGEST_CHAIN) {
    chain.push(at);
    const id = readHref(at).slice(1);
    at = id ? root.querySelector(`[id="${CSS.escape(id)}"]`) : undefined;
  }
  return chain;
}

function gradientTransform(chain: Element[]): Matrix {
  const owner = chain.find((element) => element.hasAttribute('gradientTransform')) as
    | SVGGradientElement
    | undefined;
  const matrix = owner?.gradientTransform.baseVal.consolidate()?.matrix;
  return matrix ? toMatrix(matrix) : IDENTITY;
}

export const toMatrix = ({ a, b, c, d, e, f }: SVGMatrix | DOMMatrix): Matrix => ({
  a,
  b,
  c,
  d,
  tx: e,
  ty: f,
});

export function readGradientStops(gradient: Element): GradientStop[] {
  let last = 0;
  return [...gradient.querySelectorAll('stop')].map((stop) => {
    const style = getComputedStyle(stop);
    const { color, alpha } = readCssColor(style.stopColor) ?? { color: 0, alpha: 1 };
    // Each offset is at least as large as the one before.
    last = Math.min(1, Math.max(last, stop.offset.baseVal || 0));
    return { offset: last, color, alpha: alpha * Number.parseFloat(style.stopOpacity || '1') };
  });
}

import { Container } from 'pixi.js';
import { isRecord } from '@/common/records';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { isImageDataURL } from '../../displays/bitmap/image-conversion';
import { CircleDisplay } from '../../displays/circle-display';
import { LineDisplay } from '../../displays/line-display';
import { CurvePathDisplay, PathDisplay } from '../../displays/path-display';
import { RectDisplay } from '../../displays/rect-display';
import { readSvgPoints } from '../../displays/svg-shape';
import type { FillRule } from '../../geometry/fill-rule';
import { readHref } from './clean-svg';

/** How the display for an element is made, and how it takes over the element's geometry. */
interface ElementKind {
  /** Undefined if the canvas can't show the element. */
  create(element: never, style: CSSStyleDeclaration): Container | undefined;
  embed?(display: never, element: never, style: CSSStyleDeclaration): void;
}

const kind = <E extends Element, D extends Container>(
  create: (element: E, style: CSSStyleDeclaration) => D | undefined,
  embed?: (display: D, element: E, style: CSSStyleDeclaration) => void,
): ElementKind => ({ create, embed });

const fillRuleOf = (style: CSSStyleDeclaration) => style.fillRule as FillRule;
const group = kind(() => new Container());

const polyline = kind<SVGPolylineElement, LineDisplay | PathDisplay>(
  (element) => (readSvgPoints(element).length === 4 ? new LineDisplay() : new PathDisplay()),
  (display, element, style) => {
    if (display instanceof LineDisplay) display.embedPolyline(element);
    else display.embedPoly(element, fillRuleOf(style));
  },
);

/** Whether a side is 0. SVG doesn't draw such a box or ellipse, not even as a line. */
const isFlat = (...sides: SVGAnimatedLength[]) => sides.some(({ baseVal }) => !(baseVal.value > 0));

const rect = kind<SVGRectElement, RectDisplay | PathDisplay>(
  (element, style) => {
    if (isFlat(element.width, element.height)) return undefined;
    const { rx, ry } = readRectRadii(element, style);
    return rx === ry ? new RectDisplay() : new PathDisplay();
  },
  (display, element, style) => {
    const { rx, ry } = readRectRadii(element, style);
    if (display instanceof RectDisplay) display.embedRect(element, { r: rx });
    else display.embedRect(element, { rx, ry, fillRule: fillRuleOf(style) });
  },
);

/** By the element's local name. Other elements are left out, with everything inside of them. */
export const ELEMENT_KINDS: Readonly<Record<string, ElementKind>> = {
  svg: group,
  g: group,
  a: group,
  switch: group,
  text: group,
  path: kind<SVGPathElement, PathDisplay>(createPath, (display, element, style) => {
    display.embedPath(element, fillRuleOf(style));
  }),
  rect,
  circle: kind<SVGCircleElement, CircleDisplay>(
    () => new CircleDisplay(),
    (display, element) => display.embedCircle(element),
  ),
  ellipse: kind<SVGEllipseElement, CircleDisplay>(
    ({ rx, ry }) => (isFlat(rx, ry) ? undefined : new CircleDisplay()),
    (display, element) => display.embedEllipse(element),
  ),
  line: kind<SVGLineElement, LineDisplay>(
    () => new LineDisplay(),
    (display, element) => display.embedLine(element),
  ),
  polyline,
  polygon: kind<SVGPolygonElement, PathDisplay>(
    () => new PathDisplay(),
    (display, element, style) => display.embedPoly(element, fillRuleOf(style)),
  ),
  image: kind<SVGImageElement, BitmapDisplay>((element) => {
    const address = readHref(element);
    return isImageDataURL(address)
      ? new BitmapDisplay(address.replace(/^data:img\//, 'data:image/'))
      : undefined;
  }),
};

/** A drawing may have settings for how finely its curves are cut into lines. */
function createPath(element: SVGPathElement): PathDisplay {
  const setting = outermost(element).dataset.curveSetting;
  if (setting === undefined) return new PathDisplay();
  try {
    const curveSetting: unknown = JSON.parse(setting);
    if (isRecord(curveSetting)) return new CurvePathDisplay({ curveSetting });
  } catch {
    // Unreadable settings are ignored.
  }
  return new CurvePathDisplay();
}

function outermost(element: SVGElement): SVGElement {
  let svg = element;
  while (svg.ownerSVGElement) svg = svg.ownerSVGElement;
  return svg;
}

/**
 * The radii of a rectangle's corners. If one is missing, it is the same as the other. Neither is larger than half the side.
 */
export function readRectRadii(
  element: SVGRectElement,
  style: CSSStyleDeclaration,
): { rx: number; ry: number } {
  const radius = (name: 'rx' | 'ry') => {
    const value = Number.parseFloat(style[name]);
    if (!(value >= 0)) return undefined;
    // A percentage is one of the whole drawing, not of the rectangle.
    return style[name].endsWith('%') ? element[name].baseVal.value : value;
  };
  const sides = { x: element.width.baseVal.value, y: element.height.baseVal.value };
  const own = { x: radius('rx'), y: radius('ry') };
  const rx = own.x ?? own.y ?? 0;
  const ry = own.y ?? own.x ?? 0;
  if (rx === 0 || ry === 0) return { rx: 0, ry: 0 };
  return { rx: Math.min(rx, sides.x / 2), ry: Math.min(ry, sides.y / 2) };
}

import { uuid } from '@/common/ids';
import { readUrlId } from './clean-svg';
import { svgLengthFraction } from './read-gradients';
import { elementBox } from './view-boxes';

const SHAPES = 'path, rect, circle, ellipse, polyline, polygon';
const UNSEEN = 'defs, clipPath, mask, symbol, pattern';
/** Attributes that apply to a shape as well as to the picture in it. */
const SHARED = ['transform', 'style', 'class', 'opacity', 'clip-path', 'mask'];
/**
 * Patterns with more elements are skipped: each shape gets a copy, and thousands of copies with thousands of elements would
 * take forever.
 */
const MOST_PARTS = 20;
/** As a fraction of a shape's side. */
const SLACK = 0.001;

/**
 * Some editors write a photo as a shape that is filled with it. The canvas has no such fill, so the photo itself is put
 * there, clipped to the shape's outline. The drawing has to be part of a page.
 */
export function placeFillingPictures(svg: SVGSVGElement): void {
  const pictures = [...svg.querySelectorAll('pattern')].filter(isPicture);
  if (pictures.length === 0) return;
  const patterns = new Map(pictures.map((pattern) => [pattern.id, pattern]));
  for (const shape of svg.querySelectorAll<SVGGeometryElement>(SHAPES)) {
    const pattern = patterns.get(readUrlId(getComputedStyle(shape).fill) ?? '');
    if (!pattern || shape.closest(UNSEEN)) continue;
    const matrix = contentMatrix(pattern, shape.getBBox());
    if (!matrix) continue;
    shape.before(pictureIn(shape, pattern, matrix));
    shape.style.fill = 'none';
  }
}

const isPicture = (pattern: Element) =>
  pattern.querySelector('image') !== null && pattern.querySelectorAll('*').length <= MOST_PARTS;

/** The matrix from the pattern to the shape. Undefined if the pattern would have to be repeated. */
function contentMatrix(pattern: SVGPatternElement, { x, y, width, height }: DOMRect): string | undefined {
  const isShare = ({ baseVal }: SVGAnimatedEnumeration) =>
    baseVal === SVGUnitTypes.SVG_UNIT_TYPE_OBJECTBOUNDINGBOX;
  const share = (name: string) => svgLengthFraction(pattern.getAttribute(name) ?? '0');
  const tile = isShare(pattern.patternUnits)
    ? {
        x: x + share('x') * width,
        y: y + share('y') * height,
        width: share('width') * width,
        height: share('height') * height,
      }
    : elementBox(pattern);
  const covers = (start: number, length: number, from: number, side: number) =>
    start - from < SLACK * side && from + side - start - length < SLACK * side;
  const isWhole = covers(tile.x, tile.width, x, width) && covers(tile.y, tile.height, y, height);
  if (!isWhole || pattern.hasAttribute('patternTransform') || pattern.hasAttribute('viewBox'))
    return undefined;
  const [across, down] = isShare(pattern.patternContentUnits) ? [width, height] : [1, 1];
  return `matrix(${across} 0 0 ${down} ${tile.x} ${tile.y})`;
}

function pictureIn(shape: SVGGeometryElement, pattern: Element, matrix: string): Element {
  const outline = shape.cloneNode() as Element;
  for (const name of ['id', ...SHARED]) outline.removeAttribute(name);
  const { fillOpacity: opacity, fillRule } = getComputedStyle(shape);
  outline.setAttribute('clip-rule', fillRule);
  const clip = createElement('clipPath', { id: `outline-${uuid()}` }, [outline]);
  const content = Array.from(pattern.children, (child) => child.cloneNode(true));
  const picture = createElement('g', { transform: matrix }, content);
  const shared = Object.fromEntries(SHARED.map((name) => [name, shape.getAttribute(name)]));
  return createElement('g', shared, [
    clip,
    createElement('g', { opacity, 'clip-path': `url(#${clip.id})` }, [picture]),
  ]);
}

function createElement(name: string, attributes: Record<string, string | null>, children: Node[]): Element {
  const element = document.createElementNS('http://www.w3.org/2000/svg', name);
  for (const [key, value] of Object.entries(attributes)) if (value !== null) element.setAttribute(key, value);
  element.append(...children);
  return element;
}

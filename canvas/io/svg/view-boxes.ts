import { IDENTITY } from '../../geometry/matrix';
import type { Matrix, Rect, Size } from '../../geometry/types';

/** The matrix that places content with a size of its own by `preserveAspectRatio`. */
function fitIntoBox(
  content: Rect,
  box: Rect,
  { align, meetOrSlice }: Pick<SVGPreserveAspectRatio, 'align' | 'meetOrSlice'>,
): Matrix {
  let scaleX = box.width / content.width;
  let scaleY = box.height / content.height;
  if (align !== SVGPreserveAspectRatio.SVG_PRESERVEASPECTRATIO_NONE) {
    const isSlice = meetOrSlice === SVGPreserveAspectRatio.SVG_MEETORSLICE_SLICE;
    scaleX = isSlice ? Math.max(scaleX, scaleY) : Math.min(scaleX, scaleY);
    scaleY = scaleX;
  }
  // The nine alignments are numbered row by row, from 2 for xMinYMin. "none" stretches the content to the box.
  const place = Math.max(0, align - SVGPreserveAspectRatio.SVG_PRESERVEASPECTRATIO_XMINYMIN);
  const spareX = ((place % 3) / 2) * (box.width - content.width * scaleX);
  const spareY = (Math.floor(place / 3) / 2) * (box.height - content.height * scaleY);
  return {
    a: scaleX,
    b: 0,
    c: 0,
    d: scaleY,
    tx: box.x + spareX - content.x * scaleX,
    ty: box.y + spareY - content.y * scaleY,
  };
}

type Boxed = SVGSVGElement | SVGImageElement | SVGPatternElement;

export function elementBox({ x, y, width, height }: Boxed): Rect {
  const [left, top, across, down] = [x, y, width, height].map((length) => length.baseVal.value);
  return { x: left!, y: top!, width: across!, height: down! };
}

const MM_PER_INCH = 25.4;
const MM_PER_UNIT: Partial<Record<string, number>> = {
  mm: 1,
  cm: 10,
  in: MM_PER_INCH,
  pt: MM_PER_INCH / 72,
  pc: MM_PER_INCH / 6,
  q: 0.25,
};
/** A CSS pixel in millimetres. */
const MM_PER_PX = MM_PER_INCH / 96;
const LENGTHS = ['width', 'height', 'x', 'y', 'r', 'rx', 'cx', 'cy', 'x1', 'y1', 'x2', 'y2'];

function lengthInMm(text: string | null): number | undefined {
  const [, number, unit = ''] = text?.trim().match(/^([\d.]+(?:e[+-]?\d+)?)\s*([a-z]+)$/i) ?? [];
  const length = Number(number) * (MM_PER_UNIT[unit.toLowerCase()] ?? Number.NaN);
  return length > 0 ? length : undefined;
}

/** Whether a shape has a length in real units. Then plain numbers are CSS pixels. */
const hasRealLengths = (svg: SVGSVGElement): boolean =>
  Array.from(svg.querySelectorAll('*')).some((element) =>
    LENGTHS.some((name) => lengthInMm(element.getAttribute(name)) !== undefined),
  );

/**
 * The matrix that gives a drawing its real size, if its width or height has a real unit. Otherwise one of its units is a
 * millimetre. A drawing without a view box already has its lengths in millimetres, whatever its unit: other formats are
 * converted like this.
 */
export function documentMatrix(svg: SVGSVGElement): Matrix {
  const width = lengthInMm(svg.style.width || svg.getAttribute('width'));
  const height = lengthInMm(svg.style.height || svg.getAttribute('height'));
  const view = svg.hasAttribute('viewBox') ? svg.viewBox.baseVal : undefined;
  if (!view && hasRealLengths(svg)) return { ...IDENTITY, a: MM_PER_PX, d: MM_PER_PX };
  if (!(width || height) || !view?.width || !view.height) return IDENTITY;
  // If only one side is given, the other one follows from the ratio.
  const scale = width ? width / view.width : height! / view.height;
  const box = { x: 0, y: 0, width: width ?? scale * view.width, height: height ?? scale * view.height };
  return fitIntoBox(view, box, svg.preserveAspectRatio.baseVal);
}

/** The matrix from the coordinates inside of a drawing to those of the drawing around it. */
export function innerSvgMatrix(svg: SVGSVGElement): Matrix {
  const box = elementBox(svg);
  const view = svg.hasAttribute('viewBox') ? svg.viewBox.baseVal : undefined;
  if (!view?.width || !view.height) return { a: 1, b: 0, c: 0, d: 1, tx: box.x, ty: box.y };
  return fitIntoBox(view, box, svg.preserveAspectRatio.baseVal);
}

/**
 * The matrix from a picture's pixels to its element. An image without a size is as large as its picture. With only one side,
 * it keeps the picture's ratio.
 */
export function imageMatrix(image: SVGImageElement, { width, height }: Size): Matrix {
  const box = elementBox(image);
  const ratio = width / height;
  const across = box.width || (box.height ? box.height * ratio : width);
  const down = box.height || across / ratio;
  const content = { x: 0, y: 0, width, height };
  return fitIntoBox(content, { ...box, width: across, height: down }, image.preserveAspectRatio.baseVal);
}

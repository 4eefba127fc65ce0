import type { Display } from '../../displays/display';
import type { OutlinedDisplay } from '../../displays/display-paths';
import { scaleAndSkew } from '../../displays/print-stroke';
import type { SvgShape, SvgShapeOptions } from '../../displays/svg-shape';
import type { SignedGraphic } from '../../displays/text/signed-graphic';
import { matrixIn, worldMatrix } from '../../displays/transforms';
import { FillRule } from '../../geometry/fill-rule';
import { invertMatrix, matrixToArray, multiplyMatrices } from '../../geometry/matrix';
import { measureSvgPathBBox, type PathData, parsePathString } from '../../geometry/path-data';
import { withoutTightCurves } from '../../geometry/path-offset';
import type { Matrix } from '../../geometry/types';
import { isGradientPaint } from '../../paint/display-style';
import { DisplayType, ViewType } from '../../vocab/display-types';
import { isComposed } from '../output-displays';
import { type PaintAttributeOptions, svgPaintAttrs } from './paint-attributes';
import type { SvgDataOptions } from './svg-data-options';
import type { SvgElementRecord } from './svg-writer';

type Drawn = OutlinedDisplay & { getSVGShape(options?: SvgShapeOptions): SvgShape; fillRule?: FillRule };

interface KindOfElement {
  /** Writes the display's own shape, with its transform. */
  shape(display: never, options: SvgDataOptions): SvgElementRecord | undefined;
  /** For the print view, where strokes keep their width at any scale. */
  print(display: never, options: SvgDataOptions): SvgElementRecord | undefined;
}

const graphic: KindOfElement = { shape: shapeElement, print: paintedPaths };

const picture: KindOfElement = {
  shape: pictureElement,
  print(display: Drawn, options) {
    const image = pictureElement(display, options);
    if (!display.isFillStyleVisible() && !display.isStrokeStyleVisible()) return group([image]);
    const outline = (display as Drawn & { getOutlinePathData(): PathData }).getOutlinePathData();
    // A faint picture has no outline. A stroke without a path would be drawn as a dot.
    if (outline.commands.length === 0) return group([image]);
    const fillBounds = outline.getCurveBounds();
    return group([image, paintedPaths(display, { ...options, fillBounds }, outline)]);
  },
};

const composed: KindOfElement = { shape: partElements, print: partElements };

const text: KindOfElement = {
  shape(display: SignedGraphic, options) {
    const attrs = { transform: transformOf(display, options) };
    const children = display.computedSVG.map((sign) =>
      shapeElement(sign, { ...options, relativeObj: display }),
    );
    return { tag: 'g', attrs, children };
  },
  print: paintedPaths,
};

const KINDS: Readonly<Record<string, KindOfElement>> = {
  [DisplayType.BITMAP]: picture,
  [DisplayType.TEXT]: text,
};

/** The SVG element for a display. Undefined if the display shows nothing. */
export function displayToSvg(display: Display, options: SvgDataOptions = {}): SvgElementRecord | undefined {
  const kind = isComposed(display) ? composed : (KINDS[display.type] ?? graphic);
  return kind[display.viewType === ViewType.PRINT ? 'print' : 'shape'](display as never, options);
}

const group = (children: (SvgElementRecord | undefined)[]): SvgElementRecord => ({
  tag: 'g',
  children: children.filter((child) => child !== undefined),
});

function partElements(display: Display, options: SvgDataOptions): SvgElementRecord | undefined {
  const parts = isComposed(display) ? display.getOutputElements() : [];
  return parts.length > 0 ? group(parts.map((part) => displayToSvg(part, options))) : undefined;
}

const matrixOfDisplay = (display: Display, { relativeObj }: SvgDataOptions): Matrix =>
  relativeObj ? matrixIn(display, relativeObj) : worldMatrix(display);

const writeMatrix = (matrix: Matrix, { fractionPrecision }: SvgDataOptions): string =>
  `matrix(${matrixToArray(matrix, { fractionPrecision }).join(',')})`;

const transformOf = (display: Display, options: SvgDataOptions) =>
  writeMatrix(matrixOfDisplay(display, options), options);

function shapeElement(display: Drawn, options: SvgDataOptions): SvgElementRecord {
  const { tag, attrs, scale } = display.getSVGShape(options);
  const transform = transformOf(display, options) + (scale ? ` scale(${scale})` : '');
  return { tag, attrs: { transform, ...svgPaintAttrs(display, options), ...attrs } };
}

function pictureElement(display: Drawn, options: SvgDataOptions): SvgElementRecord {
  const { tag, attrs } = display.getSVGShape(options);
  const transform = transformOf(display, options);
  // The stored picture may have fewer pixels than the original, and a slightly different ratio.
  const own = { fill: 'none', preserveAspectRatio: 'none', 'vyx:image': true };
  return { tag, attrs: { transform, ...attrs, ...own } };
}

/** The display's fill and stroke. They share one path if that looks the same, else each gets its own. */
function paintedPaths(
  display: Drawn,
  options: PaintAttributeOptions,
  outline: PathData = display.toPathData(),
): SvgElementRecord | undefined {
  const { fill, stroke } = display.displayStyle ?? {};
  const hasGradient = isGradientPaint(fill) || isGradientPaint(stroke);
  // The mask that keeps a stroke outside of the path would also hide the fill.
  const isOutside = stroke?.alignment === 1 && display.isStrokeStyleVisible() && display.isFillStyleVisible();
  const rule = display.fillRule === FillRule.EVENODD ? { 'fill-rule': FillRule.EVENODD } : {};
  const matrix = matrixOfDisplay(display, options);
  // Closes contours whose ends meet. The canvas strokes a corner there, too.
  const closed = display.isStrokeStyleVisible() ? outline.clone().closeMeetingEnds() : outline;
  if (options.tryMergeFillAndStroke && !hasGradient && !isOutside) {
    const d = closed.clone().transform(matrix).toString();
    const attributes = svgPaintAttrs(display, { ...options, pathForStrokeMask: d });
    return { tag: 'path', attrs: { d: strokablePath(d, attributes, options), ...attributes, ...rule } };
  }

  // Strokes keep their width on a scaled display. So the scale is written into the path, and the element's transform only
  // moves and turns it.
  const frame = scaleAndSkew(matrix);
  const strokePath = closed.clone().transform(frame);
  if (isGradientPaint(stroke)) strokePath.convertZeroSizePath();
  const strokeText = strokePath.toString();
  const strokeBounds = measureSvgPathBBox(strokeText);
  const attributes = svgPaintAttrs(display, { ...options, pathForStrokeMask: strokeText, strokeBounds });
  const { fill: fillValue, 'fill-opacity': fillOpacity, ...strokeAttributes } = attributes;
  const paths: SvgElementRecord[] = [];
  if (!display.hasVisiblePaintArea() || display.isFillStyleVisible()) {
    const transform = writeMatrix(matrix, options);
    const paint = { fill: fillValue, 'fill-opacity': fillOpacity };
    paths.push({
      tag: 'path',
      attrs: { class: 'fill-path', d: outline.toString(), transform, ...paint, ...rule },
    });
  }
  if (display.isStrokeStyleVisible()) {
    const transform = writeMatrix(multiplyMatrices(matrix, invertMatrix(frame)), options);
    const d = strokablePath(strokeText, attributes, options);
    const attrs = { class: 'stroke-path', d, transform, ...strokeAttributes, fill: 'none', ...rule };
    paths.push({ tag: 'path', attrs });
  }
  return paths.length > 1 ? group(paths) : paths[0];
}

function strokablePath(
  d: string,
  { 'stroke-width': width }: Record<string, unknown>,
  { convertStrokeOversizePath }: SvgDataOptions,
): string {
  const isAsked = convertStrokeOversizePath !== false && width !== undefined;
  return isAsked ? linearizeOversizeStroke(d, Number(width)) : d;
}

export function linearizeOversizeStroke(d: string, strokeWidth: number): string {
  const path = parsePathString(d);
  const { width, height } = path.getCurveBounds();
  if (strokeWidth > width || strokeWidth > height) return path.convertToLines().toString();
  // Some contours may still be that small, such as the dot of a letter.
  const line = withoutTightCurves(path, strokeWidth);
  return line === path ? d : line.toString();
}

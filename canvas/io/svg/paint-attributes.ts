/*
 * Turns a display's fill and stroke into SVG attributes. Print displays get their real paints,
 * while other view types get only their layer colour. Gradients and masks can't be written as
 * attributes, so they are pushed to the caller's `defsChildren` and the attribute refers to them
 * by id. The caller therefore has to pass that list and write it into the same document. The ids
 * are built from the display's id, which must be unique there.
 */
import type { Display } from '../../displays/display';
import type { FillRule } from '../../geometry/fill-rule';
import { measureSvgPathBBox } from '../../geometry/path-data';
import type { Rect, Size } from '../../geometry/types';
import { isGradientPaint, isStrokePaintVisible } from '../../paint/display-style';
import { MM_PER_PT } from '../../vocab/constants';
import type { Gradient, GradientStop, Paint, StrokePaint } from '../../vocab/display-style';
import { ViewType } from '../../vocab/display-types';
import { LayerColorUtil } from './css-colors';
import type { SvgDataOptions } from './svg-data-options';
import type { SvgElementRecord } from './svg-writer';

type Attributes = Record<string, unknown>;

/** Attributes with these values are left out. */
const SVG_DEFAULT_PAINT_ATTRS: Readonly<Attributes> = {
  'fill-opacity': 1,
  'stroke-opacity': 1,
  'stroke-width': 1,
  'stroke-linecap': 'butt',
  'stroke-linejoin': 'miter',
  'stroke-miterlimit': 4,
};

export interface PaintAttributeOptions extends SvgDataOptions {
  /** The outline as it is written. It is needed for the mask of a stroke on one side. */
  pathForStrokeMask?: string;
  /** The areas of the gradients, if they aren't the display's own box. */
  fillBounds?: Size;
  strokeBounds?: Rect;
}

/** The attributes for a display's fill and stroke, or for its layer. Gradients and masks are added to the definitions. */
export function svgPaintAttrs(display: Display, options: PaintAttributeOptions = {}): Attributes {
  const isPrint = display.viewType === ViewType.PRINT;
  const attributes = isPrint ? printAttributes(display, options) : laserAttributes(display, options);
  const { mask, ...others } = attributes;
  return { ...others, 'data-view-type': display.viewType, ...(mask ? { mask } : {}) };
}

/**
 * Without `pathForStrokeMask`, a stroke on one side is written centred and at its plain width, and
 * only the data attributes tell its alignment.
 */
function printAttributes(display: Display, options: PaintAttributeOptions): Attributes {
  const { pathForStrokeMask, defsChildren = [], fillBounds, strokeBounds } = options;
  const { fill, stroke } = display.displayStyle ?? {};
  const bounds = display.getLocalBounds().rectangle;
  // Kept unscaled, as `data-stroke-width` stores this number even if the written width is doubled
  // below.
  const points = stroke?.width ?? 1;
  let width = points * MM_PER_PT;
  // 0.5 is the middle, where SVG draws strokes anyway. A missing alignment counts as that.
  const isAligned = isStrokePaintVisible(stroke) && (stroke.alignment ?? 0.5) !== 0.5;
  let mask: string | undefined;
  if (isAligned && pathForStrokeMask) {
    // A mitred corner reaches out by half the stroke's width times the limit. As the stroke will
    // be doubled, that is the plain width times the limit: with width 2 and limit 4, the doubled
    // stroke of 4 reaches 8.
    const reach = width * (stroke.miterLimit ?? 4);
    const box = measureSvgPathBBox(pathForStrokeMask);
    const boundsRect = {
      x: box.x - reach,
      y: box.y - reach,
      width: box.width + 2 * reach,
      height: box.height + 2 * reach,
    };
    const id = `obj-${display.id}-stroke-mask`;
    const { fillRule } = display as Display & { fillRule?: FillRule };
    const outline = { path: pathForStrokeMask, fillRule };
    mask = strokeAlignmentMask({ style: stroke, id, ...outline, boundsRect, defsChildren });
    // Only with a mask, as the surplus half would show without one. It has to follow the
    // calculation of `reach`, which expects the plain width.
    if (mask) width *= 2;
  }
  // An invisible or missing paint is written as `none`, since SVG fills shapes black if the
  // attribute is absent.
  const value = (paint: Paint | undefined, name: string, box: Size) =>
    paint?.visible ? svgPaintValue(paint, `obj-${display.id}-${name}`, box, defsChildren) : 'none';
  const attributes: Attributes = {
    fill: value(fill, 'fill', fillBounds ?? bounds),
    'fill-opacity': opacityOf(fill),
    stroke: value(stroke, 'stroke', strokeBounds ?? bounds),
    'stroke-opacity': opacityOf(stroke),
    'stroke-width': width,
    'stroke-linecap': stroke?.cap,
    'stroke-linejoin': stroke?.join,
    'stroke-miterlimit': stroke?.miterLimit,
    ...(isAligned && { 'data-stroke-width': points, 'data-stroke-alignment': stroke.alignment }),
    mask,
  };
  // A missing mask is dropped here too, as it equals its missing default. A missing cap or join
  // differs from its default and stays as an undefined entry.
  return Object.fromEntries(
    Object.entries(attributes).filter(([name, written]) => written !== SVG_DEFAULT_PAINT_ATTRS[name]),
  );
}

/** In a gradient only the opacity of its stops counts, as on the canvas. The paint's own may belong to an earlier colour. */
const opacityOf = (paint: Paint | undefined) => (isGradientPaint(paint) ? undefined : paint?.alpha);

/**
 * `as-fill` fills every display and `as-is` those with `isFill`. With any other mode, or none,
 * just the outline is written. Its stroke keeps its width when the drawing is scaled.
 */
function laserAttributes(
  { isFill, layerColor }: Display,
  { fillStrokeExportMode, fillAlwaysAddStroke }: PaintAttributeOptions,
): Attributes {
  // Parts of components may have an empty layer colour.
  const color = layerColor || '#000000';
  const isFilled = fillStrokeExportMode === 'as-fill' || (fillStrokeExportMode === 'as-is' && isFill);
  if (!isFilled) return { stroke: color, fill: 'none', 'vector-effect': 'non-scaling-stroke' };
  if (!fillAlwaysAddStroke) return { stroke: 'none', fill: color };
  return { stroke: color, 'path-stroke': true, 'vector-effect': 'non-scaling-stroke', fill: color };
}

const hexColor = (color = 0) => LayerColorUtil.colorNumToHex(color);

export function svgPaintValue(
  paint: Paint,
  idBase: string,
  bounds: Size,
  defsChildren: SvgElementRecord[],
): string {
  if (!isGradientPaint(paint)) return hexColor(paint.color);
  const id = `${idBase}-gradient`;
  const write = paint.gradient!.type === 'radial' ? radialGradientToSvg : linearGradientToSvg;
  defsChildren.push(write(paint.gradient!, id, bounds));
  // The colour after the reference is SVG's fallback, used if the gradient can't be found.
  return `url(#${id}) ${hexColor(paint.color)}`;
}

export function linearGradientToSvg(
  { angle = 0, length = 1, cx = 0.5, cy = 0.5, stops }: Gradient,
  id: string,
): SvgElementRecord {
  // Transforms apply from right to left: the centre moves to the origin, the axis turns, and the
  // centre moves back. This happens in the unit square before it is stretched to the box, so 45
  // degrees follow the diagonal of a wide box.
  const turn = `translate(${cx},${cy}) rotate(${angle}) translate(${-cx},${-cy})`;
  // In shares of the box. A length of 0.5 around a `cx` of 0.5 runs from 0.25 to 0.75.
  const axis = { x1: cx - length / 2, y1: cy, x2: cx + length / 2, y2: cy };
  return {
    tag: 'linearGradient',
    attrs: { id, ...axis, gradientTransform: angle === 0 ? undefined : turn },
    children: stopsToSvg(stops),
  };
}

/** A circle in the middle of the box. The transform turns it into the gradient's ellipse. */
export function radialGradientToSvg(
  { angle = 0, cx = 0.5, cy = 0.5, r = 0.5, ry = 0.5, stops }: Gradient,
  id: string,
  { width, height }: Size,
): SvgElementRecord {
  // The longer side becomes 1, so a box of 200 by 100 gives `w` 1 and `h` 0.5. Both sides must be
  // above 0, as the transform divides by them.
  const longest = Math.max(width, height);
  const w = width / longest;
  const h = height / longest;
  // Read from the last entry up: the unit square takes the box's proportions, so that the rotation
  // doesn't skew. The circle is then moved to the origin, sized, turned, moved to its centre and
  // stretched back. In a box of 200 by 100, radii of 0.5 give an ellipse reaching 100 across and
  // 50 down.
  const gradientTransform = [
    `scale(${1 / w},${1 / h})`,
    `translate(${cx * w},${cy * h})`,
    `rotate(${angle})`,
    `scale(${r / 0.5},${ry / 0.5})`,
    `translate(${-0.5 * w},${-0.5 * h})`,
    `scale(${w},${h})`,
  ].join(' ');
  return {
    tag: 'radialGradient',
    attrs: { id, cx: 0.5, cy: 0.5, r: 0.5, gradientTransform },
    children: stopsToSvg(stops),
  };
}

function stopsToSvg(stops: readonly GradientStop[]): SvgElementRecord[] {
  // SVG raises an offset that is lower than an earlier one to that one's value, so unsorted stops
  // would lose their blend. The copy leaves the display's own list as it is.
  return [...stops].sort((one, other) => one.offset - other.offset).map(gradientStopToSvg);
}

export function gradientStopToSvg({ offset, color, alpha }: GradientStop): SvgElementRecord {
  const opacity = alpha === 1 ? undefined : alpha;
  return { tag: 'stop', attrs: { offset, 'stop-color': hexColor(color), 'stop-opacity': opacity } };
}

/**
 * SVG strokes always lie on both sides of their path. For a stroke on one side, it is drawn twice as wide and the other half
 * is masked.
 */
export function strokeAlignmentMask({
  style,
  id,
  path,
  fillRule,
  boundsRect,
  defsChildren,
}: {
  style: Pick<StrokePaint, 'alignment'>;
  id: string;
  path: string;
  fillRule?: FillRule;
  boundsRect: Rect;
  defsChildren: SvgElementRecord[];
}): string | undefined {
  if (style.alignment === 0.5) return undefined;
  // Every value other than 1 and 0.5 counts as inside.
  const isOutside = style.alignment === 1;
  const maskId = `${id}-${isOutside ? 'outside' : 'inside'}`;
  const { x, y, width, height } = boundsRect;
  // The fill rule must be the display's own, or the mask would treat holes as part of the shape.
  const outline: SvgElementRecord = { tag: 'path', attrs: { d: path, 'fill-rule': fillRule } };
  const all: SvgElementRecord = { tag: 'rect', attrs: { x, y, width, height, fill: 'white' } };
  // White shows the stroke, while black or empty areas hide it. Outside, the black outline is cut
  // from a white rectangle; inside, the outline alone is white. It inherits its colour from the
  // mask element. The area is given in the path's coordinates, as SVG's default area is relative
  // to the shape's box and could cut off long mitres.
  defsChildren.push({
    tag: 'mask',
    attrs: {
      id: maskId,
      x,
      y,
      width,
      height,
      maskUnits: 'userSpaceOnUse',
      fill: isOutside ? 'black' : 'white',
    },
    children: isOutside ? [all, outline] : [outline],
  });
  return `url(#${maskId})`;
}

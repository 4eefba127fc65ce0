import { createTaggedLogger } from '@/common/log';
import type { Display } from '../../displays/display';
import { mmToPT } from '../../text/units';
import type { Paint } from '../../vocab/display-style';
import { DisplayType } from '../../vocab/display-types';
import { LayerColorUtil, readCssColor } from './css-colors';
import { isGradientElement, type PaintedArea, resolveGradientElement } from './read-gradients';
import { isDotted } from './stroke-dashes';

const log = createTaggedLogger('[svg]');

const WIDEST_STROKE = 1000;

/** What an element gets from the elements around it, and its own scale. */
export interface SvgSurroundings {
  opacity: number;
  /** How many units of the drawing one unit has: for the element's parent, and for the element itself. */
  parentScale: number;
  scale: number;
}

export interface StyleOptions {
  /** A factor for the widths of strokes. */
  scale?: number;
}

/**
 * Gives the display the fill and stroke of its element. Strokes that the canvas itself has written already have their width
 * in points.
 */
export function resolveSvgElementStyle(
  display: Display,
  element: Element,
  style: CSSStyleDeclaration,
  { opacity, parentScale, scale }: SvgSurroundings,
  area: () => PaintedArea,
  options: StyleOptions = {},
): void {
  const isShown = display.type !== DisplayType.BITMAP || element.getAttribute('vyx:image') === 'true';
  const paint = (text: string, ownOpacity: string): Partial<Paint> => {
    const { alpha = 1, ...resolved } = resolveSvgPaint(text, element, area);
    const visible = text !== 'none' && isShown && (resolved.color !== undefined || !!resolved.gradient);
    const shown = alpha * opacity * Number.parseFloat(ownOpacity || '1');
    const gradient = resolved.gradient && {
      ...resolved.gradient,
      stops: resolved.gradient.stops.map((stop) => ({ ...stop, alpha: stop.alpha * shown })),
    };
    // In a gradient, only the opacity of its stops counts.
    return { ...resolved, ...(gradient && { gradient }), visible, alpha: gradient ? 1 : shown };
  };

  const writtenWidth = element.getAttribute('data-stroke-width');
  const writtenAlignment = element.getAttribute('data-stroke-alignment');
  const isWritten = writtenWidth !== null && writtenAlignment !== null;
  const ownScale = style.vectorEffect === 'non-scaling-stroke' ? 1 : scale;
  const width = isWritten
    ? Number(writtenWidth) * parentScale
    : Math.min(mmToPT(Number.parseFloat(style.strokeWidth) * (options.scale ?? 1) * ownScale), WIDEST_STROKE);
  display.setDisplayStyle({
    fill: paint(style.fill, style.fillOpacity),
    stroke: {
      ...paint(style.stroke, style.strokeOpacity),
      ...(Number.isFinite(width) && { width }),
      ...(isWritten && { alignment: Number(writtenAlignment) }),
      cap: isDotted(style) ? 'butt' : (style.strokeLinecap as CanvasLineCap),
      join: style.strokeLinejoin as CanvasLineJoin,
      miterLimit: Number.parseFloat(style.strokeMiterlimit) || 4,
    },
  });
}

/** The colour or gradient of a computed `fill` or `stroke`. */
export function resolveSvgPaint(text: string, element: Element, area: () => PaintedArea): Partial<Paint> {
  if (!text.startsWith('url')) {
    if (text.startsWith('context-')) log.warn('Unsupported paint type', text);
    return { paintType: 'color', ...readCssColor(text) };
  }
  const [, reference = '', fallback = ''] = /^url\(["']?(.*?)["']?\)\s*(.*)$/.exec(text) ?? [];
  const paint: Partial<Paint> = { paintType: 'color', ...readCssColor(fallback) };
  if (!reference.startsWith('#') || reference === '#') {
    log.warn('Unsupported paint type', text);
    return paint;
  }
  const root = element.getRootNode() as ShadowRoot;
  const target = root.querySelector(`[id="${CSS.escape(reference.slice(1))}"]`);
  if (!isGradientElement(target)) return paint;
  const gradient = resolveGradientElement(target, area());
  if (gradient) return { paintType: 'gradient', gradient, color: paint.color };
  // If a gradient has no length or no area, SVG shows its last colour.
  const last = [...target.querySelectorAll('stop')].at(-1);
  return last ? { paintType: 'color', ...readCssColor(getComputedStyle(last).stopColor) } : paint;
}

/** Treats a fully transparent paint as none. Many drawings have such a background. */
const seenPaint = (paint: string, opacity: string) =>
  readCssColor(paint)?.alpha === 0 || Number.parseFloat(opacity) === 0 ? 'none' : paint;

/** In the laser view, a new drawing consists of lines, each in the layer of its colour. */
export function assignLayerColor(
  display: Display,
  style: CSSStyleDeclaration,
  { opacity }: Pick<SvgSurroundings, 'opacity'>,
  parseColor = true,
): void {
  display.isFill = false;
  if (!parseColor) return;
  const stroke = seenPaint(style.stroke, style.strokeOpacity);
  const fill = seenPaint(style.fill, style.fillOpacity);
  const text = stroke === 'none' ? fill : stroke;
  if (text === 'none' || opacity === 0) {
    // A picture is visible even if its element has no fill or stroke.
    display.isValid = display.type === DisplayType.BITMAP;
    return;
  }
  display.originColor = LayerColorUtil.colorNumToHex(LayerColorUtil.colorStrToNum(text));
  display.layerColor = LayerColorUtil.convertToLayerColorHex(display.originColor);
  display.layerTag = display.layerColor;
}

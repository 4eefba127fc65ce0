import { rectsOverlap } from '../../geometry/rects';
import type { Rect } from '../../geometry/types';

export interface SvgFrameOptions {
  /** The size of the output. A missing side depends on the content. */
  width?: number;
  height?: number;
  scale?: number;
  /** In units of the output, on every side. */
  padding?: number;
  /** The part of the content to show, relative to its corner. */
  clipBox?: Partial<Rect>;
  /** The number of decimals. */
  precision?: number;
  alignCenter?: boolean;
  dpr?: number;
}

/** The size of a document, and the part of the world that it shows. */
export interface SvgFrame {
  width: number;
  height: number;
  viewBox: [x: number, y: number, width: number, height: number];
  /** How many units of the output a unit of the world has. */
  viewScale: number;
}

export function computeSvgFrame(bounds: Rect, options: SvgFrameOptions = {}): SvgFrame {
  const { padding = 0, precision, alignCenter = true, dpr = 1 } = options;
  const { x, y, width: w, height: h } = options.clipBox ? clip(bounds, options.clipBox) : bounds;
  const rounded = (value: number) => {
    if (!Number.isFinite(value)) return 0;
    return precision === undefined ? value : Number(value.toFixed(precision));
  };
  const scale = (options.scale ?? 1) * Math.max(1, dpr);

  const hasWidth = Number.isFinite(options.width);
  const hasHeight = Number.isFinite(options.height);
  let width = rounded(w * scale + 2 * padding);
  let height = rounded(h * scale + 2 * padding);
  let viewScale = scale;
  if (hasWidth || hasHeight) {
    width = rounded((hasWidth ? options.width! : (options.height! / h) * w) * scale);
    height = rounded((hasHeight ? options.height! : (options.width! / w) * h) * scale);
    viewScale = Math.min((width - 2 * padding) / w, (height - 2 * padding) / h);
  }
  const margin = padding / viewScale;
  const spare = (side: number, content: number) =>
    alignCenter ? ((side - 2 * padding) / viewScale - content) / 2 : 0;
  return {
    width,
    height,
    viewBox: [
      rounded(x - margin - spare(width, w)),
      rounded(y - margin - spare(height, h)),
      rounded(w + 2 * margin),
      rounded(h + 2 * margin),
    ],
    viewScale,
  };
}

/** Cuts the bounds. A clip box outside of the content is ignored. */
function clip(
  bounds: Rect,
  { x = 0, y = 0, width = bounds.width, height = bounds.height }: Partial<Rect>,
): Rect {
  const left = bounds.x + x;
  const top = bounds.y + y;
  if (!rectsOverlap(bounds.x, bounds.y, bounds.width, bounds.height, left, top, width, height)) return bounds;
  const from = { x: Math.max(left, bounds.x), y: Math.max(top, bounds.y) };
  return {
    ...from,
    width: Math.min(left + width, bounds.x + bounds.width) - from.x,
    height: Math.min(top + height, bounds.y + bounds.height) - from.y,
  };
}

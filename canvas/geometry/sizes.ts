import type { Matrix, Point, Rect, Size } from './types';

export interface FitOptions {
  width?: number;
  height?: number;
  /** "contain" by default, or "cover". */
  fitMode?: string;
}

export interface SizeLimits {
  minWidth?: number;
  minHeight?: number;
  maxWidth?: number;
  maxHeight?: number;
}

const isGiven = (side: number | undefined): side is number => Number.isFinite(side);

/**
 * Leaves out the width of an upright line, and the height of a level one. The line's box is 0.001 mm wide there. A line that
 * is enlarged until its box is 50 mm wide would be kilometres long.
 */
export function resizableSides({ width, height }: Partial<Size>, own: Size): Partial<Size> {
  const isLine = (side: number, length: number) => side < 0.01 && side < length / 100;
  return {
    width: isLine(own.width, own.height) ? undefined : width,
    height: isLine(own.height, own.width) ? undefined : height,
  };
}

/** Scales a size to the given sides and keeps its ratio. */
export function fitSizeByMode(
  { width, height }: Size,
  { width: toWidth, height: toHeight, fitMode }: FitOptions,
): Size {
  if (isGiven(toWidth) && isGiven(toHeight)) {
    const factor =
      fitMode === 'cover'
        ? Math.max(width ? toWidth / width : 0, height ? toHeight / height : 0)
        : Math.min(toWidth / width, toHeight / height);
    return { width: width * factor, height: height * factor };
  }
  if (isGiven(toHeight)) {
    return height === 0 ? { width, height } : { width: (width / height) * toHeight, height: toHeight };
  }
  if (isGiven(toWidth)) {
    return width === 0 ? { width, height } : { width: toWidth, height: (height / width) * toWidth };
  }
  return { width, height };
}

/**
 * Enlarges a size to its minima, then reduces it to its maxima. If a minimum is above its maximum, the two are exchanged.
 */
export function clampSizeToLimits(size: Size, limits: SizeLimits): Size {
  const [minWidth, maxWidth] = inOrder(limits.minWidth, limits.maxWidth);
  const [minHeight, maxHeight] = inOrder(limits.minHeight, limits.maxHeight);
  let clamped = { width: size.width, height: size.height };
  if (clamped.width < (minWidth ?? 0) || clamped.height < (minHeight ?? 0)) {
    clamped = fitSizeByMode(clamped, { width: minWidth, height: minHeight, fitMode: 'cover' });
  }
  if (
    clamped.width > (maxWidth ?? Number.POSITIVE_INFINITY) ||
    clamped.height > (maxHeight ?? Number.POSITIVE_INFINITY)
  ) {
    clamped = fitSizeByMode(clamped, { width: maxWidth, height: maxHeight });
  }
  return clamped;
}

function inOrder(
  low: number | undefined,
  high: number | undefined,
): [number | undefined, number | undefined] {
  return isGiven(low) && isGiven(high) && low > high ? [high, low] : [low, high];
}

export function limitSize(size: Size, options: FitOptions & SizeLimits): Size {
  const { minWidth, minHeight, maxWidth, maxHeight } = options;
  const fitted = isGiven(options.width) || isGiven(options.height) ? fitSizeByMode(size, options) : size;
  const isLimited = [minWidth, minHeight, maxWidth, maxHeight].some(isGiven);
  return isLimited ? clampSizeToLimits(fitted, options) : fitted;
}

/** The factor that fits a size into the target. */
export function fitScale(size: Size, target: Size): number {
  const fitted = fitSizeByMode(size, { width: target.width, height: target.height });
  return Math.min(fitted.width / size.width, fitted.height / size.height);
}

export function alignOffset(align: string, containerLength: number, length: number): number {
  if (align === 'right') return containerLength - length;
  return align === 'center' ? (containerLength - length) / 2 : 0;
}

/** For each mode, the parts of a box's width and height that lie to the left of the point and above it. */
const ALIGN_MODES: Record<string, [number, number]> = {
  center: [0.5, 0.5],
  leftTop: [0, 0],
  rightTop: [1, 0],
  leftBottom: [0, 1],
  rightBottom: [1, 1],
};

export function alignModeTopLeft({
  width,
  height,
  alignMode,
  point,
}: Size & { alignMode: string; point: Point }): Point {
  const [across, down] = ALIGN_MODES[alignMode] ?? [0, 0];
  return { x: point.x - across * width, y: point.y - down * height };
}

const RULER_STEPS = [1, 5, 10, 50, 100, 150, 500, 1000, 2500, 5000];
const MOST_STEPS = 12;

/** The step between ruler marks, in world units. */
export function rulerStep({
  width,
  height,
  scale,
  pixelPerUnit,
}: Size & { scale: number; pixelPerUnit: number }): number {
  const side = Math.min(width, height);
  const units = side / (scale * pixelPerUnit);
  if (scale <= 0 || pixelPerUnit <= 0 || side <= 0 || !Number.isFinite(units)) return 100;
  return RULER_STEPS.find((step) => units <= step * MOST_STEPS) ?? 5000;
}

/** Shrinks a size to fit into the box, but never enlarges it. */
export function fitWithin(w: number, h: number, maxW: number, maxH: number): Size {
  const factor = Math.min(1, maxW / w, maxH / h);
  return { width: w * factor, height: h * factor };
}

/** The scale, reduced if the scaled source would exceed the maxima. */
export function cappedScale({
  srcWidth,
  srcHeight,
  scaleNum,
  maxWidth,
  maxHeight,
}: {
  srcWidth: number;
  srcHeight: number;
  scaleNum: number;
  maxWidth: number;
  maxHeight: number;
}): number {
  const scale = Math.min(scaleNum, maxWidth / srcWidth, maxHeight / srcHeight);
  return Number.isFinite(maxWidth) && Number.isFinite(maxHeight) && Number.isFinite(scale) ? scale : scaleNum;
}

/** Scales a box to fit into another one and centres it there. "shrink" never enlarges it, and "grow" never shrinks it. */
export function fitRectMatrix(rect: Rect, target: Rect, mode: 'both' | 'shrink' | 'grow' = 'both'): Matrix {
  const fit = Math.min(target.width / rect.width, target.height / rect.height);
  const isAsked = {
    both: true,
    shrink: rect.width > target.width || rect.height > target.height,
    grow: rect.width < target.width || rect.height < target.height,
  }[mode];
  const scale = isAsked ? fit : 1;
  return {
    a: scale,
    b: 0,
    c: 0,
    d: scale,
    tx: target.x + target.width / 2 - scale * (rect.x + rect.width / 2),
    ty: target.y + target.height / 2 - scale * (rect.y + rect.height / 2),
  };
}

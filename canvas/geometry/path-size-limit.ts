import { parsePathString } from './path-data';
import { addPointToBounds, boundsToRect, emptyBounds } from './rects';
import { clampSizeToLimits } from './sizes';
import type { Matrix, Rect } from './types';

/** The matrix that shrinks a path into a square of this size. Undefined if the path already fits. */
export function getPathSizeLimitMatrix({
  dPath,
  maxSize,
  withOffset = true,
}: {
  dPath: string;
  maxSize: number;
  withOffset?: boolean;
}): Matrix | undefined {
  const box = controlPointBox(dPath);
  const target = clampSizeToLimits(box, { maxWidth: maxSize, maxHeight: maxSize });
  if (target.width === box.width && target.height === box.height) return undefined;
  const a = target.width / box.width;
  const d = target.height / box.height;
  if (!(box.width > 1e-8 && box.height > 1e-8 && Number.isFinite(a) && Number.isFinite(d))) return undefined;
  return { a, b: 0, c: 0, d, tx: withOffset ? -box.x * a : 0, ty: withOffset ? -box.y * d : 0 };
}

/** The box of all control points, as the path kit computes it. Records must also load without the kit. */
function controlPointBox(dPath: string): Rect {
  const bounds = emptyBounds();
  for (const { values } of parsePathString(dPath).commands) {
    for (let at = 0; at < values.length; at += 2) addPointToBounds(bounds, values[at]!, values[at + 1]!);
  }
  return bounds.minX > bounds.maxX ? { x: 0, y: 0, width: 0, height: 0 } : boundsToRect(bounds);
}

/*
 * Measures displays as if they weren't turned, and fits displays into a target box. The fitting
 * first derives a size from the proportions that the caller passes in, resizes the displays as one
 * group, lets them finish that change, and then shifts them by the space left over. The shift
 * comes last because it depends on the fitted size.
 */
import { resizeDisplays, type UnitOptions } from '../../commands/transform-units';
import type { CanvasView } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import type { Transformed } from '../../displays/display-tree';
import { applyWorldMatrixToAll, matrixIn } from '../../displays/transforms';
import { applyMatrix, translation } from '../../geometry/matrix';
import { radToDeg } from '../../geometry/points';
import { fitSizeByMode } from '../../geometry/sizes';
import type { Point, Rect, Size } from '../../geometry/types';

export type FitType = 'fill' | 'fit' | 'fitWidth' | 'fitHeight' | 'autoWidth';
export type FitAlign = 'center' | 'top' | 'bottom' | 'left' | 'right';

export interface AdjustOptions {
  /**
   * Given by the caller and not measured here. If its proportions differ from those of the
   * displays, they are distorted, as the resizing doesn't lock the ratio.
   */
  sourceSize: Size;
  targetSize: Size;
  fitType?: FitType;
  align?: FitAlign;
}

/** The box that a display would have if it weren't turned, in the world. */
export interface UnturnedBox extends Rect {
  center: Point;
  /** The display's angle about the centre, in degrees. */
  angle: number;
  /** Whether it was mirrored top to bottom before it was turned. */
  isMirrored?: boolean;
}

/**
 * Takes a display of 40 by 20 with its corner at (120, 30), turned by 90 degrees: the centre is
 * (110, 50), so the box is 40 by 20 at (90, 40).
 */
export function unturnedBox(display: Display, view: CanvasView): UnturnedBox {
  const box = display.getLocalBounds();
  const matrix = matrixIn(display, view);
  const { a, b, c, d } = matrix;
  const center = applyMatrix(matrix, { x: box.x + box.width / 2, y: box.y + box.height / 2 });
  const width = box.width * Math.hypot(a, b);
  const height = box.height * Math.hypot(c, d);
  // Mirroring left to right, with a = -1, counts as a half turn of 180 degrees plus a mirroring
  // top to bottom, which looks the same.
  const angle = radToDeg(Math.atan2(b, a));
  return {
    x: center.x - width / 2,
    y: center.y - height / 2,
    width,
    height,
    center,
    angle,
    isMirrored: a * d < b * c,
  };
}

/**
 * "fit", "autoWidth" and a missing type share the last line. With "fitWidth" or "fitHeight" the
 * other side may exceed the target.
 */
function fittedSize({ sourceSize, targetSize, fitType }: AdjustOptions): Size {
  const { width, height } = targetSize;
  if (fitType === 'fill') return targetSize;
  if (fitType === 'fitWidth') return fitSizeByMode(sourceSize, { width });
  if (fitType === 'fitHeight') return fitSizeByMode(sourceSize, { height });
  return fitSizeByMode(sourceSize, { width, height });
}

/** Fits displays together into a box that begins at their top left corner. */
export function adjustDisplay(
  view: CanvasView,
  displays: readonly Display[],
  { isUpright, ...options }: AdjustOptions & Pick<UnitOptions, 'isUpright'>,
): void {
  const { targetSize, align = 'center' } = options;
  const size = fittedSize(options);
  const unit = { displaysAsGroup: true, isUpright };
  resizeDisplays(view, [...displays], { ...size, ...unit, lockAspectRatio: false });
  for (const display of displays as readonly Transformed[]) {
    display.transformUpdate?.();
    display.transformCommit?.('scale');
  }
  const spareX = targetSize.width - size.width;
  // Negative if the fitted size is larger: 40 by 40 in a target of 40 by 20 gives -20, so "center"
  // moves the displays up by 10.
  const spareY = targetSize.height - size.height;
  const offsets: Record<FitAlign, Point> = {
    center: { x: spareX / 2, y: spareY / 2 },
    right: { x: spareX, y: 0 },
    bottom: { x: 0, y: spareY },
    left: { x: 0, y: 0 },
    top: { x: 0, y: 0 },
  };
  const { x, y } = offsets[align];
  // The offsets are in units of the world, but the matrix applies to zoomed coordinates: at zoom
  // 2, a shift of 10 has to be 20.
  applyWorldMatrixToAll([...displays], translation(x * view.zoom, y * view.zoom));
}

import type { CanvasContext } from '../../core/canvas-context';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import type { Point, Rect } from '../../geometry/types';
import { indexByGroup } from '../../selection/units';
import { displaysRect } from '../shots/shot-rects';

export interface ObjectRectsOptions {
  query?: DisplayQuery;
  /** An object that is lower counts as this high. */
  minSize?: number;
  offset?: Point;
  /** Treats a group as one object. */
  useGroupBounds?: boolean;
}

/** The objects' boxes in the world, including their strokes. */
export function queryObjectBoundsRects(
  context: CanvasContext,
  { query = 'all', minSize = 2, offset = { x: 0, y: 0 }, useGroupBounds = true }: ObjectRectsOptions = {},
): Rect[] {
  const displays = resolveDisplays(context, query);
  const objects = useGroupBounds
    ? [...indexByGroup(displays).values()]
    : displays.map((display) => [display]);
  return objects.map((members) => {
    const { x, y, width, height } = displaysRect(members, context.view, true);
    const grown = Math.max(0, minSize - height);
    return { x: x + offset.x, y: y + offset.y - grown / 2, width, height: height + grown };
  });
}

import { computeAlignTargets } from '../../commands/align-targets';
import type { CanvasView } from '../../core/canvas-context';
import { pointsRect } from '../../geometry/rects';
import type { Point } from '../../geometry/types';
import type { AlignType } from '../../vocab/tools';

/** The places of the points after aligning them with each other. A single point is aligned in the work area. */
export function alignPoints(
  { worldWidth: width, worldHeight: height }: Pick<CanvasView, 'worldWidth' | 'worldHeight'>,
  points: readonly Point[],
  type: AlignType,
): { position: Point; hasMoved: boolean }[] {
  const items = points.map(({ x, y }, zOrder) => ({ box: { x, y, width: 0, height: 0 }, zOrder }));
  const target = points.length === 1 ? { x: 0, y: 0, width, height } : pointsRect(points);
  if (points.length === 0) return [];
  return computeAlignTargets(items, type, target).map(({ x, y }, index) => {
    const old = points[index]!;
    const position = { x: x ?? old.x, y: y ?? old.y };
    return { position, hasMoved: position.x !== old.x || position.y !== old.y };
  });
}

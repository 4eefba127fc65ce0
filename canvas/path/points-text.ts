import { polygonCommands, writePath } from '../geometry/path-text';
import type { Point } from '../geometry/types';

/** The path through lists of points, scaled down and moved. The format is M5, 2L3, 4Z. */
export function pointsToPathString(
  pointLists: Point[][],
  scale = 1,
  close = true,
  offsetX = 0,
  offsetY = 0,
  decimals = 3,
): string {
  const scaled = (value: number, offset: number) => offset + Number((value / scale).toFixed(decimals));
  const commands = pointLists.flatMap((points) => {
    const moved = points.map(({ x, y }) => ({ x: scaled(x, offsetX), y: scaled(y, offsetY) }));
    return polygonCommands(moved, { close });
  });
  return writePath(commands, { numberSeparator: ', ' }) || 'M0,0';
}

import type { PathDisplay } from '../../displays/path-display';
import { translation } from '../../geometry/matrix';

/** In millimetres. Beyond this distance, the graphics card becomes inexact. */
const FAR = 100_000;

/** Moves a path's coordinates near its origin. The lines of maps and site plans may lie many kilometres away from it. */
export function drawNearOrigin(path: PathDisplay, scale: number): void {
  const { x, y } = path.getLocalBounds();
  if (Math.max(Math.abs(x), Math.abs(y)) * scale < FAR) return;
  path.parsePath(path.dPath, { isClosePath: path.isClosePath }, { matrix: translation(-x, -y) });
}

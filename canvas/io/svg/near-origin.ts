import type { PathDisplay } from '../../displays/path-display';
import { translation } from '../../geometry/matrix';

/** In mm: further out the graphics card counts too coarsely. */
const FAR = 100_000;

/** The lines of maps and site plans may lie many kilometres from where the drawing begins. */
export function drawNearOrigin(path: PathDisplay, scale: number): void {
  const { x, y } = path.getLocalBounds();
  if (Math.max(Math.abs(x), Math.abs(y)) * scale < FAR) return;
  path.parsePath(path.dPath, { isClosePath: path.isClosePath }, { matrix: translation(-x, -y) });
}

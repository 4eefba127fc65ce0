import type { Container } from 'pixi.js';
import { type Display, settled } from '../../displays/display';
import { calcObjsBounds, getDisplaysBounds } from '../../displays/display-bounds';
import { boundsToRect } from '../../geometry/rects';
import type { Bounds, Rect } from '../../geometry/types';

/** The bounds as a rectangle, without rounding errors from the conversion through screen coordinates. */
export function settledRect(bounds: Bounds): Rect {
  const { x, y, width, height } = boundsToRect(bounds);
  return { x: settled(x), y: settled(y), width: settled(width), height: settled(height) };
}

/** The common box of the displays in the container's coordinates. */
export function displaysRect(displays: readonly Display[], container: Container, withStroke = false): Rect {
  const bounds = withStroke
    ? calcObjsBounds([...displays], { withStroke, relativeObj: container })
    : getDisplaysBounds([...displays], container);
  return settledRect(bounds);
}

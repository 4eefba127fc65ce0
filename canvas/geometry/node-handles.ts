import type { Point } from './types';

const ALIGNED_HANDLE = 20;

export interface NodeHandles {
  cp1: Point;
  cp2: Point;
}

/** Handles for a smooth anchor, parallel to the line between its neighbours. Without neighbours they are upright. */
export function calcNodeControlPoints(
  previous: Point | undefined,
  current: Point,
  next: Point | undefined,
): NodeHandles {
  return handlesAlong(previous, current, next, 1);
}

/** The same handles, but the first one twice as long. */
export function calcNodeControlPointsAsymmetric(
  previous: Point | undefined,
  current: Point,
  next: Point | undefined,
): NodeHandles {
  return handlesAlong(previous, current, next, 2);
}

function handlesAlong(
  previous: Point | undefined,
  { x, y }: Point,
  next: Point | undefined,
  firstLength: number,
): NodeHandles {
  let along = { x: 0, y: ALIGNED_HANDLE };
  if (previous && next && previous.x !== next.x) {
    along =
      previous.y === next.y
        ? { x: ALIGNED_HANDLE, y: 0 }
        : { x: (next.x - previous.x) / 4, y: (next.y - previous.y) / 4 };
  }
  return {
    cp1: { x: x - firstLength * along.x, y: y - firstLength * along.y },
    cp2: { x: x + along.x, y: y + along.y },
  };
}

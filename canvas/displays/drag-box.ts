import type { FederatedPointerEvent } from 'pixi.js';
import type { Point, Rect } from '../geometry/types';

/** The box from the anchor to the point. With Shift it becomes a square with the same width. */
export function dragBox(anchor: Point, point: Point, isSquare: boolean): Rect {
  const dx = point.x - anchor.x;
  const dy = isSquare ? Math.sign(point.y - anchor.y) * Math.abs(dx) : point.y - anchor.y;
  return {
    x: Math.min(anchor.x, anchor.x + dx),
    y: Math.min(anchor.y, anchor.y + dy),
    width: Math.abs(dx),
    height: Math.abs(dy),
  };
}

export function isShiftHeld(event?: FederatedPointerEvent): boolean {
  return !!event?.nativeEvent && (event.nativeEvent as PointerEvent).shiftKey;
}

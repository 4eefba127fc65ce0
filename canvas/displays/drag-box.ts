import type { FederatedPointerEvent } from 'pixi.js';
import type { Point, Rect } from '../geometry/types';

/** The box that a tool has drawn from the anchor to the point; Shift makes it a square as wide as it was drawn. */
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

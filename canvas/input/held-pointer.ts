import type { Point } from '../geometry/types';
import { movesObject, type Press } from './press';

/** The part of a pointer's event that is read here. The scene graph uses the same object for the next event. */
export interface PointerPlace {
  pointerId: number;
  pointerType: string;
  global: Point;
}

/** A pointer on something that can be dragged. A tap doesn't move that, as it may be meant for what lies below. */
export class HeldPointer {
  readonly pointerId: number;
  readonly press: Press;
  isDragging = false;

  constructor({ pointerId, pointerType, global: { x, y } }: PointerPlace) {
    this.pointerId = pointerId;
    this.press = { pointerType, screen: { x, y } };
  }

  /** Whether a move belongs to the drag. */
  drags({ pointerId, global }: PointerPlace): boolean {
    if (pointerId !== this.pointerId) return false;
    this.isDragging ||= movesObject(this.press, { screen: global });
    return this.isDragging;
  }
}

/*
 * Turns a drag into a shape's position and size; subclasses store the size, and ending applies the
 * last point first.
 */
import type { FederatedPointerEvent } from 'pixi.js';
import type { Point, Size } from '../geometry/types';
import { dragBox, isShiftHeld } from './drag-box';
import { KGraphic } from './k-graphic';

/** A shape that the user draws by dragging its box. */
export abstract class DragShapeDisplay extends KGraphic {
  protected abstract setDrawnSize(size: Size): void;

  /**
   * A drag to the left or up moves `position` away from the anchor, so later updates need the
   * anchor passed in.
   */
  update(point: Point, event?: FederatedPointerEvent, anchor: Point = this.position): void {
    const box = dragBox(anchor, point, isShiftHeld(event));
    this.position.copyFrom(box);
    this.setDrawnSize(box);
    this.draw();
  }

  override end(point: Point, event?: FederatedPointerEvent, anchor?: Point): void {
    this.update(point, event, anchor);
    super.end();
  }
}

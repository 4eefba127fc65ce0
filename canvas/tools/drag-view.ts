/*
 * Pans the view by the screen distance between successive pointer positions. The last position is
 * kept only during a press, so moves without one do nothing.
 */
import type { PointerInput } from '../core/pointer-input';
import type { Point } from '../geometry/types';
import { StateNode } from '../input/state-node';

/** The hand tool, which moves the view. */
export class DragViewTool extends StateNode {
  static override readonly id = 'drag-view';
  private last: Point | undefined;

  override onEnter(): void {
    this.context.view.toDragMode();
  }

  override onExit(): void {
    this.last = undefined;
    this.context.view.toWheelMode();
  }

  override onPointerDown({ screen }: PointerInput): void {
    this.last = screen;
  }

  override onPointerMove({ screen }: PointerInput): void {
    if (!this.last) return;
    this.context.view.panBy(screen.x - this.last.x, screen.y - this.last.y);
    this.last = screen;
  }

  override onPointerUp(input: PointerInput): void {
    // Pans the remaining distance first, as onCancel clears the last position. That call also
    // emits 'moved-end', once for each press.
    this.onPointerMove(input);
    this.onCancel();
  }

  override onCancel(): void {
    if (this.last) this.context.view.emit('moved-end', { viewport: this.context.view });
    this.last = undefined;
  }
}

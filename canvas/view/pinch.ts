/*
 * Turns the movement of the first two pressed pointers into panning and zooming. Each event
 * reduces them to a midpoint and a distance, which are compared with those of the event before.
 * The returned flag says whether the event belongs to such a gesture.
 */
import type { PointerInput } from '../core/pointer-input';
import { pointDistance } from '../geometry/points';
import type { Point } from '../geometry/types';
import { ViewStep } from './camera';
import type { CanvasViewport } from './viewport';

interface Span {
  center: Point;
  distance: number;
}

/** Two fingers zoom and move the view with any tool. This lasts until the last finger is lifted. */
export class Pinch {
  private last: Span | undefined;
  private isActive = false;

  constructor(private readonly view: CanvasViewport) {}

  handlePointer({ phase }: PointerInput, pressed: readonly PointerInput[]): boolean {
    const span = spanOf(pressed);
    // Adding or lifting a finger doesn't move the view.
    if (phase === 'move' && span && this.last) this.follow(this.last, span);
    this.last = span;
    const wasActive = this.isActive;
    // Two fingers start the gesture, but one is enough to keep it going.
    this.isActive = pressed.length > 1 || (wasActive && pressed.length > 0);
    if (wasActive && !this.isActive) {
      this.view.report(ViewStep.MOVED_END);
      this.view.report(ViewStep.ZOOMED_END);
    }
    // Still true for the event that lifts the last finger.
    return wasActive || this.isActive;
  }

  private follow(from: Span, to: Span): void {
    const { view } = this;
    view.panBy(to.center.x - from.center.x, to.center.y - from.center.y);
    // Panning has already brought the old midpoint to the new one, so zooming there keeps the
    // content under the fingers. From distance 100 to 150, zoom 2 becomes 3.
    if (from.distance > 0 && to.distance !== from.distance) {
      view.zoomAt((view.zoom * to.distance) / from.distance, to.center);
    }
  }
}

function spanOf([one, other]: readonly PointerInput[]): Span | undefined {
  if (!one || !other) return undefined;
  const center = { x: (one.screen.x + other.screen.x) / 2, y: (one.screen.y + other.screen.y) / 2 };
  return { center, distance: pointDistance(one.screen, other.screen) };
}

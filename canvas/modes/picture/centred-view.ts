import type { CanvasView } from '../../core/canvas-context';
import type { Point } from '../../geometry/types';

/** Shows the whole work area, and later what the user saw before. */
export class CentredView {
  private before?: Point & { zoom: number };

  constructor(private readonly view: CanvasView) {}

  center(): void {
    const { x, y, zoom } = this.view;
    this.before = { x, y, zoom };
    this.view.align('center');
  }

  restore(): void {
    const { before } = this;
    this.before = undefined;
    if (!before) return;
    this.view.zoomAt(before.zoom);
    this.view.updatePosition(before.x, before.y);
  }

  /** What is seen now stays. */
  keep(): void {
    this.before = undefined;
  }
}

import type { CanvasView } from '../../core/canvas-context';

/** Shows the whole work area, and can return to the view before. */
export class CentredView {
  private showBefore?: () => void;

  constructor(private readonly view: CanvasView) {}

  center(): void {
    const { view } = this;
    const { x, y, zoom, isFitted, screenWidth, screenHeight } = view;
    const middle = view.getViewCenter();
    this.showBefore = () => {
      if (view.screenWidth === screenWidth && view.screenHeight === screenHeight) {
        view.zoomAt(zoom);
        view.updatePosition(x, y);
      } else if (isFitted) view.align('center');
      else view.lookAt(middle, zoom);
    };
    view.align('center');
  }

  restore(): void {
    this.showBefore?.();
    this.showBefore = undefined;
  }

  /** Keeps the present view instead of returning to the one before. */
  keep(): void {
    this.showBefore = undefined;
  }
}

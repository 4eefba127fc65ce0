import { Graphics } from 'pixi.js';
import type { CanvasContext } from '../core/canvas-context';
import { pointsRect } from '../geometry/rects';
import type { Point } from '../geometry/types';
import { defaultSelectorStyle } from '../vocab/defaults';

/** Used instead of a scale of 0, which couldn't be undone. */
const NO_LENGTH = 0.01;
/** In screen pixels. A rectangle with a shorter side selects nothing, as it was probably drawn by accident. */
const SMALLEST = 5;

/** The rectangle that a drag from an empty place draws to select displays. */
export class Selector extends Graphics {
  private from: Point = { x: 0, y: 0 };

  constructor(private readonly canvas: CanvasContext) {
    super({ label: 'SELECTOR', eventMode: 'none', visible: false });
    const { fillColor, fillAlpha } = { ...defaultSelectorStyle, ...canvas.options.selectorConfig };
    this.rect(0, 0, 1, 1).fill({ color: fillColor, alpha: fillAlpha });
  }

  start(point: Point): void {
    if (!this.canvas.selection.area.isActive) return;
    this.from = point;
    this.visible = true;
    this.update(point);
    this.canvas.modes.manager.selectingElements(true);
  }

  update(point: Point): void {
    if (!this.visible) return;
    const { x, y, width, height } = pointsRect([this.from, point]);
    // Drawn once and then only stretched. Redrawing it at each move would make the scene graph sort all displays again.
    this.position.set(x, y);
    this.scale.set(width || NO_LENGTH, height || NO_LENGTH);
  }

  /** Ends the drag. Returns whether the rectangle is large enough to select something. */
  end(point: Point): boolean {
    this.update(point);
    const side = Math.min(this.scale.x, this.scale.y) * this.canvas.view.zoom;
    const isMeant = this.visible && side > SMALLEST;
    this.done();
    return isMeant;
  }

  done(): void {
    if (!this.visible) return;
    this.visible = false;
    this.canvas.modes.manager.selectingElements(false);
  }
}

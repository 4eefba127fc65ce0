import { Graphics } from 'pixi.js';
import type { CanvasContext } from '../core/canvas-context';
import { pointsRect } from '../geometry/rects';
import type { Point } from '../geometry/types';
import { defaultSelectorStyle } from '../vocab/defaults';

/** A scale of 0 can't be undone. */
const NO_LENGTH = 0.01;
/** Screen pixels: a rectangle that is no longer than this on either side was not meant as one. */
const SMALLEST = 5;

/** The rectangle that a drag over empty space draws, to select what lies in it. */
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
    // Drawn once and stretched: a new drawing would have all shapes of the view sorted again at each move.
    this.position.set(x, y);
    this.scale.set(width || NO_LENGTH, height || NO_LENGTH);
  }

  /** Ends at the point. Answers whether the rectangle selects what lies in it. */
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

/*
 * Draws the grid under the content of the view and keeps its cell size in step with zoom, screen
 * size and unit. The first call of init, as well as resizes, zooms and new settings, all end in
 * updateCells, which asks rulerStep for a step and redraws only if that step is new. Calls before
 * init just store their values, as there is no view to measure yet.
 */
import type { CanvasView } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import { rulerStep } from '../../geometry/sizes';
import type { Size } from '../../geometry/types';
import { GridGraphics, type GridOptions } from './grid-graphics';

const FALLBACK = { cellSize: 10, cellSize2: 100 };

/** The canvas's own grid. Its cells grow when the user zooms out. */
export class GridPlugin implements CanvasPlugin {
  readonly name = 'grid';
  readonly type = 'build-in';
  readonly grid: GridGraphics;
  currentUnit = 'mm';
  pixelPerUnit = 1;
  private stage: Size = { width: 0, height: 0 };
  private view: CanvasView | undefined;
  private step: number | undefined;

  constructor(options: Size & Partial<GridOptions>) {
    this.grid = new GridGraphics(options);
  }

  get gridInstance(): GridGraphics {
    return this.grid;
  }

  init(view: CanvasView): void {
    this.view = view;
    view.addChildAt(this.grid, 0);
    this.updateCells();
  }

  resize(width: number, height: number): void {
    this.stage = { width, height };
    this.updateCells();
  }

  onWorldResize(config: Record<string, unknown>): void {
    this.updateConfig(config);
  }

  updateConfig({ unit, pixelPerUnit, ...options }: Record<string, unknown>): void {
    // An empty unit or a pixelPerUnit of 0 keeps the current value.
    if (unit) this.currentUnit = unit as string;
    if (pixelPerUnit) this.pixelPerUnit = pixelPerUnit as number;
    this.grid.updateOptions(options);
    // Forgetting the step forces a redraw, as the unit or the options may have changed while the
    // step stays the same.
    this.step = undefined;
    this.updateCells();
  }

  onViewportScale(): void {
    this.updateCells();
  }

  private updateCells(): void {
    if (!this.view) return;
    const { innerWidth = 0, innerHeight = 0 } = globalThis;
    // The window's own size comes first. The size from resize counts only where the window has
    // none.
    const width = innerWidth || this.stage.width;
    const height = innerHeight || this.stage.height;
    const step = rulerStep({ width, height, scale: this.view.zoom, pixelPerUnit: this.pixelPerUnit });
    // Most steps of a zoom don't change the size of the cells.
    if (step === this.step) return;
    this.step = step;
    // A step of 50 gives cells of 5 and 50 in mm. In another unit with pixelPerUnit 2, it gives 10
    // and 100.
    const coarse = this.currentUnit === 'mm' ? step : step * this.pixelPerUnit;
    const isUsable = Number.isFinite(step) && step > 0;
    this.grid.updateOptions(isUsable ? { cellSize: coarse / 10, cellSize2: coarse } : FALLBACK);
    this.grid.redraw();
  }

  destroy(): void {
    if (!this.grid.destroyed) this.grid.destroy();
  }
}

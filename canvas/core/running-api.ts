import type { Renderer } from 'pixi.js';
import { addStatsPanel } from '../debug/stats-panel';
import type { CanvasContext } from './canvas-context';

/** Starts and stops the canvas, and sets its size. */
export function runningApi({ surface }: CanvasContext) {
  return {
    get view(): HTMLCanvasElement | undefined {
      return surface.canvas;
    },
    get renderer(): Renderer | undefined {
      return surface.renderer;
    },
    /** Resolves when the first frame can be drawn. Everything except drawing already works before. */
    get ready(): Promise<void> {
      return surface.ready;
    },
    get started(): boolean {
      return surface.started;
    },
    start: () => surface.start(),
    stop: () => surface.stop(),
    render: () => surface.render(),
    /** For developers: shows the frame rate on the page. */
    addStatsPanel: () => addStatsPanel(surface),
    resizeCanvasTo: (element: HTMLElement) => surface.followSize(element),
  };
}

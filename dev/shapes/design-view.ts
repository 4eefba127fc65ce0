/*
 * Shows display records on a canvas through a Pixi renderer. Records become displays in the world
 * container, which save() turns back into records, and nothing is drawn until render() is called.
 */
import { autoDetectRenderer, Container, type Renderer, type WebGLRenderer } from 'pixi.js';
import { createDisplayFn } from '@/canvas/displays/all-displays';
import { Display } from '@/canvas/displays/display';
import type { DisplayJSON, DisplayPatch } from '@/canvas/vocab/display-json';
import type { ViewType } from '@/canvas/vocab/display-types';

/** A design on a canvas of its own: loaded from records, shown, and written back. */
export class DesignView {
  readonly world = new Container({ isRenderGroup: true });
  private readonly stage = new Container({ children: [this.world] });

  /**
   * Private because the renderer can only be had asynchronously, through create().
   */
  private constructor(readonly renderer: Renderer) {}

  /**
   * The drawing buffer is preserved so that the canvas can still be read after a frame has been
   * shown.
   */
  static async create(canvas: HTMLCanvasElement, width: number, height: number, resolution = 1) {
    const renderer = await autoDetectRenderer({
      canvas,
      width,
      height,
      resolution,
      autoDensity: true,
      preference: 'webgl',
      antialias: true,
      backgroundColor: 0xffffff,
      preserveDrawingBuffer: true,
    });
    return new DesignView(renderer);
  }

  get displays(): Display[] {
    // filter() gives an array of its own, so load() can destroy displays while it walks the list.
    return this.world.children.filter((child) => child instanceof Display);
  }

  load(records: DisplayPatch[], viewType: ViewType): void {
    for (const display of this.displays) display.destroy();
    for (const record of records) {
      const display = createDisplayFn(record.type!, { ...record, viewType });
      // Records for which no display is made are skipped.
      if (!display) continue;
      this.world.addChild(display);
      display.placeAt({ x: record.x!, y: record.y! }, this.world);
    }
  }

  save(): DisplayJSON[] {
    return this.displays.map((display) => display.toJSON(this.world));
  }

  render(): void {
    this.renderer.render(this.stage);
  }

  /** Loses the graphics context on purpose and asks for it back after the pause. */
  loseContext(pause: number, onRestored: () => void): void {
    const extension = (this.renderer as WebGLRenderer).gl.getExtension('WEBGL_lose_context')!;
    // Listens before the loss, and draws again first, so that onRestored finds a finished picture.
    this.renderer.canvas.addEventListener(
      'webglcontextrestored',
      () => {
        this.render();
        onRestored();
      },
      { once: true },
    );
    // A context can be restored only once it has been lost, hence this order and the pause.
    extension.loseContext();
    setTimeout(() => extension.restoreContext(), pause);
  }

  destroy(): void {
    this.stage.destroy({ children: true });
    this.renderer.destroy();
  }
}

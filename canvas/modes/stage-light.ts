import type { Container } from 'pixi.js';
import type { CanvasContext } from '../core/canvas-context';
import type { TransformerOptions } from '../core/canvas-transformer';
import type { Display } from '../displays/display';
import { reparentDisplay } from '../displays/display-tree';

const DIMMED = 0.3;

/**
 * What a sub-edit mode does to the canvas around the display that it edits: that one is lifted above the rest, which is
 * dimmed, and some of the box's tools are off. `restore` puts everything back as it was.
 */
export class StageLight {
  private undo: (() => void)[] = [];

  constructor(private readonly context: CanvasContext) {}

  dim(alpha = DIMMED): this {
    const { displayLayer } = this.context.view;
    const before = displayLayer.alpha;
    displayLayer.alpha = alpha;
    this.undo.push(() => {
      displayLayer.alpha = before;
    });
    return this;
  }

  /** Into the layer above the design. It comes back to its place in the order. */
  lift(display: Display, zOrder = display.zOrder): this {
    const { scene, view } = this.context;
    const { displayLayer, tempLayer } = view;
    this.moveTo(tempLayer, display);
    this.undo.push(() => {
      if (display.destroyed) return;
      this.moveTo(displayLayer, display);
      // The others may have been numbered without it.
      display.zOrder = zOrder - 0.5;
      scene.renumber();
      // So may its group or layer have been hidden.
      scene.refreshAttributes([display]);
    });
    return this;
  }

  switchTransformer(options: Partial<TransformerOptions>): this {
    const { transformer } = this.context.selection;
    const before = Object.fromEntries(
      Object.keys(options).map((name) => [name, transformer.options[name as keyof TransformerOptions]]),
    );
    transformer.updateOptions(options);
    this.undo.push(() => transformer.updateOptions(before));
    return this;
  }

  restore(): void {
    for (const step of this.undo.splice(0).reverse()) step();
  }

  /** Both layers lie in the same place: a display that comes from the other one keeps its numbers. */
  private moveTo(layer: Container, display: Display): void {
    const { displayLayer, tempLayer } = this.context.view;
    if (display.parent === displayLayer || display.parent === tempLayer) layer.addChild(display);
    else reparentDisplay(display, layer, { clearEmpty: false });
  }
}

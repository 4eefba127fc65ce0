import type { Container } from 'pixi.js';
import type { CanvasContext } from '../core/canvas-context';
import type { TransformerOptions } from '../core/canvas-transformer';
import type { Display } from '../displays/display';
import { reparentDisplay } from '../displays/display-tree';

const DIMMED = 0.3;

/** Returns a function that restores the display's place in the order, its group, visibility and lock. */
export function rememberStanding(display: Display): () => void {
  const { groupTag, zOrder, visible, visibleState, enableTransform, lockState } = display;
  return () => {
    Object.assign(display, { groupTag, zOrder });
    if (display.visible !== visible || display.enableTransform !== enableTransform)
      display.parseJSON({ visible, visibleState, enableTransform, lockState });
  };
}

/**
 * Changes the canvas around the display that a sub-edit mode edits: the display is moved above all others, which are dimmed,
 * and some handles of the selection's box are switched off. `restore` undoes all this.
 */
export class StageLight {
  private undo: (() => void)[] = [];
  private readonly lifted: { display: Display; zOrder: number }[] = [];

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

  /** Moves the display to the layer above the design. `restore` returns it to its place in the order. */
  lift(display: Display, zOrder = display.zOrder): this {
    const { scene, view } = this.context;
    this.moveTo(view.tempLayer, display);
    this.lifted.push({ display, zOrder });
    this.undo.push(() => {
      this.lifted.length = 0;
      if (display.destroyed) return;
      this.putBack(display, zOrder);
      scene.renumber();
    });
    return this;
  }

  private putBack(display: Display, zOrder: number): void {
    const { scene, view } = this.context;
    this.moveTo(view.displayLayer, display);
    // Half a step lower, as the other displays may have been renumbered without this one.
    display.zOrder = zOrder - 0.5;
    // Its group or layer may have been hidden meanwhile.
    scene.refreshAttributes([display]);
  }

  /**
   * Puts the lifted displays back into the design for a moment. Returns a function that lifts them again. The caller has to
   * restore the other displays' places in the order.
   */
  lower(): () => void {
    const { scene, view } = this.context;
    const { tempLayer } = view;
    const steps = this.lifted.flatMap(({ display, zOrder }) => {
      if (display.destroyed) return [];
      const restoreStanding = rememberStanding(display);
      const at = tempLayer.getChildIndex(display);
      this.putBack(display, zOrder);
      return () => {
        this.moveTo(tempLayer, display);
        tempLayer.setChildIndex(display, at);
        restoreStanding();
      };
    });
    scene.renumber();
    return () => {
      for (const step of steps.reverse()) step();
    };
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

  /** Both layers have the same coordinates, so a display that only changes between them keeps its transform exactly. */
  private moveTo(layer: Container, display: Display): void {
    const { displayLayer, tempLayer } = this.context.view;
    if (display.parent === displayLayer || display.parent === tempLayer) layer.addChild(display);
    else reparentDisplay(display, layer, { clearEmpty: false });
  }
}

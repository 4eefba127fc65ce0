/*
 * Turns a press, drag and release into a new shape. Idle passes the press to Drawing, which
 * creates the display for the current tool, shows it on the view's temporary layer and feeds it
 * pointer positions. When the display emits DRAW_DONE, handleDrawDisplayDone adds it to the scene,
 * or destroys it if it is tiny. Until then, modes.drawn refers to it.
 */
import type { FederatedPointerEvent } from 'pixi.js';
import type { PointerInput } from '../../core/pointer-input';
import type { Display } from '../../displays/display';
import { createDisplayFn } from '../../displays/factory';
import type { Point } from '../../geometry/types';
import { StateNode } from '../../input/state-node';
import { DrawEvent } from '../../vocab/events';
import { drawingToolDisplayTypes } from '../../vocab/tools';
import { handleDrawDisplayDone } from './finish-drawing';

/** A display that can be drawn by dragging. */
type Drawable = Display & {
  start(point: Point, event?: FederatedPointerEvent): void;
  update(point: Point, event?: FederatedPointerEvent, anchor?: Point): void;
  end(point: Point, event?: FederatedPointerEvent, anchor?: Point): void;
};

class Idle extends StateNode {
  static override readonly id = 'idle';

  override onPointerDown(input: PointerInput): void {
    this.transition('drawing', input);
  }
}

class Drawing extends StateNode {
  static override readonly id = 'drawing';
  private press!: PointerInput;
  private display: Drawable | undefined;

  override onEnter(press: PointerInput): void {
    const { config, modes, selection, view } = this.context;
    const type = modes.curMode && drawingToolDisplayTypes[modes.curMode];
    const { layerTag, layerColor, viewType } = config.displayConfig;
    this.press = press;
    this.display =
      type && (createDisplayFn(type, { layerTag, layerColor, viewType }) as Drawable | undefined);
    // Without a display, moves are ignored and the release just leads back to idle.
    if (!this.display) return;
    selection.clear();
    modes.drawn = this.display;
    // The listener needs its own reference, as onPointerUp clears the field before it calls end.
    const { display } = this;
    display.once(DrawEvent.DRAW_DONE, () => {
      // Also runs if another tool is chosen: the unfinished shape is kept.
      this.display = undefined;
      handleDrawDisplayDone(this.context, display);
    });
    view.tempLayer.addChild(this.display);
    this.display.start(press.world, press.source);
  }

  override onPointerMove({ world, source }: PointerInput): void {
    this.display?.update(world, source, this.press.world);
  }

  override onPointerUp({ world, source }: PointerInput): void {
    const { display, press } = this;
    // Cleared first: once the shape is finished, the host may change the tool, which ends this state.
    this.display = undefined;
    this.transition('idle');
    display?.end(world, source, press.world);
  }

  /** Removes an unfinished shape after a cancelled drag. */
  override onCancel(): void {
    // Listeners go first, so that a late DRAW_DONE can't add the discarded shape to the scene.
    // Without them, modes.drawn has to be cleared here too.
    this.display?.removeAllListeners();
    this.display?.destroy({ children: true });
    this.display = undefined;
    this.context.modes.drawn = undefined;
    this.transition('idle');
  }
}

export class DrawTool extends StateNode {
  static override readonly id = 'draw';
  static override readonly children = [Idle, Drawing];
}

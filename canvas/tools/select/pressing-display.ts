/*
 * Holds a press on the selection until it proves to be a drag or a tap. A drag goes on to
 * `moving`; a tap settles the selection when the pointer is lifted and returns to `idle`.
 */
import type { PointerInput } from '../../core/pointer-input';
import type { Display } from '../../displays/display';
import { isAdding, movesObject, RIGHT_BUTTON } from '../../input/press';
import { StateNode } from '../../input/state-node';
import { selectUnit, toggleSelected } from '../../selection/select';

export interface PressInfo {
  press: PointerInput;
  /** The display that a tap selects. It lies below the present selection. */
  below?: Display;
}

export class PressingDisplay extends StateNode {
  static override readonly id = 'pressing-display';
  private info!: PressInfo;

  override onEnter(info: PressInfo): void {
    this.info = info;
  }

  override onPointerMove(input: PointerInput): void {
    const { press } = this.info;
    const { translateEnabled, dragEnabled } = this.context.selection.transformer.options;
    if (!translateEnabled || !dragEnabled || press.button === RIGHT_BUTTON) return;
    if (movesObject(press, input)) this.transition('moving', { press, input });
  }

  override onPointerUp(input: PointerInput): void {
    // `below` is missing if the press itself selected the display, as toggling it again here would
    // undo that. Without adding, a tap on a display that is already selected keeps the whole
    // selection.
    const below = this.info.press.button === RIGHT_BUTTON ? undefined : this.info.below;
    if (below && isAdding(this.context, input)) toggleSelected(this.context, below);
    else if (below && !this.context.selection.displays.includes(below)) selectUnit(this.context, below);
    this.transition('idle');
  }

  override onCancel(): void {
    this.transition('idle');
  }
}

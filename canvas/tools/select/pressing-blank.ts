import type { PointerInput } from '../../core/pointer-input';
import { isAdding, isDrag } from '../../input/press';
import { StateNode } from '../../input/state-node';

/**
 * A mouse clears the selection when it is pressed. A finger does so only when it is lifted, as a second one may follow to
 * zoom.
 */
export class PressingBlank extends StateNode {
  static override readonly id = 'pressing-blank';
  private press!: PointerInput;

  override onEnter(press: PointerInput): void {
    this.press = press;
    const { selection } = this.context;
    if (press.pointerType === 'mouse' && !isAdding(this.context, press)) selection.clear();
  }

  override onPointerMove(input: PointerInput): void {
    if (isDrag(this.press, input)) this.transition('brushing', { press: this.press, input });
  }

  override onPointerUp(): void {
    const { selection } = this.context;
    // A tap on an empty place also clears a selection made with the host's button for selecting several displays.
    if (selection.isMulti || !isAdding(this.context, this.press)) selection.clear();
    this.transition('idle');
  }

  override onCancel(): void {
    this.transition('idle');
  }
}

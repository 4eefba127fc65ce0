/*
 * Waits for a press and chooses the state that follows it, and meanwhile keeps the mouse cursor in
 * step with what lies below it. A press is tried on a handle first, then on the box of the
 * selection, then on a display, and what remains is an empty place. The press is handed on, as the
 * next state measures the drag from it.
 */
import type { PointerInput } from '../../core/pointer-input';
import { isAdding, RIGHT_BUTTON } from '../../input/press';
import { StateNode } from '../../input/state-node';
import { pickAt, selectUnit, toggleSelected } from '../../selection/select';
import type { PressInfo } from './pressing-display';

export class Idle extends StateNode {
  static override readonly id = 'idle';
  private cursor = '';

  override onEnter(): void {
    this.cursor = '';
  }

  override onPointerMove(input: PointerInput): void {
    if (input.pointerType !== 'mouse') return;
    const cursor = this.context.selection.transformer.cursorAt(input);
    if (cursor === this.cursor) return;
    this.cursor = cursor;
    this.context.surface.setCursor(cursor);
  }

  override onPointerDown(input: PointerInput): void {
    const { transformer, displays } = this.context.selection;
    const handle = input.button === RIGHT_BUTTON ? undefined : transformer.handleAt(input);
    if (handle) {
      this.transition('pressing-handle', { press: input, handle });
      return;
    }
    const display = pickAt(this.context, input.world, input.button === RIGHT_BUTTON);
    if (displays.length > 0 && transformer.groupBounds.contains(input.screen)) {
      // A drag will move the selection, a tap will select the display below it.
      this.transition('pressing-display', { press: input, below: display } satisfies PressInfo);
      return;
    }
    if (!display) {
      this.transition('pressing-blank', input);
      return;
    }
    if (isAdding(this.context, input)) toggleSelected(this.context, display);
    else selectUnit(this.context, display);
    // Without `below`, lifting the pointer leaves the selection as this press has just made it.
    this.transition('pressing-display', { press: input } satisfies PressInfo);
  }
}

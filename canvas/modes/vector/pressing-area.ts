/*
 * Follows one press on an empty place from entry to release or cancel. The rectangle exists only
 * once the pointer has moved far enough, so a release without it changes nothing more. Both
 * endings go through the transition, whose exit removes the rectangle.
 */
import type { PointerInput } from '../../core/pointer-input';
import { pointInBounds, pointsBounds } from '../../geometry/rects';
import { isAdding, isDrag } from '../../input/press';
import { Selector } from '../../selection/selector';
import { NOTHING_SELECTED, sameContours, type VectorState } from './vector-state';
import { VectorToolState } from './vector-tool-state';

/** A press beside the path. A tap clears the selection, a drag selects the anchors in its rectangle. */
export class PressingArea extends VectorToolState {
  static override readonly id = 'pressing-area';
  override readonly isPressed = true;
  private press!: PointerInput;
  private start!: VectorState;
  private selector: Selector | undefined;

  override onEnter(press: PointerInput): void {
    this.press = press;
    // Kept before the selection is cleared, so that a cancel brings it back.
    this.start = this.editor.state;
    if (!isAdding(this.context, press)) this.editor.select(NOTHING_SELECTED);
  }

  override onPointerMove(input: PointerInput): void {
    if (!this.selector) {
      if (!isDrag(this.press, input)) return;
      this.selector = this.context.view.addChild(new Selector(this.context));
      this.selector.start(this.press.world);
    }
    this.selector.update(input.world);
  }

  override onPointerUp({ world }: PointerInput): void {
    const { editor, press, selector } = this;
    if (selector?.end(world)) {
      const area = pointsBounds([press.world, world]);
      const { lists, selection } = editor.state;
      // Without adding, the selection is already empty here. If a handle was selected, its anchor
      // isn't kept, since the result has no slot and would select the anchor itself.
      const kept = selection.slot === undefined ? selection.ids : [];
      const caught = lists.flatMap(({ anchors }) =>
        anchors.filter(({ position }) => pointInBounds(area, position)).map(({ id }) => id),
      );
      // An anchor that was selected and also lies in the rectangle must appear only once.
      editor.select({ ids: [...new Set([...kept, ...sameContours(lists, kept, caught)])] });
    }
    this.transition('pointing');
  }

  override onCancel(): void {
    this.editor.restore(this.start);
    this.transition('pointing');
  }

  /**
   * Resetting the field lets a next press begin without a rectangle.
   */
  override onExit(): void {
    this.selector?.done();
    this.selector?.destroy();
    this.selector = undefined;
  }
}

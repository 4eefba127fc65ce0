/*
 * Turns pointer moves into a preview and a cursor, and a press into one of the pressing states,
 * depending on what the editor finds under the pointer. Nothing is recorded here: the next state
 * gets what it needs to finish or cancel the press. A press on a segment splits it at once, unless
 * the editor is cutting.
 */
import type { PointerInput } from '../../core/pointer-input';
import { splitSegment } from '../../geometry/anchor-edits';
import { isAdding, RIGHT_BUTTON } from '../../input/press';
import { VectorCursor } from '../../vocab/tools';
import type { PressedPoint } from './pressing-point';
import { type Hit, isSegment } from './vector-node-editor';
import { NOTHING_SELECTED, type NodeSelection, sameContours } from './vector-state';
import { VectorToolState } from './vector-tool-state';

type PointHit = Exclude<Hit, { later: unknown }>;

/** No button is pressed. With a mouse, shows what a press would do. */
export class PointingAtNodes extends VectorToolState {
  static override readonly id = 'pointing';

  override onPointerMove(input: PointerInput): void {
    if (input.pointerType === 'touch') return;
    const { editor } = this;
    const hit = editor.hit(input);
    const segment = hit && isSegment(hit) ? hit : undefined;
    // A cut highlights the segment without a point, as no anchor would be placed there.
    const point = editor.isCutting ? undefined : segment?.point;
    editor.preview({ lines: segment && [segment.line.points], point });
    this.context.surface.setCursor(this.cursorFor(hit));
  }

  private cursorFor(hit: Hit | undefined): string {
    if (this.editor.isCutting) return VectorCursor.cutting;
    if (!hit) return VectorCursor.default;
    return isSegment(hit) ? VectorCursor.vectorPointAdd : VectorCursor.vectorMove;
  }

  override onPointerDown(press: PointerInput): void {
    if (press.button === RIGHT_BUTTON) return;
    const { editor } = this;
    const hit = editor.hit(press);
    editor.preview();
    if (!hit) this.transition('pressing-area', press);
    else if (!isSegment(hit)) this.pressPoint(press, hit);
    else if (editor.isCutting) this.transition('pressing-segment', hit);
    else {
      // Taken before the split, so that a cancelled press also removes the new anchor.
      const start = editor.state;
      const id = this.context.services.newId();
      editor.show({ lists: splitSegment(start.lists, hit.later.id, hit.point, id) });
      // The new anchor has to be shown and selected before the transition, because the next state
      // reads the editor's state on entry and drags what is selected.
      editor.select({ ids: [id] });
      this.transition('pressing-point', { press, start, isAdded: true } satisfies PressedPoint);
    }
  }

  /**
   * An unselected point is selected at once, so that a drag can move it. For a selected one the
   * change waits for a tap, since a drag has to move the whole selection. With a and b selected, a
   * plain tap on a leaves only a, an adding tap only b.
   */
  private pressPoint(press: PointerInput, { id, slot }: PointHit): void {
    const { editor } = this;
    const start = editor.state;
    const { selection } = start;
    const isSelected = selection.slot === slot && selection.ids.includes(id);
    // Handles are never combined: if the pressed point or the selection has a slot, the press
    // selects just that point.
    const adds = isAdding(this.context, press) && slot === undefined && selection.slot === undefined;
    let onTap: NodeSelection | undefined;
    if (isSelected && adds) {
      const ids = selection.ids.filter((other) => other !== id);
      onTap = ids.length > 0 ? { ids } : NOTHING_SELECTED;
    } else if (isSelected) onTap = { ids: [id], slot };
    else if (adds)
      editor.select({ ids: [...selection.ids, ...sameContours(start.lists, selection.ids, [id])] });
    else editor.select({ ids: [id], slot });
    this.transition('pressing-point', { press, start, onTap } satisfies PressedPoint);
  }

  override onExit(): void {
    this.editor.preview();
  }
}

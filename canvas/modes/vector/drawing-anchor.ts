/*
 * Follows one press of the pen until its release or cancellation. Entering adds a straight anchor
 * unless the press closes a contour or lies on an end, and a drag then gives the selected anchor
 * mirrored handles. These steps are only shown, and the release records the result once.
 */
import type { PointerInput } from '../../core/pointer-input';
import { closeContour, extendContour, replaceAnchors } from '../../geometry/anchor-edits';
import { type AnchorData, findAnchor } from '../../geometry/anchors';
import { AnchorType } from '../../geometry/path-contours';
import { mirrorPoint, pointDistance } from '../../geometry/points';
import { SubEditMode, VectorEditModel } from '../../vocab/tools';
import type { PenAim } from './pen-tool';
import { NOTHING_SELECTED, type VectorState } from './vector-state';
import { VectorToolState } from './vector-tool-state';

/** In screen pixels. A longer drag pulls handles out of the anchor. */
const HANDLE_DRAG = 10;

/** While the pen is pressed. It has added an anchor there, or is about to close the contour. */
export class DrawingAnchor extends VectorToolState {
  static override readonly id = 'drawing';
  override readonly isPressed = true;
  private press!: PointerInput;
  private aim!: PenAim;
  /**
   * The state before the press. Cancelling returns to it, and the release compares its lists to
   * see whether a press on an end has changed anything.
   */
  private start!: VectorState;

  override onEnter({ press, aim }: { press: PointerInput; aim: PenAim }): void {
    const { context, editor } = this;
    this.press = press;
    this.aim = aim;
    this.start = editor.state;
    if (aim.closes || aim.isOnEnd) return;
    const { x, y } = aim.point;
    const anchor: AnchorData = {
      id: context.services.newId(),
      position: { x, y },
      cpType: AnchorType.STRAIGHT,
    };
    const lists = extendContour(editor.state.lists, aim.from, anchor);
    // The moves find their anchor by the first selected id, so the new one must be selected.
    editor.show({ lists, selection: { ids: [anchor.id] } });
  }

  override onPointerMove({ screen, world }: PointerInput): void {
    const { aim, editor, press } = this;
    // Measured from the press, so a pointer that comes back within the distance leaves the handles
    // as last shown.
    if (aim.closes || pointDistance(press.screen, screen) < HANDLE_DRAG) return;
    const { lists, selection } = editor.state;
    const { list, index } = findAnchor(lists, selection.ids[0]!)!;
    const anchor = list.anchors[index]!;
    const pulled = { x: world.x, y: world.y };
    const opposite = mirrorPoint(pulled, anchor.position);
    // The handle under the pointer shapes the next segment.
    const isFirst = index === 0 && list.anchors.length > 1;
    // The incoming handle comes first. At the front of a contour the next segment arrives at the
    // anchor, so the pulled handle takes that place. A single anchor counts as the end.
    const controlPoints = isFirst ? ([pulled, opposite] as const) : ([opposite, pulled] as const);
    const cpType = AnchorType.MIRROR_ANGLE_AND_LENGTH;
    editor.show({ lists: replaceAnchors(lists, [{ ...anchor, controlPoints, cpType }]) });
  }

  override onPointerUp(): void {
    const { aim, editor, start } = this;
    this.transition('pointing');
    if (aim.closes) this.close(aim);
    else if (!aim.isOnEnd) editor.record('ADD');
    else if (editor.state.lists !== start.lists) editor.record('UPDATE');
  }

  /** Closes the contour and changes to editing its nodes, as it has no end at which the pen could continue. */
  private close({ from }: PenAim): void {
    const { context, editor } = this;
    editor.show({ lists: closeContour(editor.state.lists, from!.listIndex), selection: NOTHING_SELECTED });
    // The mode changes without a record of its own, as closing is recorded below.
    const options = { mode: VectorEditModel.EDITOR, willRecord: false };
    context.modes.updateSubEditMode(SubEditMode.VECTOR_EDITOR, options);
    const { anchors } = from!.list;
    // The two anchors that the closing segment joins. With four anchors and a start from index 3,
    // these are 3 and 0.
    const ends = [anchors[from!.index]!, from!.index === 0 ? anchors.at(-1)! : anchors[0]!];
    editor.record('CLOSE', { activeNodeTags: ends.map(({ id }) => id) });
  }

  override onCancel(): void {
    this.editor.restore(this.start);
    this.transition('pointing');
  }
}

import type { PointerInput } from '../../core/pointer-input';
import { pointDistance } from '../../geometry/points';
import { VectorCursor } from '../../vocab/tools';
import {
  moveSelected,
  type NodeSelection,
  restingPositions,
  selectedPositions,
  type VectorState,
} from './vector-state';
import { VectorToolState } from './vector-tool-state';

/** In screen pixels. A press that moves further is a drag. Fingers never stay quite still. */
const DRAG_START = { mouse: 0, pen: 4, touch: 15 } as const;
/** In screen pixels. An anchor that was moved less than this isn't joined with others. */
const MERGING_DRAG = 5;

export interface PressedPoint {
  press: PointerInput;
  /** The state before the press. */
  start: VectorState;
  /** The anchor was added by this press. */
  isAdded?: boolean;
  /** The selection if the press turns out to be a tap. */
  onTap?: NodeSelection;
}

/** An anchor or handle is pressed. A drag moves the whole selection and becomes one step of the history. */
export class PressingPoint extends VectorToolState {
  static override readonly id = 'pressing-point';
  override readonly isPressed = true;
  private info!: PressedPoint;
  private pressed!: VectorState;
  private isDragging = false;

  override onEnter(info: PressedPoint): void {
    this.info = info;
    this.pressed = this.editor.state;
    this.isDragging = false;
  }

  override onPointerMove(input: PointerInput): void {
    const { editor, host, info, pressed } = this;
    const { screen, world } = info.press;
    if (!this.isDragging) {
      if (pointDistance(screen, input.screen) <= DRAG_START[input.pointerType]) return;
      this.isDragging = true;
      host.snapping.begin(selectedPositions(pressed), restingPositions(pressed));
      this.context.surface.setCursor(VectorCursor.vectorMove);
    }
    const offset = host.snapping.snap({ x: input.world.x - world.x, y: input.world.y - world.y }, input);
    editor.show({ lists: moveSelected(pressed, offset) });
  }

  override onPointerUp(input: PointerInput): void {
    const { editor, host, info } = this;
    const isFar = pointDistance(info.press.screen, input.screen) > MERGING_DRAG;
    const canMerge = this.isDragging && isFar && editor.state.selection.ids.length === 1;
    const mergedNodes = canMerge ? editor.mergeOverlappingPoint() : [];
    this.transition('pointing');
    if (info.isAdded) {
      editor.record('ADD');
      editor.track('addNode');
    } else if (this.isDragging) editor.record('UPDATE', { mergedNodes });
    else if (info.onTap) editor.select(info.onTap);
    if (mergedNodes.length > 0) editor.track('fusionNode');
    host.offerPen();
  }

  override onCancel(): void {
    this.editor.restore(this.info.start);
    this.transition('pointing');
  }

  override onExit(): void {
    this.host.snapping.end();
  }
}

import { cutSegment } from '../../geometry/anchor-edits';
import { countAnchors } from './path-info';
import type { SegmentHit } from './segment-lines';
import { NOTHING_SELECTED } from './vector-state';
import { VectorToolState } from './vector-tool-state';

/** The scissors are pressed on a segment, which is highlighted. It is cut when the pointer is released. */
export class PressingSegment extends VectorToolState {
  static override readonly id = 'pressing-segment';
  override readonly isPressed = true;
  private segment!: SegmentHit;

  override onEnter(segment: SegmentHit): void {
    this.segment = segment;
    this.editor.preview({ lines: [segment.line.points] });
  }

  override onPointerUp(): void {
    const { context, editor, segment } = this;
    this.transition('pointing');
    const before = editor.state.lists;
    const lists = cutSegment(before, segment.later.id);
    editor.show({ lists, selection: NOTHING_SELECTED });
    // At an open end, the anchor is removed together with its segment.
    editor.record(countAnchors(lists) < countAnchors(before) ? 'DELETE' : 'CUTTING_LINE');
    context.events.emit('MESSAGE_TO_MAIN', { eventName: 'CUTTING_LINE' });
  }

  override onCancel(): void {
    this.transition('pointing');
  }

  override onExit(): void {
    this.editor.preview();
  }
}

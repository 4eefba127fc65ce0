import type { PointerInput } from '../../core/pointer-input';
import type { AnchorData, AnchorLists, AnchorPlace } from '../../geometry/anchors';
import { AnchorType } from '../../geometry/path-contours';
import { pointDistance } from '../../geometry/points';
import type { Point } from '../../geometry/types';
import { RIGHT_BUTTON } from '../../input/press';
import { VectorCursor, VectorEditModel } from '../../vocab/tools';
import { DrawingAnchor } from './drawing-anchor';
import { segmentLine } from './segment-lines';
import { NOTHING_SELECTED, openEnd, restingPositions } from './vector-state';
import { VectorToolState } from './vector-tool-state';

/** In screen pixels. A press this near to the other end of the contour closes it. */
const CLOSE_REACH = { mouse: 5, pen: 8, touch: 16 } as const;

const isAtStart = ({ list, index }: AnchorPlace) => index === 0 && list.anchors.length > 1;

/** What a press of the pen would do. */
export interface PenAim {
  point: Point;
  /** The end from which the pen continues. */
  from: AnchorPlace | undefined;
  closes: boolean;
  /** The press is on that same end, so no anchor is added. */
  isOnEnd: boolean;
}

/** Shows where the next segment would be. Not for a finger, which can't point without pressing. */
class PointingWithPen extends VectorToolState {
  static override readonly id = 'pointing';
  /** The contours to whose anchors the pen snaps. They are read again when undo or redo changes them. */
  private seen: AnchorLists | undefined;

  override onEnter(): void {
    this.seen = undefined;
  }

  override onPointerMove(input: PointerInput): void {
    if (input.pointerType === 'touch') return;
    const { point, from, closes } = this.aimAt(input);
    const aimed: AnchorData = { id: '', position: point, cpType: AnchorType.STRAIGHT };
    const end = from?.list.anchors[from.index];
    const line = end && (isAtStart(from!) ? segmentLine(aimed, end) : segmentLine(end, aimed));
    this.editor.preview({ lines: line && [line.points], point });
    this.context.surface.setCursor(closes ? VectorCursor.drawClose : VectorCursor.draw);
  }

  private aimAt(input: PointerInput): PenAim {
    const { world, pointerType } = input;
    const from = openEnd(this.editor.state);
    const reach = CLOSE_REACH[pointerType] / this.context.view.zoom;
    const isNear = (anchor: AnchorData | undefined) =>
      !!anchor && pointDistance(anchor.position, world) <= reach;
    const anchors = from?.list.anchors ?? [];
    const other = from && (from.index === 0 ? anchors.at(-1) : anchors[0]);
    const closes = anchors.length > 1 && isNear(other);
    const isOnEnd = !closes && isNear(anchors[from?.index ?? 0]);
    const point = closes ? other!.position : this.snap(input);
    return { point, from, closes, isOnEnd };
  }

  private snap(input: PointerInput): Point {
    const { editor, host } = this;
    const { lists } = editor.state;
    if (this.seen !== lists) {
      this.seen = lists;
      host.snapping.begin([{ x: 0, y: 0 }], restingPositions({ lists, selection: NOTHING_SELECTED }));
    }
    return host.snapping.snap(input.world, input);
  }

  override onPointerDown(press: PointerInput): void {
    if (press.button === RIGHT_BUTTON) return;
    this.transition('drawing', { press, aim: this.aimAt(press) });
  }

  override onExit(): void {
    this.host.snapping.end();
    this.editor.preview();
  }
}

/** Draws contours anchor by anchor, from the selected end. */
export class PenTool extends VectorToolState {
  static override readonly id = VectorEditModel.ADD;
  static override readonly children = [PointingWithPen, DrawingAnchor];
}

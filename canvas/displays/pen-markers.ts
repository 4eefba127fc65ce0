/*
 * Draws the markers of a pen's anchors and handles, and turns drags on them into changes of the
 * pen's path. During drawing the pen calls drawPoints() alone, and the markers just show the
 * anchors. edit() adds the listeners and the handles of one anchor. A drag writes straight into
 * the pen's points and controlPoints and then has the pen redraw its line, while DRAW_UPDATE waits
 * for the release.
 */
import { type FederatedPointerEvent, Graphics } from 'pixi.js';
import { calcNodeControlPoints } from '../geometry/node-handles';
import { mirrorPoint } from '../geometry/points';
import type { Point } from '../geometry/types';
import { PointMarkerColor } from '../vocab/constants';
import { DrawEvent, GestureEvent } from '../vocab/events';
import type { PenDisplay } from './pen-display';
import { drawPointMarker } from './point-marker';

/** From back to front. */
const PenChildOrder = { Line: 0, ControlPointLine: 1, ControlPoint: 2, Point: 3 } as const;

const NONE = -1;

/** The markers of a pen's anchors, and the handles of the anchor that is being edited. Dragging them changes the path. */
export class PenMarkers {
  isEditing = false;
  /** One marker for each anchor. */
  private anchors: Graphics[] = [];
  /** The line through the handles, then a marker for each handle. */
  private handles: Graphics[] = [];
  /**
   * Kept by clear(), so that the same anchor is still selected when the pen's updateData()
   * rebuilds the markers.
   */
  private editedAnchor = NONE;
  private draggedAnchor = NONE;
  private draggedHandle = NONE;

  constructor(private readonly pen: PenDisplay) {}

  edit(): void {
    // Markers left from the drawing or an earlier edit go first, so that none gets its listeners
    // twice. This also resets isEditing, which is therefore set afterwards.
    this.clear();
    this.isEditing = true;
    if (this.editedAnchor === NONE) this.editedAnchor = 0;
    this.drawPoints();
    this.drawControlPoints();
    for (const [index, marker] of this.anchors.entries()) this.listenToAnchor(marker, index);
  }

  /** Removes the markers and ends the edit. */
  clear(): void {
    this.isEditing = false;
    this.anchors = removeAll(this.anchors);
    this.removeHandles();
  }

  private removeHandles(): void {
    this.handles = removeAll(this.handles);
  }

  drawPoints(): void {
    for (const [index, position] of this.pen.points.entries()) {
      // Existing markers are reused, so one that is being dragged keeps its listeners. As long as
      // no anchor has been edited, all are hollow.
      this.anchors[index] ??= this.addGraphics(PenChildOrder.Point);
      drawPointMarker(this.anchors[index], { position, hollow: index !== this.editedAnchor });
    }
  }

  drawControlPoints(): void {
    this.removeHandles();
    const positions = this.pen.controlPoints[this.editedAnchor];
    if (!positions) return;
    const line = this.addGraphics(PenChildOrder.ControlPointLine);
    line
      .poly(
        positions.flatMap(({ x, y }) => [x, y]),
        false,
      )
      .stroke({ color: 0, pixelLine: true });
    const markers = positions.map((position, index) => {
      const marker = this.addGraphics(PenChildOrder.ControlPoint);
      drawPointMarker(marker, { position, color: PointMarkerColor.ControlPoint });
      this.listenToHandle(marker, index);
      return marker;
    });
    // moveHandle() relies on this order: the line first, then the markers in the order of the
    // pair.
    this.handles = [line, ...markers];
  }

  private addGraphics(order: number): Graphics {
    const graphics = new Graphics();
    graphics.zIndex = order;
    // Markers must not change the pen's box, which is saved in its record.
    graphics.measurable = false;
    return this.pen.addChild(graphics);
  }

  private redraw(): void {
    this.pen.drawLine();
    this.drawPoints();
  }

  private listenToAnchor(marker: Graphics, index: number): void {
    marker.eventMode = 'static';
    const release = this.onRelease(() => {
      this.draggedAnchor = NONE;
    });
    marker
      .on('pointerdown', (event) => {
        event.stopPropagation();
        this.draggedAnchor = index;
        this.editedAnchor = index;
        this.drawPoints();
        this.drawControlPoints();
      })
      .on('globalpointermove', (event) => {
        // PixiJS reports these moves wherever the pointer is, so each marker checks that the drag
        // is its own. The position is taken in the pen's coordinates, like the points.
        if (this.draggedAnchor === index) this.moveAnchor(index, event.getLocalPosition(this.pen));
      })
      .on('pointerup', release)
      .on('pointerupoutside', release)
      .on(GestureEvent.DOUBLE_CLICK, () => this.toggleHandles(index));
  }

  private moveAnchor(index: number, to: Point): void {
    const { points, controlPoints } = this.pen;
    const { x, y } = points[index]!;
    points[index] = { x: to.x, y: to.y };
    // The handles move along. When the anchor goes from (10, 10) to (15, 12), a handle at (20, 10)
    // goes to (25, 12).
    for (const handle of controlPoints[index] ?? []) {
      handle.x += to.x - x;
      handle.y += to.y - y;
    }
    this.redraw();
    this.drawControlPoints();
  }

  /** Makes a corner smooth, and a smooth anchor a corner. */
  private toggleHandles(index: number): void {
    const { points, controlPoints } = this.pen;
    this.draggedAnchor = NONE;
    this.editedAnchor = index;
    if (controlPoints[index]) delete controlPoints[index];
    else {
      // The neighbours wrap around. With 4 anchors, the one after the last is 0, as (3 + 1) % 4 is
      // 0, and at(-1) gives the last as the one before the first.
      const next = points[(index + 1) % points.length];
      const { cp1, cp2 } = calcNodeControlPoints(points.at(index - 1), points[index]!, next);
      controlPoints[index] = [cp1, cp2];
    }
    this.redraw();
    this.drawControlPoints();
  }

  private listenToHandle(marker: Graphics, index: number): void {
    marker.eventMode = 'static';
    const release = this.onRelease(() => {
      this.draggedHandle = NONE;
    });
    marker
      .on('pointerdown', (event) => {
        event.stopPropagation();
        this.draggedHandle = index;
      })
      .on('globalpointermove', (event) => {
        if (this.draggedHandle === index) this.moveHandle(index, event.getLocalPosition(this.pen));
      })
      .on('pointerup', release)
      .on('pointerupoutside', release);
  }

  /** Moves a handle. The opposite one mirrors it. */
  private moveHandle(index: number, { x, y }: Point): void {
    const anchor = this.pen.points[this.editedAnchor]!;
    const pair = this.pen.controlPoints[this.editedAnchor]!;
    pair[index] = { x, y };
    // The other index of the pair is 1 for 0 and 0 for 1.
    if (pair.length === 2) pair[1 - index] = mirrorPoint(pair[index], anchor);
    this.redraw();
    // The markers are moved, not rebuilt with drawControlPoints(), which would destroy the one
    // being dragged along with its listeners.
    const [line, ...markers] = this.handles;
    line!
      .clear()
      .poly(
        pair.flatMap((point) => [point.x, point.y]),
        false,
      )
      .stroke({ color: 0, pixelLine: true });
    for (const [at, position] of pair.entries()) markers[at]!.position.copyFrom(position);
  }

  private onRelease(drop: () => void) {
    return (event: FederatedPointerEvent) => {
      event.stopPropagation();
      // The drag is over before the event goes out. Releasing without having moved emits it too.
      drop();
      this.pen.emit(DrawEvent.DRAW_UPDATE, this.pen);
    };
  }
}

function removeAll(markers: Graphics[]): Graphics[] {
  // Destroying a PixiJS object also takes it out of its parent. The empty list then replaces the
  // caller's.
  for (const marker of markers) marker.destroy();
  return [];
}

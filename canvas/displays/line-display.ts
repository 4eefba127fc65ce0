/*
 * Keeps a straight line as the display's position, where it starts, and an end point relative to
 * that. Drawing with a tool, reading a record or taking over an SVG element sets the end point,
 * and the base class then rebuilds the outline, the box and the hit area from it. Moving the line
 * therefore leaves the end point as it is.
 */
import type { Container, FederatedPointerEvent } from 'pixi.js';
import { PathData } from '../geometry/path-data';
import type { Point, Rect } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType, ViewType } from '../vocab/display-types';
import { isShiftHeld } from './drag-box';
import { registerDisplay } from './factory';
import { boxOfLines, type GraphicRecord, KGraphic } from './k-graphic';
import { readSvgPoints, type SvgShape } from './svg-shape';

const HIT_HALF_WIDTH = 3;

export type LineRecord = GraphicRecord & { type: typeof DisplayType.LINE; endPoint: Point };

/** A straight line that starts at the display's origin. */
export class LineDisplay extends KGraphic {
  override lockRatio = false;
  endPoint: Point = { x: 0, y: 0 };

  constructor(record?: DisplayPatch) {
    super();
    this.init(record, { type: DisplayType.LINE, isClosePath: false });
  }

  protected override buildPath(): PathData {
    const path = new PathData();
    path.moveTo(0, 0);
    path.lineTo(this.endPoint.x, this.endPoint.y);
    return path;
  }

  protected override measure(bounds: Rect): Rect {
    return boxOfLines(bounds);
  }

  protected override setUpHitArea(): void {
    // The band stops level with both ends: for a line from (0, 0) to (10, 0) it covers x from 0 to
    // 10 and y from -3 to 3.
    this.addLineHitArea({ x: 0, y: 0 }, this.endPoint, HIT_HALF_WIDTH);
  }

  /** With Shift, the line is level or upright. */
  update(point: Point, event?: FederatedPointerEvent): void {
    const dx = point.x - this.x;
    const dy = point.y - this.y;
    const isAcross = Math.abs(dx) > Math.abs(dy);
    // A line begun at (10, 10) and drawn to (40, 22) gets the end point (30, 0) with Shift and
    // (30, 12) without. If both distances are equal, Shift makes it upright.
    this.endPoint = isShiftHeld(event) ? { x: isAcross ? dx : 0, y: isAcross ? 0 : dy } : { x: dx, y: dy };
    this.draw();
  }

  override end(point: Point, event?: FederatedPointerEvent): void {
    this.update(point, event);
    super.end();
  }

  override transformUpdate(): void {
    this.reDraw();
  }

  /**
   * Scaling an upright or level line across has no visible effect, so it is undone. Otherwise it would show up once the line
   * is bent.
   */
  override transformCommit(): void {
    // Has to happen before the base call, which redraws the line for the scale it finds.
    if (this.endPoint.x === 0) this.scale.x = 1;
    if (this.endPoint.y === 0) this.scale.y = 1;
    super.transformCommit();
  }

  override hasVisiblePaintArea(): boolean {
    if (this.viewType === ViewType.PRINT && !this.isStrokeStyleVisible()) return false;
    return super.hasVisiblePaintArea();
  }

  override toJSON(relativeContainer: Container): LineRecord {
    const endPoint = { ...this.endPoint };
    return Object.assign(super.toJSON(relativeContainer), { type: DisplayType.LINE, endPoint });
  }

  protected override parseShape({ endPoint }: DisplayPatch & { endPoint?: Point }): boolean {
    if (!endPoint) return false;
    this.endPoint = { x: endPoint.x, y: endPoint.y };
    return true;
  }

  embedLine({ x1, y1, x2, y2 }: SVGLineElement): void {
    this.embedPoints([x1, y1, x2, y2].map((length) => length.baseVal.value));
  }

  embedPolyline(element: SVGPolylineElement): void {
    this.embedPoints(readSvgPoints(element));
  }

  /**
   * Only the first two points count, and missing numbers become 0. From 5, 5, 20, 15 come the
   * position (5, 5) and the end point (15, 10).
   */
  private embedPoints([x1 = 0, y1 = 0, x2 = 0, y2 = 0]: number[]): void {
    this.position.set(x1, y1);
    this.endPoint = { x: x2 - x1, y: y2 - y1 };
    this.draw();
  }

  override getSVGShape(): SvgShape {
    return { tag: 'line', attrs: { x1: 0, y1: 0, x2: this.endPoint.x, y2: this.endPoint.y } };
  }
}

registerDisplay(DisplayType.LINE, (record) => new LineDisplay(record));

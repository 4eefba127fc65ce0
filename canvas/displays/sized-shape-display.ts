import type { FederatedPointerEvent } from 'pixi.js';
import { scaling } from '../geometry/matrix';
import type { PathData } from '../geometry/path-data';
import type { Matrix, Point, Rect } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DragShapeDisplay } from './drag-shape-display';

/** A shape that fills its own width and height, and remembers the direction in which it was drawn. */
export abstract class SizedShapeDisplay extends DragShapeDisplay {
  isCCW = false;
  /** Mirrors the path while the user drags to the left or upwards. */
  private dragMirror?: Matrix;

  protected override measure(): Rect {
    return { x: 0, y: 0, width: this.originWidth, height: this.originHeight };
  }

  override update(point: Point, event?: FederatedPointerEvent, anchor: Point = this.position): void {
    this.dragMirror = scaling(Math.sign(point.x - anchor.x) || 1, Math.sign(point.y - anchor.y) || 1);
    super.update(point, event, anchor);
  }

  override end(point: Point, event?: FederatedPointerEvent, anchor: Point = this.position): void {
    this.isCCW = point.x < anchor.x;
    super.end(point, event, anchor);
  }

  override done(): void {
    this.dragMirror = undefined;
    super.done();
  }

  protected override parseShape(_record: DisplayPatch): boolean {
    const drawn = this.getLocalBounds();
    return this.originWidth !== drawn.width || this.originHeight !== drawn.height;
  }

  override toPathData(): PathData {
    const path = super.toPathData();
    return this.dragMirror ? path.transform(this.dragMirror) : path;
  }
}

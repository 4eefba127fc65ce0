import { rotatePoint } from './points';
import { boundsToRect, rectCorners } from './rects';
import type { Bounds, Point, Rect } from './types';

/** A rectangle turned about its centre. */
export class OrientedBounds {
  constructor(
    public innerBounds: Rect = { x: 0, y: 0, width: 0, height: 0 },
    public rotation = 0,
  ) {}

  /** Takes a box from coordinates that are turned by the rotation about the origin. An empty box stays empty. */
  setFromTurnedFrame(box: Bounds, rotation: number): this {
    this.innerBounds = boundsToRect(box);
    this.rotation = rotation;
    if (box.minX <= box.maxX) this.center = rotatePoint(this.center, rotation);
    return this;
  }

  get center(): Point {
    const { x, y, width, height } = this.innerBounds;
    return { x: x + width / 2, y: y + height / 2 };
  }

  set center({ x, y }: Point) {
    const { width, height } = this.innerBounds;
    this.innerBounds = { x: x - width / 2, y: y - height / 2, width, height };
  }

  /** The corners, clockwise from the top left. */
  get hull(): Point[] {
    const { center, rotation } = this;
    return rectCorners(this.innerBounds).map((corner) => rotatePoint(corner, rotation, center));
  }

  get topLeft(): Point {
    return this.hull[0]!;
  }

  get topRight(): Point {
    return this.hull[1]!;
  }

  get bottomRight(): Point {
    return this.hull[2]!;
  }

  get bottomLeft(): Point {
    return this.hull[3]!;
  }

  contains(point: Point): boolean {
    const { x, y, width, height } = this.innerBounds;
    const { x: px, y: py } = rotatePoint(point, -this.rotation, this.center);
    return px >= x && px <= x + width && py >= y && py <= y + height;
  }
}

/*
 * Keeps a box in its own coordinates together with an optional matrix, and answers questions about
 * it in outer coordinates. The outer box is computed on first request and cached. Every setter
 * clears that cache, so changes have to go through the setters.
 */
import { applyMatrix, invertMatrix } from './matrix';
import { boundsCorners, pointsBounds } from './rects';
import type { Bounds, Matrix, Point } from './types';

/**
 * Measured in the box's own coordinates, since `contains` maps the point back first. It absorbs
 * rounding from the inverse matrix.
 */
const TOUCH = 0.001;

/** A box in its own coordinates, with a matrix that leads from there to the outside. */
export class MatrixBBox implements Bounds {
  private readonly box: Bounds;
  private own?: Matrix;
  private outer?: Bounds;

  constructor(box: Bounds = { minX: 0, minY: 0, maxX: 0, maxY: 0 }, matrix?: Matrix) {
    this.box = { minX: box.minX, minY: box.minY, maxX: box.maxX, maxY: box.maxY };
    this.matrix = matrix;
  }

  get minX(): number {
    return this.box.minX;
  }
  set minX(value: number) {
    this.change({ minX: value });
  }
  get minY(): number {
    return this.box.minY;
  }
  set minY(value: number) {
    this.change({ minY: value });
  }
  get maxX(): number {
    return this.box.maxX;
  }
  set maxX(value: number) {
    this.change({ maxX: value });
  }
  get maxY(): number {
    return this.box.maxY;
  }
  set maxY(value: number) {
    this.change({ maxY: value });
  }

  /**
   * Writing to the fields of the returned matrix would leave the cached outer box stale; assign a
   * whole matrix instead.
   */
  get matrix(): Matrix | undefined {
    return this.own;
  }
  set matrix(matrix: Matrix | undefined) {
    if (matrix) {
      const { a, b, c, d, tx, ty } = matrix;
      // A copy, so that later changes to the caller's matrix cannot bypass the cache.
      this.own = { a, b, c, d, tx, ty };
    } else this.own = undefined;
    this.outer = undefined;
  }

  private change(sides: Partial<Bounds>): void {
    Object.assign(this.box, sides);
    this.outer = undefined;
  }

  /**
   * Returns the live box, so later changes show in it.
   */
  getBounds(): Bounds {
    return this.box;
  }

  /** The upright box around it, in outer coordinates. */
  getMatrixBounds(): Bounds {
    if (!this.own) return this.box;
    this.outer ??= pointsBounds(this.toPoints());
    return this.outer;
  }

  setBounds({ minX, minY, maxX, maxY }: Bounds, matrix?: Matrix): this {
    this.change({ minX, minY, maxX, maxY });
    this.matrix = matrix;
    return this;
  }

  /** Whether a point, in outer coordinates, lies in the box or on its edge. */
  contains(point: Point): boolean {
    // With a scaling of 2 and a box up to 10, the outer point 20 maps back to 10, which is on the
    // edge.
    const { x, y } = this.own ? applyMatrix(invertMatrix(this.own), point) : point;
    const { minX, minY, maxX, maxY } = this.box;
    return x >= minX - TOUCH && y >= minY - TOUCH && x <= maxX + TOUCH && y <= maxY + TOUCH;
  }

  toPoints(): Point[] {
    return boundsCorners(this.box, this.own);
  }
}

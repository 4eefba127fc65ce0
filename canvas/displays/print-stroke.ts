import { decomposeMatrixToTransform, invertMatrix } from '../geometry/matrix';
import { approxEqual } from '../geometry/numbers';
import type { Matrix } from '../geometry/types';
import { isPaintOpaque } from '../paint/display-style';
import { type StrokedPath, strokeTriangles } from '../path/stroke-triangles';
import type { StrokePaint } from '../vocab/display-style';
import { PaintedMesh } from './painted-mesh';

/** The fields of a paint that affect the stroke's shape. */
const SHAPE_FIELDS = ['width', 'cap', 'join', 'miterLimit', 'alignment'] as const;

/**
 * The stroke of a display in the print view. To keep its width, it is drawn in millimetres along the scaled and skewed path,
 * and the mesh's own transform undoes the display's scale and skew.
 */
export class PrintStroke extends PaintedMesh {
  /** True if the stroke was drawn roughly, as the path kit isn't loaded. */
  isMakeshift = false;
  private drawn?: { stroked: StrokedPath; frame: Matrix; paint: StrokePaint };

  /** Redraws the stroke if its shape has changed. Returns whether it had. */
  follow(stroked: StrokedPath, local: Matrix, paint: StrokePaint): boolean {
    const frame = scaleAndSkew(local);
    const { drawn } = this;
    if (
      drawn?.stroked === stroked &&
      isSameFrame(drawn.frame, frame) &&
      SHAPE_FIELDS.every((field) => drawn.paint[field] === paint[field]) &&
      isPaintOpaque(drawn.paint) === isPaintOpaque(paint)
    ) {
      return false;
    }
    this.drawn = { stroked, frame, paint };
    const triangles = strokeTriangles(stroked, frame, paint);
    this.isMakeshift = !!triangles.isMakeshift;
    this.setShape(triangles);
    decomposeMatrixToTransform(this, invertMatrix(frame));
    return true;
  }
}

/** The matrix without its translation, its rotation and its flip, so that a stroke's gradient is mirrored with the shape. */
export function scaleAndSkew({ a, b, c, d }: Matrix): Matrix {
  const scale = Math.hypot(a, b);
  return { a: scale, b: 0, c: (a * c + b * d) / scale, d: Math.abs(a * d - b * c) / scale, tx: 0, ty: 0 };
}

function isSameFrame(one: Matrix, other: Matrix): boolean {
  return approxEqual(one.a, other.a) && approxEqual(one.c, other.c) && approxEqual(one.d, other.d);
}

/*
 * Builds, combines and takes apart 2D affine matrices, which map a point to (a·x + c·y + tx, b·x +
 * d·y + ty). Longer chains are reduced to `multiplyMatrices`, where the second argument acts
 * first. The functions return new values, except that decomposing writes into the given transform.
 */
import { toPrecisionNumber } from './numbers';
import type { Matrix, Point } from './types';

/**
 * `matrixOf` without steps returns this very object, so it must not be changed.
 */
export const IDENTITY: Readonly<Matrix> = { a: 1, b: 0, c: 0, d: 1, tx: 0, ty: 0 };

/** `a` after `b`: the result applies `b` first. */
export function multiplyMatrices(a: Matrix, b: Matrix): Matrix {
  return {
    a: a.a * b.a + a.c * b.b,
    b: a.b * b.a + a.d * b.b,
    c: a.a * b.c + a.c * b.d,
    d: a.b * b.c + a.d * b.d,
    tx: a.a * b.tx + a.c * b.ty + a.tx,
    ty: a.b * b.tx + a.d * b.ty + a.ty,
  };
}

/**
 * A determinant of 0, as from a scale of 0, yields infinite or NaN fields instead of an error.
 */
export function invertMatrix({ a, b, c, d, tx, ty }: Matrix): Matrix {
  const determinant = a * d - b * c;
  return {
    a: d / determinant,
    b: -b / determinant,
    c: -c / determinant,
    d: a / determinant,
    tx: (c * ty - d * tx) / determinant,
    ty: (b * tx - a * ty) / determinant,
  };
}

/** The matrix relative to the reference. */
export function relativeMatrix(matrix: Matrix, reference: Matrix): Matrix {
  // Applies the matrix, then undoes the reference: a shift by 15 relative to a shift by 10 is a
  // shift by 5.
  return multiplyMatrices(invertMatrix(reference), matrix);
}

export function applyMatrix({ a, b, c, d, tx, ty }: Matrix, { x, y }: Point): Point {
  return { x: a * x + c * y + tx, y: b * x + d * y + ty };
}

export function translation(tx: number, ty: number): Matrix {
  return { ...IDENTITY, tx, ty };
}

export function scaling(a: number, d = a): Matrix {
  return { ...IDENTITY, a, d };
}

/** Positive angles turn clockwise on the screen. */
export function rotation(radians: number): Matrix {
  const cosine = Math.cos(radians);
  const sine = Math.sin(radians);
  return { a: cosine, b: sine, c: -sine, d: cosine, tx: 0, ty: 0 };
}

/** Combines matrices. They are applied in the given order. */
export function matrixOf(...steps: Matrix[]): Matrix {
  // Each step goes first in the product because it acts last. Shifting by 10 and then scaling by 2
  // takes x = 1 to 22.
  return steps.reduce((done, step) => multiplyMatrices(step, done), IDENTITY);
}

export function rotationAboutPoint({ x, y }: Point, degrees: number): Matrix {
  // Moves the point to the origin, turns, and moves back. A turn by 90 degrees about (10, 0) takes
  // (11, 0) to (10, 1).
  return matrixOf(translation(-x, -y), rotation((degrees / 180) * Math.PI), translation(x, y));
}

export function matrixToArray(
  matrix: Matrix,
  { relMat, fractionPrecision }: { relMat?: Matrix; fractionPrecision?: number } = {},
): [number, number, number, number, number, number] {
  const { a, b, c, d, tx, ty } = relMat ? relativeMatrix(matrix, relMat) : matrix;
  const round = (value: number) => toPrecisionNumber(value, fractionPrecision);
  return [round(a), round(b), round(c), round(d), round(tx), round(ty)];
}

/** The fields of a scene-graph transform. */
export interface TransformFields {
  position: Point;
  pivot: Point;
  scale: Point;
  skew: Point;
  rotation: number;
}

/** Sets the transform so that it results in the matrix, with the given rotation. */
export function decomposeMatrixToTransform<T extends TransformFields>(
  transform: T,
  { a, b, c, d, tx, ty }: Matrix,
  rotation = Math.atan2(b, a),
  pivot: Point = transform.pivot,
): T {
  const { x, y } = pivot;
  transform.pivot.x = x;
  transform.pivot.y = y;
  transform.rotation = rotation;
  // The skews hold what the rotation doesn't explain of each axis's direction; for a pure rotation
  // both are 0.
  transform.skew.x = rotation - Math.atan2(-c, d);
  transform.skew.y = Math.atan2(b, a) - rotation;
  // Lengths are never negative, so a mirrored matrix shows up in the rotation and skew instead.
  transform.scale.x = Math.hypot(a, b);
  transform.scale.y = Math.hypot(c, d);
  // This is where the matrix sends the pivot. With scale 2, tx 10 and pivot x 5, it is 20.
  transform.position.x = tx + x * a + y * c;
  transform.position.y = ty + x * b + y * d;
  return transform;
}

import type { Container } from 'pixi.js';
import {
  decomposeMatrixToTransform,
  IDENTITY,
  invertMatrix,
  multiplyMatrices,
  relativeMatrix,
} from '../geometry/matrix';
import type { Matrix } from '../geometry/types';

function localMatrix(display: Container): Matrix {
  display.updateLocalTransform();
  return display.localTransform;
}

/**
 * The matrix from the display's coordinates to the stage's, from the present transforms. The scene graph's own matrix may be
 * as old as the last frame.
 */
export function worldMatrix(display: Container | null): Matrix {
  let matrix: Matrix = IDENTITY;
  for (let at = display; at; at = at.parent) matrix = multiplyMatrices(localMatrix(at), matrix);
  return matrix;
}

/** The matrix from the display's coordinates to those of another one. Undefined for the display itself. */
export function displayMatrixRelativeTo(display: Container, other?: Container): Matrix | undefined {
  if (!other) return worldMatrix(display);
  return other === display ? undefined : matrixIn(display, other);
}

/**
 * The matrix from the display's coordinates to the container's. If the display lies inside of the container, no matrix is
 * inverted, so there are no rounding errors.
 */
export function matrixIn(display: Container, container: Container): Matrix {
  let matrix: Matrix = IDENTITY;
  for (let at: Container | null = display; at; at = at.parent) {
    if (at === container) return matrix;
    matrix = multiplyMatrices(localMatrix(at), matrix);
  }
  return relativeMatrix(matrix, worldMatrix(container));
}

/** Writes a local matrix into the display's transform; its pivot stays. */
export function setTransformFromMatrix(display: Container, matrix: Matrix): void {
  decomposeMatrixToTransform(display, matrix);
}

/** Returns a function that restores the display's transform exactly. */
export function rememberTransform(display: Container): () => void {
  const { position, pivot, rotation, scale, skew } = display;
  const points = [position, pivot, scale, skew].map((point) => ({ point, x: point.x, y: point.y }));
  return () => {
    for (const { point, x, y } of points) point.set(x, y);
    display.rotation = rotation;
  };
}

/** Moves, turns or scales the display by a matrix of the stage's coordinates. */
export function applyWorldMatrix(display: Container, matrix: Matrix): void {
  const parent = worldMatrix(display.parent);
  const world = multiplyMatrices(matrix, multiplyMatrices(parent, localMatrix(display)));
  setTransformFromMatrix(display, multiplyMatrices(invertMatrix(parent), world));
}

/**
 * Displays without a size, such as a component with a blank text, give a matrix that isn't finite. It would make all
 * displays vanish.
 */
export function applyWorldMatrixToAll(displays: Container[], matrix: Matrix): void {
  const { a, b, c, d, tx, ty } = matrix;
  if (![a, b, c, d, tx, ty].every(Number.isFinite)) return;
  for (const display of displays) applyWorldMatrix(display, matrix);
}

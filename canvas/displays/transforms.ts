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

/** From the display's coordinates to the stage's, as the transforms stand now; what was rendered last may be older. */
export function worldMatrix(display: Container | null): Matrix {
  let matrix: Matrix = IDENTITY;
  for (let at = display; at; at = at.parent) matrix = multiplyMatrices(localMatrix(at), matrix);
  return matrix;
}

/** From the display's coordinates to those of another one; nothing for the display itself. */
export function displayMatrixRelativeTo(display: Container, other?: Container): Matrix | undefined {
  if (!other) return worldMatrix(display);
  return other === display ? undefined : matrixIn(display, other);
}

/** The same, the identity for the display itself. Inside of the container nothing is inverted, and so nothing lost. */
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

/** The answer sets the display's transform back to the last bit. */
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

/** What has no size, such as a component of a blank, has no place either: it would take all others away with it. */
export function applyWorldMatrixToAll(displays: Container[], matrix: Matrix): void {
  const { a, b, c, d, tx, ty } = matrix;
  if (![a, b, c, d, tx, ty].every(Number.isFinite)) return;
  for (const display of displays) applyWorldMatrix(display, matrix);
}

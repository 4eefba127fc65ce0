import type { Triangles } from '../kit/tessellator';
import type { Contour } from './outline';

/**
 * Fills a simple contour with one triangle for each edge, all meeting in the middle. This works for circles, rectangles,
 * stars and others whose whole outline can be seen from the middle, and is much faster than a tessellation. Undefined for
 * other contours.
 */
export function fanTriangles(contour: Contour): Triangles | undefined {
  const count = contour.length / 2;
  if (count < 3) return undefined;
  let centreX = 0;
  let centreY = 0;
  for (let at = 0; at < contour.length; at += 2) {
    centreX += contour[at]! / count;
    centreY += contour[at + 1]! / count;
  }
  if (!runsOnceAround(contour, centreX, centreY)) return undefined;

  const vertices = new Float32Array(contour.length + 2);
  vertices.set(contour);
  vertices[contour.length] = centreX;
  vertices[contour.length + 1] = centreY;
  const elements = new Uint32Array(3 * count);
  for (let point = 0; point < count; point++) {
    elements[3 * point] = count;
    elements[3 * point + 1] = point;
    elements[3 * point + 2] = (point + 1) % count;
  }
  return { vertices, elements };
}

function runsOnceAround(contour: Contour, centreX: number, centreY: number): boolean {
  let fromX = contour.at(-2)! - centreX;
  let fromY = contour.at(-1)! - centreY;
  let direction = 0;
  let rounds = 0;
  for (let at = 0; at < contour.length; at += 2) {
    const toX = contour[at]! - centreX;
    const toY = contour[at + 1]! - centreY;
    const turn = fromX * toY - fromY * toX;
    if (turn * direction < 0 || Number.isNaN(turn)) return false;
    direction ||= Math.sign(turn);
    // Counts how often the line crosses the height of the centre upwards, which is once per turn around it.
    if (fromY < 0 && toY >= 0) rounds++;
    fromX = toX;
    fromY = toY;
  }
  return direction !== 0 && rounds === 1;
}

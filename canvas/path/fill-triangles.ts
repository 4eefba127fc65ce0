/*
 * Turns contours into triangles by the cheapest way that works: a fan for one simple contour,
 * otherwise a tessellation of separate bunches, cut up where they are too large, whose results are
 * joined.
 */
import type { FillRule } from '../geometry/fill-rule';
import { type Triangles, tessellateContours } from '../kit/tessellator';
import { bunchContours } from './bunches';
import { cutOutline } from './cut-outline';
import { fanTriangles } from './fan';
import type { Contour } from './outline';

export function fillTriangles(contours: Contour[], fillRule: FillRule): Triangles {
  // Tried first, as most displays are a single simple shape.
  const fan = contours.length === 1 && fanTriangles(contours[0]!);
  if (fan) return fan;
  const readable = contours.filter((contour) => contour.every(Number.isFinite));
  // Bunches have separate boxes, so no contour can change the winding or crossings inside another
  // bunch.
  const parts = bunchContours(readable).flatMap((bunch) => cutOutline(bunch));
  return joinTriangles(
    parts.map((part) => {
      const partFan = part.length === 1 && fanTriangles(part[0]!);
      return partFan || tessellateContours({ contours: part, fillRule });
    }),
  );
}

function joinTriangles(parts: Triangles[]): Triangles {
  if (parts.length === 1) return parts[0]!;
  const count = (list: keyof Triangles) => parts.reduce((sum, part) => sum + part[list].length, 0);
  const elements = new Uint32Array(count('elements'));
  const vertices = new Float32Array(count('vertices'));
  let element = 0;
  let vertex = 0;
  for (const part of parts) {
    vertices.set(part.vertices, vertex);
    // Corners count points, but vertex counts coordinates. After a part with 12 coordinates,
    // corner 0 becomes 6.
    for (const corner of part.elements) elements[element++] = corner + vertex / 2;
    vertex += part.vertices.length;
  }
  return { elements, vertices };
}

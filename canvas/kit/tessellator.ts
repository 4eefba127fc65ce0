import libtess from 'libtess';
import { addPointToBounds, emptyBounds } from '../geometry/rects';

export interface Triangles {
  /** Three vertex indices for each triangle. */
  elements: Uint32Array;
  /** Two coordinates for each vertex. */
  vertices: Float32Array;
}

interface Vertex {
  x: number;
  y: number;
  /** Undefined until a triangle uses it. */
  index?: number;
}

/** How many steps the longer side of an outline has at most. In a drawing of 20 cm, a step is 4 µm. */
const STEPS = 2 ** 16;

/** Triangles for the area inside of the contours, which are flat lists of coordinates. */
export function tessellateContours({
  contours,
  fillRule = 'evenodd',
}: {
  contours: ArrayLike<number>[];
  fillRule?: 'nonzero' | 'evenodd';
}): Triangles {
  const vertices: number[] = [];
  const elements: number[] = [];
  const { gluEnum, windingRule } = libtess;
  const tessellator = new libtess.GluTesselator();
  tessellator.gluTessCallback(gluEnum.GLU_TESS_VERTEX_DATA, (vertex: Vertex) => {
    vertex.index ??= vertices.push(vertex.x, vertex.y) / 2 - 1;
    elements.push(vertex.index);
  });
  tessellator.gluTessCallback(
    gluEnum.GLU_TESS_COMBINE,
    // Two vertices in the same place become one, two lines that cross have four.
    ([x, y]: [number, number], vertices: Vertex[]): Vertex => (vertices[2] ? { x, y } : vertices[0]!),
  );
  // With this callback, there are no fans and strips, only triangles.
  tessellator.gluTessCallback(gluEnum.GLU_TESS_EDGE_FLAG, () => {});
  const { GLU_TESS_WINDING_ODD, GLU_TESS_WINDING_NONZERO } = windingRule;
  tessellator.gluTessProperty(
    gluEnum.GLU_TESS_WINDING_RULE,
    fillRule === 'evenodd' ? GLU_TESS_WINDING_ODD : GLU_TESS_WINDING_NONZERO,
  );
  tessellator.gluTessNormal(0, 0, 1);
  tessellator.gluTessBeginPolygon();
  const step = stepFor(contours);
  for (const contour of contours) {
    tessellator.gluTessBeginContour();
    let last: number[] | undefined;
    for (let at = 0; at < contour.length; at += 2) {
      const [x, y] = [contour[at]!, contour[at + 1]!];
      const place = [step * Math.round(x / step), step * Math.round(y / step), 0];
      if (place[0] === last?.[0] && place[1] === last?.[1]) continue;
      tessellator.gluTessVertex(place, { x, y } satisfies Vertex);
      last = place;
    }
    tessellator.gluTessEndContour();
  }
  tessellator.gluTessEndPolygon();
  return { elements: new Uint32Array(elements), vertices: new Float32Array(vertices) };
}

/**
 * With round numbers, the tessellator makes no rounding errors. Otherwise it would fill wrong areas where lines nearly meet,
 * and take seconds for thousands of lines in one place.
 */
function stepFor(contours: ArrayLike<number>[]): number {
  const box = emptyBounds();
  for (const contour of contours) {
    for (let at = 0; at < contour.length; at += 2) addPointToBounds(box, contour[at]!, contour[at + 1]!);
  }
  const size = Math.max(box.maxX - box.minX, box.maxY - box.minY);
  return size > 0 ? 2 ** Math.ceil(Math.log2(size)) / STEPS : 1;
}

import tess2 from 'tess2';
import { createTaggedLogger } from '@/common/log';

const log = createTaggedLogger('[tessellator]');

export interface Triangles {
  /** Three vertex indices for each triangle. */
  elements: Uint32Array;
  /** Two coordinates for each vertex. */
  vertices: Float32Array;
}

/**
 * Triangles for the area inside of the contours, which are flat lists of coordinates. Undefined without contours or after a
 * failure.
 */
export function tessellateContours({
  contours,
  fillRule = 'evenodd',
}: {
  contours: ArrayLike<number>[];
  fillRule?: 'nonzero' | 'evenodd';
}): Triangles | undefined {
  if (contours.length === 0) return undefined;
  try {
    const result = tess2.tesselate({
      contours,
      windingRule: fillRule === 'evenodd' ? tess2.WINDING_ODD : tess2.WINDING_NONZERO,
      elementType: tess2.POLYGONS,
      polySize: 3,
      vertexSize: 2,
    });
    return {
      elements: new Uint32Array(result?.elements ?? []),
      vertices: new Float32Array(result?.vertices ?? []),
    };
  } catch (error) {
    log.warn('A fill could not be tessellated:', error);
    return undefined;
  }
}

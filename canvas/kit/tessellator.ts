import tess2 from 'tess2';
import { createTaggedLogger } from '@/common/log';

const log = createTaggedLogger('[tessellator]');

export interface Triangles {
  /** Three vertex indices a triangle. */
  elements: Uint32Array;
  /** Two coordinates a vertex. */
  vertices: Float32Array;
}

/** Triangles of the area that flat coordinate lists enclose; nothing without contours or when it fails. */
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

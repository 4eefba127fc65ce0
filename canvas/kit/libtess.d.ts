/**
 * Types for a polygon tessellator that is driven by calls in a fixed order: callbacks and
 * properties first, then a polygon with its contours and their vertices. Results arrive through
 * the callbacks, not as return values.
 */
declare module 'libtess' {
  class GluTesselator {
    gluTessCallback(event: number, callback: (...values: never[]) => void): void;
    gluTessProperty(property: number, value: number): void;
    gluTessNormal(x: number, y: number, z: number): void;
    gluTessBeginPolygon(): void;
    gluTessBeginContour(): void;
    gluTessVertex(place: number[], vertex: unknown): void;
    gluTessEndContour(): void;
    gluTessEndPolygon(): void;
  }

  const libtess: {
    GluTesselator: typeof GluTesselator;
    gluEnum: Record<
      'GLU_TESS_VERTEX_DATA' | 'GLU_TESS_COMBINE' | 'GLU_TESS_EDGE_FLAG' | 'GLU_TESS_WINDING_RULE',
      number
    >;
    windingRule: Record<'GLU_TESS_WINDING_ODD' | 'GLU_TESS_WINDING_NONZERO', number>;
  };
  export default libtess;
}

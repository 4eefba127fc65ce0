/**
 * Types the default export of tess2: flat contours and a winding rule go in, vertices with
 * elements or undefined come out.
 */
declare module 'tess2' {
  interface Tessellation {
    vertices: number[];
    elements: number[];
  }

  const tess2: {
    WINDING_ODD: number;
    WINDING_NONZERO: number;
    POLYGONS: number;
    tesselate(options: {
      contours: ArrayLike<number>[];
      windingRule: number;
      elementType: number;
      polySize: number;
      vertexSize: number;
    }): Tessellation | undefined;
  };
  export default tess2;
}

declare module 'potrace-js/src/index.js' {
  interface Point {
    x: number;
    y: number;
  }

  export class Bitmap {
    constructor(width: number, height: number);
    width: number;
    height: number;
    /** 1 for ink, row by row. */
    data: Int8Array;
  }

  /** `c` holds three points a segment; a corner uses the last two, as the ends of two lines. */
  interface Curve {
    n: number;
    tag: ('CURVE' | 'CORNER')[];
    c: Point[];
  }

  export function traceBitmap(
    bitmap: Bitmap,
    options: {
      turnpolicy: 'black' | 'white' | 'left' | 'right' | 'minority' | 'majority';
      turdsize: number;
      optcurve: boolean;
      alphamax: number;
      opttolerance: number;
    },
  ): { curve: Curve }[];
}

declare module 'potrace-js/src/processPath.js' {
  interface Point {
    x: number;
    y: number;
  }

  /** A closed boundary on the grid of the cells; the library's own `Path` overflows the stack with long ones. */
  export interface Boundary {
    points: Point[];
    isHole: boolean;
    curve: object;
    /** Called for holes, when `curve` has its vertices. */
    reverse(): void;
  }

  /** Gives every boundary its `curve`. */
  export default function processPath(
    boundaries: Boundary[],
    options: { optcurve: boolean; alphamax: number; opttolerance: number },
  ): void;
}

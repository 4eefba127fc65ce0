declare module 'potrace-js/src/index.js' {
  interface Point {
    x: number;
    y: number;
  }

  export class Bitmap {
    constructor(width: number, height: number);
    width: number;
    height: number;
    /** Row by row; 1 stands for ink. */
    data: Int8Array;
  }

  /** `c` has three points for each segment. For a corner, the last two are the ends of two lines. */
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

  /** A closed boundary on the grid of cells. The library's own `Path` isn't used, as long ones overflow the stack. */
  export interface Boundary {
    points: Point[];
    isHole: boolean;
    curve: object;
    /** Called for holes after `curve` has got its vertices. */
    reverse(): void;
  }

  /** Sets the `curve` of each boundary. */
  export default function processPath(
    boundaries: Boundary[],
    options: { optcurve: boolean; alphamax: number; opttolerance: number },
  ): void;
}

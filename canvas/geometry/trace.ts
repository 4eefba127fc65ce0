// potrace-js is derived from potrace, which is under the GPL. No other module may import it.
import { Bitmap, traceBitmap } from 'potrace-js/src/index.js';
import { PathData } from './path-data';

export { default as smoothBoundaries } from 'potrace-js/src/processPath.js';

export interface TraceOptions {
  turnpolicy: 'black' | 'white' | 'left' | 'right' | 'minority' | 'majority';
  /** Speckles up to this area are left out. */
  turdsize: number;
  optcurve: boolean;
  alphamax: number;
  opttolerance: number;
}

const TRACE_DEFAULTS: TraceOptions = {
  turnpolicy: 'minority',
  turdsize: 2,
  optcurve: true,
  alphamax: 1,
  opttolerance: 0.2,
};

const OPAQUE = 128;
const DECIMALS = 3;

/** RGBA pixels, such as an `ImageData`. */
export interface Pixels {
  width: number;
  height: number;
  data: ArrayLike<number>;
}

/** The outlines of the opaque areas and their holes, in pixels. */
export function traceAlpha({ width, height, data }: Pixels, options?: Partial<TraceOptions>): PathData {
  // Adds a transparent margin, so that areas at the edge have a closed outline.
  const bitmap = new Bitmap(width + 2, height + 2);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (data[(y * width + x) * 4 + 3]! >= OPAQUE) bitmap.data[(y + 1) * bitmap.width + x + 1] = 1;
    }
  }

  const path = new PathData();
  for (const { curve } of traceBitmap(bitmap, { ...TRACE_DEFAULTS, ...options })) {
    const coordinates = (index: number) => {
      const { x, y } = curve.c[index]!;
      return [x, y].map((value) => Number((value - 1).toFixed(DECIMALS)));
    };
    path.addCommand({ type: 'M', values: coordinates(3 * curve.n - 1) });
    for (let at = 0; at < 3 * curve.n; at += 3) {
      if (curve.tag[at / 3] === 'CURVE') {
        path.addCommand({ type: 'C', values: [at, at + 1, at + 2].flatMap(coordinates) });
      } else {
        path.addCommand({ type: 'L', values: coordinates(at + 1) });
        path.addCommand({ type: 'L', values: coordinates(at + 2) });
      }
    }
    path.closePath();
  }
  return path;
}

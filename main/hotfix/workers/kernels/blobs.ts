import type { Point } from '@/canvas/geometry/types';

/** Bytes for red, green and blue, optionally with a fourth one. */
export interface Picture {
  width: number;
  height: number;
  data: ArrayLike<number>;
}

/** A connected area. `x` and `y` are its centre of mass. */
export interface Blob extends Point {
  label: number;
  /** The index of its first pixel. */
  first: number;
  area: number;
  /** The distance from the centre to the farthest pixel. */
  reach: number;
}

export interface Blobs {
  width: number;
  height: number;
  /** The label of each pixel; 0 for the background. */
  labels: Int32Array;
  blobs: Blob[];
}

export function toGrey({ width, height, data }: Picture): Uint8Array {
  const channels = data.length / (width * height);
  const grey = new Uint8Array(width * height);
  for (let pixel = 0; pixel < grey.length; pixel++) {
    const at = pixel * channels;
    grey[pixel] =
      channels < 3 ? data[at]! : 0.299 * data[at]! + 0.587 * data[at + 1]! + 0.114 * data[at + 2]!;
  }
  return grey;
}

/**
 * The level that best separates the values into two groups (Otsu's method). Values up to this level belong to the lower
 * group.
 */
export function separatingLevel(values: Uint8Array): number {
  const counts = new Float64Array(256);
  for (const value of values) counts[value]!++;
  const total = counts.reduce((sum, count, value) => sum + count * value, 0);
  let [level, widest, below, sumBelow] = [0, -1, 0, 0];
  for (let value = 0; value < 256; value++) {
    below += counts[value]!;
    sumBelow += counts[value]! * value;
    const above = values.length - below;
    if (below === 0 || above === 0) continue;
    const gap = below * above * (sumBelow / below - (total - sumBelow) / above) ** 2;
    if (gap > widest) [level, widest] = [value, gap];
  }
  return level;
}

/** The connected areas of ones in a mask that have at least `smallest` pixels. */
export function findBlobs(
  mask: Uint8Array,
  { width, height }: { width: number; height: number },
  smallest: number,
): Blobs {
  const { starts, ends, roots } = connectedRuns(mask, width);
  const labels = new Int32Array(mask.length);
  const all: Blob[] = [];
  const blobOf: Blob[] = [];
  for (let run = 0; run < roots.length; run++) {
    const [start, length] = [starts[run]!, ends[run]! - starts[run]!];
    const blob = blobOf[roots[run]!] ?? {
      label: all.length + 1,
      first: start,
      area: 0,
      reach: 0,
      x: 0,
      y: 0,
    };
    if (roots[run] === run) all.push(blob);
    blobOf.push(blob);
    labels.fill(blob.label, start, ends[run]);
    const x = start % width;
    blob.area += length;
    blob.x += length * (x + (length - 1) / 2);
    blob.y += length * ((start - x) / width);
  }
  const blobs = all.filter(({ area }) => area >= smallest);
  for (const blob of blobs) {
    blob.x /= blob.area;
    blob.y /= blob.area;
  }
  for (let run = 0; run < roots.length; run++) {
    const blob = blobOf[run]!;
    if (blob.area < smallest) continue;
    const x = starts[run]! % width;
    const down = (starts[run]! - x) / width - blob.y;
    // The farthest pixel of a run is one of its ends.
    const across = Math.max(blob.x - x, x + ends[run]! - 1 - starts[run]! - blob.x);
    blob.reach = Math.max(blob.reach, Math.hypot(across, down));
  }
  return { width, height, labels, blobs };
}

/**
 * The runs of ones in each row, and for each the first run that it is connected to. There are far fewer runs than pixels.
 */
function connectedRuns(mask: Uint8Array, width: number) {
  const starts: number[] = [];
  const ends: number[] = [];
  const roots: number[] = [];
  const rootOf = (run: number) => {
    let root = run;
    while (roots[root] !== root) root = roots[root] = roots[roots[root]!]!;
    return root;
  };
  let above = 0;
  for (let row = 0; row < mask.length; row += width) {
    const first = starts.length;
    for (let at = row; at < row + width; at++) {
      if (mask[at] !== 1) continue;
      const run = starts.push(at) - 1;
      roots.push(run);
      while (at < row + width && mask[at] === 1) at++;
      ends.push(at);
      while (above < first && ends[above]! + width <= starts[run]!) above++;
      for (let other = above; other < first && starts[other]! + width < at; other++) {
        const [one, two] = [rootOf(run), rootOf(other)];
        roots[Math.max(one, two)] = Math.min(one, two);
      }
    }
    above = first;
  }
  for (let run = 0; run < roots.length; run++) roots[run] = roots[roots[run]!]!;
  return { starts, ends, roots };
}

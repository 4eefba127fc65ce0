import type { Point } from '@/canvas/geometry/types';

/** Red, green and blue bytes, with or without a fourth one. */
export interface Picture {
  width: number;
  height: number;
  data: ArrayLike<number>;
}

/** A connected area, with its centre of mass. */
export interface Blob extends Point {
  label: number;
  area: number;
  /** From the centre to the farthest pixel. */
  reach: number;
}

export interface Blobs {
  width: number;
  height: number;
  /** Of each pixel; 0 for the background. */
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

/** The level that separates the two most distinct groups of values (Otsu); those up to it are the lower group. */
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

export function findDarkBlobs(picture: Picture, smallest: number): Blobs {
  const grey = toGrey(picture);
  const level = separatingLevel(grey);
  return findBlobs(
    grey.map((value) => (value <= level ? 1 : 0)),
    picture,
    smallest,
  );
}

/** The connected areas of a mask of ones, from `smallest` pixels on. */
export function findBlobs(
  mask: Uint8Array,
  { width, height }: { width: number; height: number },
  smallest: number,
): Blobs {
  const labels = new Int32Array(mask.length);
  const pixels = new Int32Array(mask.length);
  const blobs: Blob[] = [];
  let label = 0;
  for (let first = mask.indexOf(1); first >= 0; first = mask.indexOf(1, first + 1)) {
    if (labels[first]) continue;
    labels[first] = ++label;
    pixels[0] = first;
    let area = 1;
    let [sumX, sumY] = [0, 0];
    const reachTo = (pixel: number) => {
      if (mask[pixel] !== 1 || labels[pixel]) return;
      labels[pixel] = label;
      pixels[area++] = pixel;
    };
    for (let at = 0; at < area; at++) {
      const pixel = pixels[at]!;
      const x = pixel % width;
      const y = (pixel - x) / width;
      sumX += x;
      sumY += y;
      if (x > 0) reachTo(pixel - 1);
      if (x < width - 1) reachTo(pixel + 1);
      if (y > 0) reachTo(pixel - width);
      if (y < height - 1) reachTo(pixel + width);
    }
    if (area < smallest) continue;
    const [centreX, centreY] = [sumX / area, sumY / area];
    let reach = 0;
    for (let at = 0; at < area; at++) {
      const x = pixels[at]! % width;
      reach = Math.max(reach, Math.hypot(x - centreX, (pixels[at]! - x) / width - centreY));
    }
    blobs.push({ label, area, reach, x: centreX, y: centreY });
  }
  return { width, height, labels, blobs };
}

const LEAST_ROUNDNESS = 0.75;

/** Whether the blob fills the circle around it. */
export function isDisc({ area, reach }: Blob): boolean {
  return area / (Math.PI * (reach + 0.5) ** 2) >= LEAST_ROUNDNESS;
}

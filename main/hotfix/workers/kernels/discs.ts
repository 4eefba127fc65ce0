import { pointDistance } from '@/canvas/geometry/points';
import { type Blob, findBlobs, type Picture } from './blobs';

/** A dark disc on a lighter background. */
export interface Disc extends Blob {
  /** The grey level that separates the disc from its background. */
  level: number;
}

const LEAST_ROUNDNESS = 0.75;
const LEVELS = 15;
/** A blurred disc grows by less than this from one level to the next, in pixels. */
const GROWTH = 2;
/** A spot that appears at fewer levels is wood grain or noise. */
const LEAST_LEVELS = 3;

/**
 * Searches at several grey levels, as one is not enough: on a photo, paper in the shadow may be darker than ink in the
 * light.
 */
export function findDiscs(picture: Picture, grey: Uint8Array, smallest: number): Disc[] {
  const darkest = grey.reduce((least, value) => Math.min(least, value), 255);
  const lightest = grey.reduce((most, value) => Math.max(most, value), 0);
  const found: Disc[][] = [];
  const mask = new Uint8Array(grey.length);
  for (let step = 1; step <= LEVELS; step++) {
    const level = darkest + ((lightest - darkest) * step) / (LEVELS + 1);
    for (let at = 0; at < mask.length; at++) mask[at] = grey[at]! <= level ? 1 : 0;
    const { labels, blobs } = findBlobs(mask, picture, smallest);
    const round = new Map(blobs.filter(isRound).map((blob) => [blob.label, blob]));
    for (const disc of found) {
      const last = disc.at(-1)!;
      // A pixel that is dark at one level is also dark at the next.
      const blob = round.get(labels[last.first]!);
      if (!blob || pointDistance(last, blob) >= last.reach || blob.reach > last.reach + GROWTH) continue;
      disc.push({ ...blob, level });
      round.delete(blob.label);
    }
    for (const blob of round.values()) found.push([{ ...blob, level }]);
  }
  return found.filter(({ length }) => length >= LEAST_LEVELS).map((disc) => disc[disc.length >> 1]!);
}

/** Whether the blob fills the circle around it. */
function isRound({ area, reach }: Blob): boolean {
  return area / (Math.PI * (reach + 0.5) ** 2) >= LEAST_ROUNDNESS;
}

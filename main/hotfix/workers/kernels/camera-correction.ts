import { lerpPoint, pointDistance } from '@/canvas/geometry/points';
import type { Point } from '@/canvas/geometry/types';
import { type Picture, toGrey } from './blobs';
import { findDiscs } from './discs';
import { perspectiveBetween, warpPicture } from './perspective';

const SMALLEST_MARK = 12;
/** The farthest that a mark may be from its expected place, as a fraction of the picture's longer side. */
const SEARCH_RADIUS = 0.06;

/**
 * Corrects what is left after the first calibration: finds the dark round mark near each of the four places, and warps the
 * picture so that the marks lie exactly there. Undefined if a mark is missing.
 */
export function calibrateAgain(
  picture: Picture,
  places: readonly Point[],
): { pixels: Uint8ClampedArray<ArrayBuffer>; marks: Point[] } | undefined {
  const radius = SEARCH_RADIUS * Math.max(picture.width, picture.height);
  const discs = findDiscs(picture, toGrey(picture), SMALLEST_MARK);
  const marks = places.slice(0, 4).flatMap((place) => {
    const near = discs.filter((disc) => pointDistance(disc, place) <= radius);
    near.sort((a, b) => pointDistance(a, place) - pointDistance(b, place));
    return near.slice(0, 1).map(({ x, y }) => ({ x, y }));
  });
  const toSource = marks.length === 4 ? perspectiveBetween(places, marks) : undefined;
  return toSource && { pixels: warpPicture(picture, toSource), marks };
}

/** The corners of the working area in the picture, clockwise from the top left. */
export interface AreaCorners {
  width: number;
  height: number;
  /** The corners when the bed is empty. */
  corners: readonly Point[];
  /** The corners at the surface of material of this thickness, which is nearer to the camera. */
  raised?: { thick: number; corners: readonly Point[] };
}

/** Warps the picture so that the working area fills it, seen from straight above at the surface of the material. */
export function correctPicture(
  data: ArrayLike<number>,
  { width, height, corners, raised }: AreaCorners,
  thick: number,
): Uint8ClampedArray<ArrayBuffer> {
  const part = raised ? thick / raised.thick : 0;
  const seen = corners.map((corner, at) => (raised ? lerpPoint(corner, raised.corners[at]!, part) : corner));
  const [right, bottom] = [width - 1, height - 1];
  const filled = [
    { x: 0, y: 0 },
    { x: right, y: 0 },
    { x: right, y: bottom },
    { x: 0, y: bottom },
  ];
  const toSource = seen.length === 4 ? perspectiveBetween(filled, seen) : undefined;
  if (!toSource) throw new Error('The corners of the working area enclose no area');
  return warpPicture({ width, height, data }, toSource);
}

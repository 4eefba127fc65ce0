import { pointAngle, pointDistance, radToDeg } from '@/canvas/geometry/points';
import type { Point } from '@/canvas/geometry/types';
import { type Picture, toGrey } from './blobs';
import { type Disc, findDiscs } from './discs';

const SMALLEST_DISC = 20;
const SECTORS = 8;
const SAMPLES = 16;
/** How much of each sector must have the same colour. Otherwise anything dark near a disc would look like a code. */
const LEAST_CLEAR = 0.8;
/** Where the ring of sectors is read, in radii of the disc. */
const SECTOR_RINGS = [2.3, 2.5, 2.7];
const SIZE_RATIO = 2;
const MOST_AROUND = 1 / 5;
/** How uneven the rectangle may be, as a fraction of its diagonal. */
const ASKEW = 0.15;

/**
 * The number in a circle code: a dark disc, a light ring as wide as the disc's radius, then a ring of eight sectors, where
 * dark means 1. It is read clockwise from the sector that gives the smallest number, so the picture may be rotated. Null if
 * there is no code.
 */
export function readCircleCode(picture: Picture): number | null {
  const grey = toGrey(picture);
  const discs = findDiscs(picture, grey, SMALLEST_DISC);
  for (const disc of discs.sort((a, b) => b.area - a.area)) {
    if (ringAround(disc, 1.5, picture, grey).includes(true)) continue;
    const code = readSectors(SECTOR_RINGS.map((radii) => ringAround(disc, radii, picture, grey)));
    if (code) return code;
  }
  return null;
}

/** Whether it is dark around the disc, in all directions, at a distance given in radii of the disc. */
function ringAround(
  { x, y, area, level }: Disc,
  radii: number,
  { width, height }: Picture,
  grey: Uint8Array,
): boolean[] {
  const distance = radii * Math.sqrt(area / Math.PI);
  return Array.from({ length: SECTORS * SAMPLES }, (_, at) => {
    const angle = (2 * Math.PI * at) / (SECTORS * SAMPLES);
    const [px, py] = [Math.round(x + distance * Math.cos(angle)), Math.round(y + distance * Math.sin(angle))];
    const isInside = px >= 0 && py >= 0 && px < width && py < height;
    return isInside && grey[py * width + px]! <= level;
  });
}

/** Finds out where the sectors begin: there each of them is most clearly dark or light. */
function readSectors(rings: boolean[][]): number | undefined {
  let best = { clear: 0, bits: [] as boolean[] };
  for (let shift = 0; shift < SAMPLES; shift++) {
    const darkParts = Array.from({ length: SECTORS }, (_, sector) => {
      let dark = 0;
      for (let at = 0; at < SAMPLES; at++) {
        for (const ring of rings) if (ring[(sector * SAMPLES + at + shift) % ring.length]) dark++;
      }
      return dark / SAMPLES / rings.length;
    });
    const clear = Math.min(...darkParts.map((part) => Math.max(part, 1 - part)));
    if (clear > best.clear) best = { clear, bits: darkParts.map((part) => part > 0.5) };
  }
  if (best.clear < LEAST_CLEAR) return undefined;
  const numbers = best.bits.map((_, start) =>
    best.bits.reduce((number, _bit, at) => 2 * number + (best.bits[(start + at) % SECTORS] ? 1 : 0), 0),
  );
  return Math.min(...numbers);
}

export interface PrintAnchors {
  /** The printed discs near the corners, clockwise from the top left, in pixels. */
  anchors: Point[];
  /** How far the print is rotated in the picture, in degrees clockwise. */
  angle: number;
  width: number;
  height: number;
}

/**
 * Finds the four discs that are printed around a design to locate it. Null if there are no four similar discs that form a
 * rectangle.
 */
export function findPrintAnchors(picture: Picture): PrintAnchors | null {
  const grey = toGrey(picture);
  const discs = new Set(
    findDiscs(picture, grey, SMALLEST_DISC).filter((disc) => {
      const ring = ringAround(disc, 1.7, picture, grey);
      // The cells of a honeycomb bed look like discs, too, but lie close together.
      return ring.filter(Boolean).length < ring.length * MOST_AROUND;
    }),
  );
  while (discs.size >= 4) {
    const corners = cornersOf([...discs]);
    const odd = oddOne(corners);
    if (!odd) return isRectangle(corners) ? describe(corners) : null;
    discs.delete(odd);
  }
  return null;
}

type Corners = [Disc, Disc, Disc, Disc];

/** Clockwise from the top left. */
function cornersOf(discs: Disc[]): Corners {
  const farthest = (towards: (disc: Disc) => number) =>
    discs.reduce((best, disc) => (towards(disc) > towards(best) ? disc : best));
  return [
    farthest(({ x, y }) => -x - y),
    farthest(({ x, y }) => x - y),
    farthest(({ x, y }) => x + y),
    farthest(({ x, y }) => y - x),
  ];
}

/** The disc whose size doesn't match the others, such as a speck or a screw next to the print. */
function oddOne(corners: Corners): Disc | undefined {
  const [smallest, small, large, largest] = [...corners].sort((a, b) => a.area - b.area) as Corners;
  if (largest.area <= smallest.area * SIZE_RATIO) return undefined;
  return largest.area / large.area > small.area / smallest.area ? largest : smallest;
}

/** Allows for a camera that is not quite straight. */
function isRectangle(corners: Corners): boolean {
  const [topLeft, topRight, bottomRight, bottomLeft] = corners;
  const diagonal = pointDistance(topLeft, bottomRight);
  const other = pointDistance(topRight, bottomLeft);
  const apart = Math.hypot(
    topLeft.x + bottomRight.x - topRight.x - bottomLeft.x,
    topLeft.y + bottomRight.y - topRight.y - bottomLeft.y,
  );
  const isEven = Math.max(apart, Math.abs(diagonal - other)) <= ASKEW * Math.max(diagonal, other);
  // If the discs lie in a row, some are found as two corners.
  return isEven && new Set(corners).size === 4;
}

function describe(corners: Corners): PrintAnchors {
  const [topLeft, topRight, , bottomLeft] = corners;
  return {
    anchors: corners.map(({ x, y }) => ({ x, y })),
    angle: radToDeg(pointAngle(topLeft, topRight)),
    width: pointDistance(topLeft, topRight),
    height: pointDistance(topLeft, bottomLeft),
  };
}

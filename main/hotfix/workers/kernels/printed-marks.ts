import { pointAngle, pointDistance, radToDeg } from '@/canvas/geometry/points';
import type { Point } from '@/canvas/geometry/types';
import { type Picture, toGrey } from './blobs';
import { type Disc, findDiscs } from './discs';

const SMALLEST_DISC = 20;
const SECTORS = 8;
const SAMPLES = 16;
/** Of each sector: anything dark near a disc would else pass for a code of one. */
const LEAST_CLEAR = 0.8;
/** Within the ring of sectors, in radii of the disc. */
const SECTOR_RINGS = [2.3, 2.5, 2.7];
const SIZE_RATIO = 2;
const MOST_AROUND = 1 / 5;
/** Of the diagonal. */
const ASKEW = 0.15;

/**
 * The number of a circle code: a dark disc, a light ring as wide as the disc's radius, then a ring of eight sectors, a
 * dark one for each 1. Read clockwise from where the number is smallest, so the picture may be turned. Null without code.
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

/** Where it is dark around the disc, at a distance of so many of its radii. */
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

/** Finds where the sectors begin by how clearly each is dark or light. */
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
  /** The printed discs next to the corners, from the top left clockwise, in pixels. */
  anchors: Point[];
  /** Of the print in the picture, in degrees clockwise. */
  angle: number;
  width: number;
  height: number;
}

/** The four discs that are printed around a design to find it again. Null where no four like them lie in a rectangle. */
export function findPrintAnchors(picture: Picture): PrintAnchors | null {
  const grey = toGrey(picture);
  const discs = new Set(
    findDiscs(picture, grey, SMALLEST_DISC).filter((disc) => {
      const ring = ringAround(disc, 1.7, picture, grey);
      // The cells of a honeycomb bed are discs, too, but close to each other.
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

/** From the top left clockwise. */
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

/** Anchors are equally large: a speck or a screw beside the print is none. */
function oddOne(corners: Corners): Disc | undefined {
  const [smallest, small, large, largest] = corners.toSorted((a, b) => a.area - b.area) as Corners;
  if (largest.area <= smallest.area * SIZE_RATIO) return undefined;
  return largest.area / large.area > small.area / smallest.area ? largest : smallest;
}

/** As a camera sees it that may stand a little askew. */
function isRectangle(corners: Corners): boolean {
  const [topLeft, topRight, bottomRight, bottomLeft] = corners;
  const diagonal = pointDistance(topLeft, bottomRight);
  const other = pointDistance(topRight, bottomLeft);
  const apart = Math.hypot(
    topLeft.x + bottomRight.x - topRight.x - bottomLeft.x,
    topLeft.y + bottomRight.y - topRight.y - bottomLeft.y,
  );
  const isEven = Math.max(apart, Math.abs(diagonal - other)) <= ASKEW * Math.max(diagonal, other);
  // Discs in a row are corners twice.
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

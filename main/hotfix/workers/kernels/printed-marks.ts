import { pointAngle, pointDistance, radToDeg } from '@/canvas/geometry/points';
import type { Point } from '@/canvas/geometry/types';
import { type Blob, findDarkBlobs, isDisc, type Picture, separatingLevel, toGrey } from './blobs';

const SMALLEST_DISC = 20;
const SECTORS = 8;
const SAMPLES = 16;
const LEAST_AGREEMENT = 0.85;

/**
 * The number of a circle code: a dark disc, a light ring as wide as the disc's radius, then a ring of eight sectors, a
 * dark one for each 1. Read clockwise from where the number is smallest, so the picture may be turned. Null without code.
 */
export function readCircleCode(picture: Picture): number | null {
  const grey = toGrey(picture);
  const level = separatingLevel(grey);
  const isDark = ({ x, y }: Point, angle: number, distance: number) => {
    const [px, py] = [Math.round(x + distance * Math.cos(angle)), Math.round(y + distance * Math.sin(angle))];
    const isInside = px >= 0 && py >= 0 && px < picture.width && py < picture.height;
    return isInside && grey[py * picture.width + px]! <= level;
  };
  const angles = Array.from(
    { length: SECTORS * SAMPLES },
    (_, at) => (2 * Math.PI * at) / (SECTORS * SAMPLES),
  );
  const discs = findDarkBlobs(picture, SMALLEST_DISC).blobs.filter(isDisc);
  for (const disc of discs.sort((a, b) => b.area - a.area)) {
    const radius = Math.sqrt(disc.area / Math.PI);
    if (angles.some((angle) => isDark(disc, angle, 1.5 * radius))) continue;
    const code = readSectors(angles.map((angle) => isDark(disc, angle, 2.5 * radius)));
    if (code) return code;
  }
  return null;
}

/** Finds where the sectors begin by how clearly each is dark or light. */
function readSectors(ring: boolean[]): number | undefined {
  let best = { agreement: 0, bits: [] as boolean[] };
  for (let shift = 0; shift < SAMPLES; shift++) {
    const darkParts = Array.from({ length: SECTORS }, (_, sector) => {
      let dark = 0;
      for (let at = 0; at < SAMPLES; at++) {
        if (ring[(sector * SAMPLES + at + shift) % ring.length]) dark++;
      }
      return dark / SAMPLES;
    });
    const agreement = darkParts.reduce((sum, part) => sum + Math.max(part, 1 - part), 0) / SECTORS;
    if (agreement > best.agreement) best = { agreement, bits: darkParts.map((part) => part > 0.5) };
  }
  if (best.agreement < LEAST_AGREEMENT) return undefined;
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

/** The four discs that are printed around a design to find it again. Null when there are fewer. */
export function findPrintAnchors(picture: Picture): PrintAnchors | null {
  const discs = findDarkBlobs(picture, SMALLEST_DISC).blobs.filter(isDisc);
  const farthest = (towards: (disc: Blob) => number) =>
    discs.reduce((best, disc) => (towards(disc) > towards(best) ? disc : best), discs[0]!);
  if (discs.length < 4) return null;
  const chosen = [
    farthest(({ x, y }) => -x - y),
    farthest(({ x, y }) => x - y),
    farthest(({ x, y }) => x + y),
    farthest(({ x, y }) => y - x),
  ];
  if (new Set(chosen).size < 4) return null;
  const anchors = chosen.map(({ x, y }) => ({ x, y }));
  const [topLeft, topRight, , bottomLeft] = anchors as [Point, Point, Point, Point];
  return {
    anchors,
    angle: radToDeg(pointAngle(topLeft, topRight)),
    width: pointDistance(topLeft, topRight),
    height: pointDistance(topLeft, bottomLeft),
  };
}

import { pointDistance } from '@/canvas/geometry/points';
import type { Point } from '@/canvas/geometry/types';
import { type Blob, type Blobs, findBlobs, type Picture, separatingLevel } from './blobs';

/** A shape with its centre, and in degrees how far it is turned against the one that was pointed at. */
export interface FoundShape {
  cx: number;
  cy: number;
  angle: number;
}

const SMALLEST_SHAPE = 30;
const DIRECTIONS = 360;
const AREA_TOLERANCE = 0.15;
const OUTLINE_TOLERANCE = 0.07;
/** Among nearly equal turns the smallest wins: a disc is not turned at all. */
const TURN_COST = 0.01;

/** All shapes like the one nearest to the point, itself included. */
export function findShapes(point: Point, picture: Picture): FoundShape[] {
  const found = findBlobs(foreground(picture), picture, SMALLEST_SHAPE);
  const [first, ...others] = found.blobs;
  if (!first) return [];
  const template = others.reduce(
    (best, blob) => (pointDistance(blob, point) < pointDistance(best, point) ? blob : best),
    first,
  );
  const outline = outlineOf(template, found);
  return found.blobs.flatMap((blob) => {
    if (blob !== template && Math.abs(blob.area / template.area - 1) > AREA_TOLERANCE) return [];
    const angle = blob === template ? 0 : turnBetween(outline, outlineOf(blob, found));
    // Blobs count whole pixels: the middle of the first one lies half a pixel from the corner.
    return angle === undefined ? [] : [{ cx: blob.x + 0.5, cy: blob.y + 0.5, angle }];
  });
}

/** What differs from the colour at the picture's edge. */
function foreground({ width, height, data }: Picture): Uint8Array {
  const channels = data.length / (width * height);
  const edge: number[] = [];
  for (let x = 0; x < width; x++) edge.push(x, (height - 1) * width + x);
  for (let y = 0; y < height; y++) edge.push(y * width, (y + 1) * width - 1);
  const background = [0, 1, 2].map((channel) => {
    const values = edge.map((pixel) => data[pixel * channels + channel]!).sort((a, b) => a - b);
    return values[values.length >> 1]!;
  });
  const distances = new Uint8Array(width * height);
  for (let pixel = 0; pixel < distances.length; pixel++) {
    const apart = background.map((value, channel) => Math.abs(data[pixel * channels + channel]! - value));
    distances[pixel] = Math.max(...apart);
  }
  const level = separatingLevel(distances);
  return distances.map((distance) => (distance > level ? 1 : 0));
}

/** How far the shape reaches in each direction, from 0 degrees clockwise. */
function outlineOf({ x, y, reach, label }: Blob, { width, height, labels }: Blobs): number[] {
  return Array.from({ length: DIRECTIONS }, (_, degrees) => {
    const angle = (degrees / DIRECTIONS) * 2 * Math.PI;
    for (let distance = reach + 1; distance > 0; distance -= 0.5) {
      const px = Math.round(x + distance * Math.cos(angle));
      const py = Math.round(y + distance * Math.sin(angle));
      if (px >= 0 && py >= 0 && px < width && py < height && labels[py * width + px] === label)
        return distance;
    }
    return 0;
  });
}

/** The turn at which the outlines fit, in degrees from -179 to 180; nothing when they never do. */
function turnBetween(template: number[], other: number[]): number | undefined {
  const size = template.reduce((sum, distance) => sum + distance, 0);
  let [turn, lowest] = [0, Infinity];
  for (let shift = 1 - DIRECTIONS / 2; shift <= DIRECTIONS / 2; shift++) {
    let gap = 0;
    for (let at = 0; at < DIRECTIONS; at++) {
      gap += Math.abs(other[(at + shift + DIRECTIONS) % DIRECTIONS]! - template[at]!);
    }
    const cost = gap / size + (TURN_COST * Math.abs(shift)) / (DIRECTIONS / 2);
    if (cost < lowest) [turn, lowest] = [shift, cost];
  }
  return lowest <= OUTLINE_TOLERANCE + TURN_COST ? turn : undefined;
}

import { pointDistance } from '@/canvas/geometry/points';
import type { Point } from '@/canvas/geometry/types';
import { type Blob, type Blobs, findBlobs, type Picture, separatingLevel } from './blobs';
import { type Looks, raysOf, turnBetween } from './shape-turn';

/** The centre of a shape, and by how many degrees it is rotated compared with the marked one. */
export interface FoundShape {
  cx: number;
  cy: number;
  angle: number;
}

const SMALLEST_SHAPE = 30;
/** In pixels: an area of about 2 × 2 mm on a photo with one pixel per millimetre. Anything smaller is a speck. */
const SMALLEST_HOLE = 4;
/** How far from its centre a shape is compared with the marked one, as a factor of that one's reach. */
const MARGIN = 1.2;
const AREA_TOLERANCE = 0.15;
/** For a shape at the picture's edge: if it is cut off, its centre is in the wrong place. */
const EDGE_TOLERANCE = 0.03;

/** All shapes similar to the marked one. That comes first: it is the shape at the point, or else the nearest one. */
export function findShapes(point: Point, picture: Picture): FoundShape[] {
  const edge = edgeOf(picture);
  const mask = foreground(picture, edge);
  const found = findBlobs(mask, picture, SMALLEST_SHAPE);
  const label = labelAt(found, Math.floor(point.x), Math.floor(point.y));
  const distances = found.blobs.map((blob) => pointDistance(centreOf(blob), point));
  // A shape at the point wins, as the end of a long shape may be nearer to the centre of another one.
  const template =
    found.blobs.find((blob) => blob.label === label) ??
    found.blobs[distances.indexOf(Math.min(...distances))];
  if (!template) return [];
  const atEdge = new Set(edge.map((pixel) => found.labels[pixel]));
  const holes = findHoles(mask, found);
  const looksOf = (blob: Blob): Looks => ({
    reach: blob.reach,
    rays: raysOf(blob, template.reach * MARGIN, (x, y) => labelAt(found, x, y) === blob.label),
    holes: holes
      .filter(({ label, reach }) => label === blob.label && reach < blob.reach)
      .map(({ x, y, reach }) => ({ x: x - blob.x, y: y - blob.y, reach })),
  });
  const looks = looksOf(template);
  return [template, ...found.blobs.filter((blob) => blob !== template)].flatMap((blob) => {
    const isAtEdge = atEdge.has(blob.label) || atEdge.has(template.label);
    const tolerance = isAtEdge ? EDGE_TOLERANCE : AREA_TOLERANCE;
    if (Math.abs(blob.area / template.area - 1) > tolerance) return [];
    const angle = turnBetween(looks, looksOf(blob));
    const { x: cx, y: cy } = centreOf(blob);
    return angle === undefined ? [] : [{ cx, cy, angle }];
  });
}

/** The centre is calculated from pixel indices. The middle of a pixel is half a pixel away from its corner. */
const centreOf = ({ x, y }: Blob): Point => ({ x: x + 0.5, y: y + 0.5 });

const labelAt = ({ width, height, labels }: Blobs, x: number, y: number) =>
  x >= 0 && y >= 0 && x < width && y < height ? labels[y * width + x] : 0;

function edgeOf({ width, height }: Picture): number[] {
  const edge: number[] = [];
  for (let x = 0; x < width; x++) edge.push(x, (height - 1) * width + x);
  for (let y = 0; y < height; y++) edge.push(y * width, (y + 1) * width - 1);
  return edge;
}

/** A mask of everything that differs from the colour at the picture's edge. */
function foreground({ width, height, data }: Picture, edge: readonly number[]): Uint8Array {
  const channels = data.length / (width * height);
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

/** The holes, each with the label of the shape that contains it. The background around the shapes is also in the list. */
function findHoles(mask: Uint8Array, found: Blobs): Blob[] {
  const { blobs } = findBlobs(
    mask.map((isShape) => 1 - isShape),
    found,
    SMALLEST_HOLE,
  );
  return blobs.map((hole) => {
    const x = Math.round(hole.x);
    let y = Math.round(hole.y);
    while (y > 0 && !labelAt(found, x, y)) y--;
    return { ...hole, label: labelAt(found, x, y)! };
  });
}

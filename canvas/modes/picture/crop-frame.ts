import type { Point, Rect, Size } from '../../geometry/types';

/** Geometry of a picture that is moved and zoomed below a fixed frame. All values are in screen pixels. */

const CORNERS = ['topLeft', 'topRight', 'bottomLeft', 'bottomRight'] as const;
export type FrameCorner = (typeof CORNERS)[number];

/** Corners snap if their distance is in this range. Below it they already match. */
const SNAP = { above: 1, below: 20 } as const;

const cornerOf = ({ x, y, width, height }: Rect, corner: FrameCorner): Point => ({
  x: corner.endsWith('Right') ? x + width : x,
  y: corner.startsWith('bottom') ? y + height : y,
});

/** Corrects the picture's place after a drag: it has to cover the whole frame, or lie inside of it if it is smaller. */
export function keepInFrame(picture: Rect, frame: Rect): Point {
  const covers = picture.width > frame.width || picture.height > frame.height;
  const along = (at: number, length: number, from: number, frameLength: number) => {
    const other = from - (length - frameLength);
    const [low, high] = covers ? [other, from] : [from, other];
    return Math.min(high, Math.max(low, at));
  };
  return {
    x: along(picture.x, picture.width, frame.x, frame.width),
    y: along(picture.y, picture.height, frame.y, frame.height),
  };
}

/** The factor by which the picture has to grow to cover the frame. At most 1 if it already does. */
export function coverFactor(picture: Size, frame: Size): number {
  return Math.max(frame.width / picture.width, frame.height / picture.height);
}

/** The corner at which the picture is near enough to the frame to snap. */
export function cornerToSnap(picture: Rect, frame: Rect): FrameCorner | undefined {
  const distances = CORNERS.map((corner) => {
    const one = cornerOf(picture, corner);
    const other = cornerOf(frame, corner);
    return { corner, distance: Math.hypot(one.x - other.x, one.y - other.y) };
  });
  if (!distances.some(({ distance }) => distance > SNAP.above && distance < SNAP.below)) return undefined;
  return distances.reduce((best, next) => (next.distance < best.distance ? next : best)).corner;
}

/** The picture's place after its corner has snapped to the frame's. */
export function snappedTo(corner: FrameCorner, picture: Rect, frame: Rect): Point {
  const from = cornerOf(picture, corner);
  const to = cornerOf(frame, corner);
  return { x: picture.x + to.x - from.x, y: picture.y + to.y - from.y };
}

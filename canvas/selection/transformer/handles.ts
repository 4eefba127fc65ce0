import {
  type HandleName,
  type HandleStyle,
  RESIZE_HANDLES,
  type ResizeHandle,
} from '../../core/canvas-transformer';
import type { PointerInput } from '../../core/pointer-input';
import { OrientedBounds } from '../../geometry/oriented-bounds';
import { pointDistance, rotatePoint } from '../../geometry/points';
import type { Point, Size } from '../../geometry/types';

export const defaultHandleStyle: HandleStyle = {
  color: 0xffffff,
  outlineColor: 0,
  outlineThickness: 1,
  radius: 8,
  shape: 'tooth',
  shapeAttrs: {},
  rotatorDistance: 32,
  minSize: 0,
  keepHandles: [],
};

const RESIZE_NAMES = Object.keys(RESIZE_HANDLES) as ResizeHandle[];

/** Pixels between two handles that a finger tells apart. */
const MIN_GAP = 30;
/** How near a press must come to the middle of a handle. */
const REACH = { mouse: 10, pen: 14, touch: 22 } as const;
/** A rotator nearer to the rim of the screen than this goes to the other side of the box. */
const RIM = 12;

/** From the middle of the box, along its sides. */
export interface HandlePlace extends Point {
  name: HandleName;
}

export interface HandleOptions {
  canScale: boolean;
  /** Where the rotator stands; nowhere when it is absent. */
  rotatorSide: RotatorSide | undefined;
  style: HandleStyle;
}

/** Above the box, or below it. */
export type RotatorSide = -1 | 1;

const reachOf = (length: number) => Math.max(length, MIN_GAP) / 2;

/**
 * The handles around a box of the screen. At a small shape they stand off, so that none lies on another one or on the
 * shape itself, and the edges have theirs only where there is room.
 */
export function placeHandles({ width, height }: Size, options: HandleOptions): HandlePlace[] {
  const { canScale, rotatorSide, style } = options;
  const reachX = reachOf(width);
  const reachY = reachOf(height);
  const places: HandlePlace[] = [];
  if (canScale) {
    for (const name of RESIZE_NAMES) {
      const { x, y } = RESIZE_HANDLES[name];
      const edge = x === 0 ? reachX : reachY;
      if ((x !== 0 && y !== 0) || edge >= MIN_GAP) places.push({ name, x: x * reachX, y: y * reachY });
    }
  }
  if (rotatorSide) places.push({ name: 'rotator', x: 0, y: rotatorSide * (reachY + style.rotatorDistance) });
  const isSmall = style.minSize > 0 && Math.min(width, height) < style.minSize;
  return isSmall ? places.filter(({ name }) => style.keepHandles.includes(name)) : places;
}

/** The wanted side, unless only the other one has room on the screen. */
export function rotatorSide(
  box: OrientedBounds,
  wanted: RotatorSide,
  { rotatorDistance }: HandleStyle,
  screen: Size,
): RotatorSide {
  const distance = wanted * (reachOf(box.innerBounds.height) + rotatorDistance);
  const { x, y } = box.center;
  const dx = -distance * Math.sin(box.rotation);
  const dy = distance * Math.cos(box.rotation);
  const isWanted = isOnScreen(x + dx, y + dy, screen) || !isOnScreen(x - dx, y - dy, screen);
  return isWanted ? wanted : (-wanted as RotatorSide);
}

const isOnScreen = (x: number, y: number, { width, height }: Size) =>
  x >= RIM && y >= RIM && x <= width - RIM && y <= height - RIM;

/** The handle that a press means. Inside of the box it has less room: most of the box is there to be dragged. */
export function handleAt(
  places: readonly HandlePlace[],
  box: OrientedBounds,
  { screen, pointerType }: Pick<PointerInput, 'screen' | 'pointerType'>,
): HandleName | undefined {
  const { width, height } = box.innerBounds;
  const { x, y } = box.center;
  const pointer = rotatePoint({ x: screen.x - x, y: screen.y - y }, -box.rotation);
  const reach = REACH[pointerType];
  let nearest = box.contains(screen) ? Math.min(reach, Math.min(width, height) / 4) : reach;
  let found: HandleName | undefined;
  for (const place of places) {
    const distance = pointDistance(place, pointer);
    if (distance > nearest) continue;
    nearest = distance;
    found = place.name;
  }
  return found;
}

/** The pointer over a resize handle, whichever way the box is turned. */
export function resizeCursor(name: ResizeHandle, rotation: number): string {
  const { x, y } = RESIZE_HANDLES[name];
  const cursors = ['ew-resize', 'nwse-resize', 'ns-resize', 'nesw-resize'];
  const eighths = Math.round((Math.atan2(y, x) + rotation) / (Math.PI / 4));
  return cursors[((eighths % 4) + 4) % 4]!;
}

/** The box in other coordinates that are neither turned nor stretched. */
export function mapBox(
  { center, innerBounds, rotation }: OrientedBounds,
  toOther: (point: Point) => Point,
  factor: number,
): OrientedBounds {
  const box = new OrientedBounds(
    { x: 0, y: 0, width: innerBounds.width * factor, height: innerBounds.height * factor },
    rotation,
  );
  box.center = toOther(center);
  return box;
}

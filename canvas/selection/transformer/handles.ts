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

/** In pixels. The smallest distance between two handles that a finger can tell apart. */
const MIN_GAP = 30;
/** In pixels. How near to a handle's middle a press has to be. */
const REACH = { mouse: 10, pen: 14, touch: 22 } as const;
/** In pixels. If the rotation handle is nearer to the screen's edge, it moves to the other side of the box. */
const RIM = 12;

/** Relative to the middle of the box, along its sides. */
export interface HandlePlace extends Point {
  name: HandleName;
}

export interface HandleOptions {
  canScale: boolean;
  /** The side with the rotation handle. Undefined if there is none. */
  rotatorSide: RotatorSide | undefined;
  style: HandleStyle;
}

/** -1 is above the box, 1 below it. */
export type RotatorSide = -1 | 1;

const reachOf = (length: number) => Math.max(length, MIN_GAP) / 2;

/**
 * The handles around a box on the screen. At a small box they are moved outwards, so that they don't cover each other or the
 * shape. The edges get handles only if there is room.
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

/** The wanted side, unless the handle only fits on the screen on the other one. */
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

/** The handle that a press hits. Inside of the box the reach is shorter, so that most of the box can still be dragged. */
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

/** The cursor for a resize handle, depending on the box's rotation. */
export function resizeCursor(name: ResizeHandle, rotation: number): string {
  const { x, y } = RESIZE_HANDLES[name];
  const cursors = ['ew-resize', 'nwse-resize', 'ns-resize', 'nesw-resize'];
  const eighths = Math.round((Math.atan2(y, x) + rotation) / (Math.PI / 4));
  return cursors[((eighths % 4) + 4) % 4]!;
}

/** Converts the box to other coordinates. They must not be turned or stretched relative to the first ones. */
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

import { RESIZE_HANDLES, type ResizeHandle } from '../../core/canvas-transformer';
import { matrixOf, rotationAboutPoint, scaling, translation, rotation as turn } from '../../geometry/matrix';
import { OrientedBounds } from '../../geometry/oriented-bounds';
import { pointAngle, radToDeg, rotatePoint } from '../../geometry/points';
import type { Matrix, Point, Size } from '../../geometry/types';

// Each step leads from the box at the start of the drag to the box at the present place of the pointer.

export interface BoxStep {
  matrix: Matrix;
  box: OrientedBounds;
}

export interface ScaleOptions {
  /** Keeps the ratio between the sides. */
  isLocked: boolean;
  isCentered: boolean;
  /** The shortest side that a drag can make. */
  minLength: number;
  /** 0 means no limit. */
  limit: Size;
}

/** If one side is this much shorter than the other, it is ignored when a corner is dragged. Otherwise the box would jump. */
const THIN = 0.1;

/** Drags a handle by the offset. The opposite side or the centre stays in place. The box is never mirrored. */
export function scaleStep(
  start: OrientedBounds,
  handle: ResizeHandle,
  offset: Point,
  { isLocked, isCentered, minLength, limit }: ScaleOptions,
): BoxStep | undefined {
  const { width, height } = start.innerBounds;
  if (!(width > 0 && height > 0)) return undefined;
  const { center, rotation } = start;
  const pull = RESIZE_HANDLES[handle];
  const isEdge = pull.x === 0 || pull.y === 0;
  const isAboutCenter = isCentered || (isLocked && isEdge);
  const along = rotatePoint(offset, -rotation);
  const speed = isAboutCenter ? 2 : 1;
  let sx = 1 + (speed * along.x * pull.x) / width;
  let sy = 1 + (speed * along.y * pull.y) / height;
  const atMostX = limit.width > 0 ? limit.width / width : Number.POSITIVE_INFINITY;
  const atMostY = limit.height > 0 ? limit.height / height : Number.POSITIVE_INFINITY;
  if (isLocked) {
    if (pull.x === 0 || (!isEdge && width < THIN * height)) sx = sy;
    else if (pull.y === 0 || height < THIN * width) sy = sx;
    const least = Math.min(1, minLength / Math.max(width, height));
    sx = Math.min(Math.max(sx, sy, least), atMostX, atMostY);
    sy = sx;
  } else {
    sx = Math.min(Math.max(sx, Math.min(1, minLength / width)), atMostX);
    sy = Math.min(Math.max(sy, Math.min(1, minLength / height)), atMostY);
  }

  const fixed = isAboutCenter
    ? center
    : rotatePoint(
        { x: center.x - (pull.x * width) / 2, y: center.y - (pull.y * height) / 2 },
        rotation,
        center,
      );
  const matrix = matrixOf(
    translation(-fixed.x, -fixed.y),
    turn(-rotation),
    scaling(sx, sy),
    turn(rotation),
    translation(fixed.x, fixed.y),
  );
  const box = new OrientedBounds({ x: 0, y: 0, width: width * sx, height: height * sy }, rotation);
  const toCenter = rotatePoint({ x: center.x - fixed.x, y: center.y - fixed.y }, -rotation);
  const moved = rotatePoint({ x: toCenter.x * sx, y: toCenter.y * sy }, rotation);
  box.center = { x: fixed.x + moved.x, y: fixed.y + moved.y };
  return { matrix, box };
}

const TOLERANCE = Math.PI / 90;
const EIGHTH = Math.PI / 4;
/** The step of the angle while Shift is pressed. */
const STEP = Math.PI / 12;

/** Angles near a multiple of 45 degrees snap to it. */
export function snapAngle(angle: number, isStepped = false): number {
  if (isStepped) return Math.ceil(angle / STEP - 0.5) * STEP;
  const eighth = Math.round(angle / EIGHTH) * EIGHTH;
  return Math.abs(angle - eighth) <= TOLERANCE ? eighth : angle;
}

/** Turns the box by the angle between two points, as seen from its centre. */
export function rotateStep(start: OrientedBounds, from: Point, to: Point, isStepped = false): BoxStep {
  const { center, innerBounds } = start;
  const wanted = start.rotation + pointAngle(center, to) - pointAngle(center, from);
  const rotation = snapAngle(wanted, isStepped);
  return {
    matrix: rotationAboutPoint(center, radToDeg(rotation - start.rotation)),
    box: new OrientedBounds({ ...innerBounds }, rotation),
  };
}

export function moveStep({ innerBounds, rotation }: OrientedBounds, { x, y }: Point): BoxStep {
  const { width, height } = innerBounds;
  return {
    matrix: translation(x, y),
    box: new OrientedBounds({ x: innerBounds.x + x, y: innerBounds.y + y, width, height }, rotation),
  };
}

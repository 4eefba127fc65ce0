import type { Container } from 'pixi.js';
import { pointDistance, radToDeg } from '../../geometry/points';
import type { Point } from '../../geometry/types';

export const InputFlag = { START: 1, MOVE: 2, END: 4, CANCEL: 8 } as const;
export type InputFlag = (typeof InputFlag)[keyof typeof InputFlag];

export const GestureDirection = { NONE: 1, LEFT: 2, RIGHT: 4, UP: 8, DOWN: 16 } as const;
export type GestureDirection = (typeof GestureDirection)[keyof typeof GestureDirection];

/** In milliseconds. Velocities are computed over the last interval longer than this. */
const INTERVAL = 25;

/** The fields of a pointer event that are used here. */
export type PointerSample = Pick<
  PointerEvent,
  'type' | 'pointerId' | 'pointerType' | 'button' | 'pageX' | 'pageY' | 'timeStamp'
> &
  Partial<Pick<PointerEvent, 'isPrimary'>>;

/** The scene graph's event around it. */
export interface InteractionEvent {
  nativeEvent: PointerSample;
  /** In pixels of the drawing surface. */
  global?: Point;
}

/** One pointer event of a gesture. Positions are in pixels of the page, times in milliseconds. */
export interface GestureInput {
  /** All pointers that are down, including the changed one. The list isn't a copy, so it changes later. */
  pointers: readonly PointerSample[];
  changedPointers: readonly PointerSample[];
  pointerType: string;
  eventType: InputFlag;
  srcEvent: PointerSample;
  interactionEvent: InteractionEvent;
  displayObject?: Container;
  /** Whether the first finger has just come down. */
  isFirst: boolean;
  /** Whether the last finger has just been lifted. */
  isFinal: boolean;
  timeStamp: number;
  deltaTime: number;
  center: Point;
  /** The direction from the start of the gesture, in degrees. */
  angle: number;
  distance: number;
  /** How far the centre has moved. It doesn't jump when a finger is added or lifted. */
  deltaX: number;
  deltaY: number;
  offsetDirection: GestureDirection;
  overallVelocityX: number;
  overallVelocityY: number;
  overallVelocity: number;
  velocityX: number;
  velocityY: number;
  velocity: number;
  direction: GestureDirection;
  /** The distance between the first two fingers, relative to their first distance. */
  scale: number;
  deltaScale: number;
  maxPointers: number;
}

export type RawInput = Pick<
  GestureInput,
  | 'pointers'
  | 'changedPointers'
  | 'pointerType'
  | 'eventType'
  | 'srcEvent'
  | 'interactionEvent'
  | 'displayObject'
  | 'isFirst'
  | 'isFinal'
>;

interface Snapshot {
  pointers: Point[];
  timeStamp: number;
  center: Point;
}

/** The state of a gesture, from the first finger's press until the next first press. */
export interface GestureSession {
  firstInput?: Snapshot;
  firstMultiple?: Snapshot;
  prevInput?: GestureInput;
  prevScale?: number;
  offsetDelta: Point;
  prevDelta: Point;
  lastInterval?: GestureInput;
}

export const createSession = (): GestureSession => ({
  offsetDelta: { x: 0, y: 0 },
  prevDelta: { x: 0, y: 0 },
});

function directionOf(x: number, y: number): GestureDirection {
  if (x === y) return GestureDirection.NONE;
  if (Math.abs(x) >= Math.abs(y)) return x < 0 ? GestureDirection.LEFT : GestureDirection.RIGHT;
  return y < 0 ? GestureDirection.UP : GestureDirection.DOWN;
}

const positionOf = ({ pageX, pageY }: PointerSample): Point => ({
  x: Math.round(pageX),
  y: Math.round(pageY),
});

function centerOf(pointers: readonly PointerSample[]): Point {
  const mean = (read: (pointer: PointerSample) => number) =>
    Math.round(pointers.reduce((sum, pointer) => sum + read(pointer), 0) / pointers.length);
  return { x: mean(({ pageX }) => pageX), y: mean(({ pageY }) => pageY) };
}

const perTime = (length: number, time: number) => (time === 0 ? 0 : length / time);
const stronger = (x: number, y: number) => (Math.abs(x) > Math.abs(y) ? x : y);

function scaleOf(first: Snapshot | undefined, pointers: readonly PointerSample[]): number {
  const [from, fromOther] = first?.pointers ?? [];
  const [to, toOther] = pointers.map(positionOf);
  if (!from || !fromOther || !to || !toOther) return 1;
  return pointDistance(to, toOther) / pointDistance(from, fromOther) || 1;
}

/** Computes an input from the raw event and the session, and updates the session. */
export function computeInputData(session: GestureSession, raw: RawInput): GestureInput {
  const { pointers, eventType, srcEvent } = raw;
  // The time of the event itself: on a busy page it arrives later.
  const { timeStamp } = srcEvent;
  const { prevInput } = session;
  const center = centerOf(pointers);
  const snapshot = (): Snapshot => ({ pointers: pointers.map(positionOf), timeStamp, center });
  session.firstInput ??= snapshot();
  if (pointers.length > 1) session.firstMultiple ??= snapshot();
  else session.firstMultiple = undefined;

  const deltaTime = timeStamp - session.firstInput.timeStamp;
  const from = (session.firstMultiple ?? session.firstInput).center;
  if (eventType === InputFlag.START || prevInput?.eventType === InputFlag.END) {
    session.prevDelta = { x: prevInput?.deltaX ?? 0, y: prevInput?.deltaY ?? 0 };
    session.offsetDelta = center;
  }
  const deltaX = session.prevDelta.x + center.x - session.offsetDelta.x;
  const deltaY = session.prevDelta.y + center.y - session.offsetDelta.y;
  const overallVelocityX = perTime(deltaX, deltaTime);
  const overallVelocityY = perTime(deltaY, deltaTime);
  const scale = scaleOf(session.firstMultiple, pointers);
  const last = session.lastInterval;
  const isNewInterval = !last || (eventType !== InputFlag.CANCEL && timeStamp - last.timeStamp > INTERVAL);
  const input: GestureInput = {
    ...raw,
    timeStamp,
    deltaTime,
    center,
    angle: radToDeg(Math.atan2(center.y - from.y, center.x - from.x)),
    distance: pointDistance(from, center),
    deltaX,
    deltaY,
    offsetDirection: directionOf(deltaX, deltaY),
    overallVelocityX,
    overallVelocityY,
    overallVelocity: stronger(overallVelocityX, overallVelocityY),
    scale,
    deltaScale: scale - (session.prevScale ?? scale),
    maxPointers: Math.max(pointers.length, prevInput?.maxPointers ?? 0),
    ...(last && !isNewInterval ? speedOf(last) : speedSince(last, { deltaX, deltaY, timeStamp })),
  };
  session.prevScale = scale;
  if (isNewInterval) session.lastInterval = input;
  return input;
}

type Speed = Pick<GestureInput, 'velocity' | 'velocityX' | 'velocityY' | 'direction'>;
type Moment = Pick<GestureInput, 'deltaX' | 'deltaY' | 'timeStamp'>;

const speedOf = ({ velocity, velocityX, velocityY, direction }: Speed): Speed => ({
  velocity,
  velocityX,
  velocityY,
  direction,
});

function speedSince(last: Moment | undefined, now: Moment): Speed {
  const { deltaX, deltaY, timeStamp } = last ?? now;
  const x = now.deltaX - deltaX;
  const y = now.deltaY - deltaY;
  const velocityX = perTime(x, now.timeStamp - timeStamp);
  const velocityY = perTime(y, now.timeStamp - timeStamp);
  return { velocityX, velocityY, velocity: stronger(velocityX, velocityY), direction: directionOf(x, y) };
}

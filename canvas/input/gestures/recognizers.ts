import type { Container } from 'pixi.js';
import { pointDistance } from '../../geometry/points';
import type { Point } from '../../geometry/types';
import type { GestureEvent } from '../../vocab/events';
import { type GestureInput, InputFlag } from './gesture-input';

export const RecognizerState = {
  POSSIBLE: 1,
  BEGAN: 2,
  CHANGED: 4,
  ENDED: 8,
  CANCELLED: 16,
  FAILED: 32,
} as const;
export type RecognizerState = (typeof RecognizerState)[keyof typeof RecognizerState];

const { BEGAN, CHANGED, ENDED, CANCELLED, FAILED, POSSIBLE } = RecognizerState;

const STATE_NAMES: Partial<Record<RecognizerState, string>> = {
  [CANCELLED]: 'cancel',
  [ENDED]: 'end',
  [CHANGED]: 'move',
  [BEGAN]: 'start',
};

/** Recognizes one kind of gesture. The display under the pointer then emits it: "PINCH-start", then "PINCH". */
export abstract class GestureRecognizer {
  state: RecognizerState = POSSIBLE;
  abstract readonly options: { readonly event: GestureEvent };

  recognize(input: GestureInput): void {
    if (this.state === ENDED || this.state === CANCELLED || this.state === FAILED) this.state = POSSIBLE;
    this.state = this.process(input);
    this.emit(input);
  }

  abstract process(input: GestureInput): RecognizerState;

  emit(input: GestureInput): void {
    const { interactionEvent, displayObject } = input;
    const name = STATE_NAMES[this.state];
    if (!displayObject || !name) return;
    const target = displayObject as Container & { emit(name: string, ...args: unknown[]): boolean };
    const { event } = this.options;
    target.emit(`${event}-${name}`, interactionEvent, input);
    if (this.state === ENDED) target.emit(event, interactionEvent, input);
  }
}

export class TwoFingerTapRecognizer extends GestureRecognizer {
  readonly options = { event: 'TWO_FINGER_TAP', pointers: 2, time: 300, threshold: 9 } as const;

  process({ eventType, distance, deltaTime, deltaX, deltaY, pointers, ...input }: GestureInput) {
    const { pointers: count, time, threshold } = this.options;
    if (deltaTime >= time) return FAILED;
    if (eventType === InputFlag.START && distance < threshold && pointers.length === count) return BEGAN;
    const isStill = Math.abs(deltaX) < threshold && Math.abs(deltaY) < threshold;
    return input.isFinal && input.maxPointers === count && isStill ? ENDED : FAILED;
  }
}

/** Recognized when the finger is lifted. */
export class LongPressRecognizer extends GestureRecognizer {
  readonly options = { event: 'LONG_PRESS', pointers: 1, time: 1000, threshold: 9 } as const;

  process({ eventType, distance, deltaTime, pointers, isFinal, maxPointers }: GestureInput) {
    const { pointers: count, time, threshold } = this.options;
    if (eventType === InputFlag.START && distance < threshold && pointers.length === count) return BEGAN;
    return isFinal && maxPointers === count && deltaTime >= time ? ENDED : FAILED;
  }
}

/** Recognized at the second press. */
export class DoubleClickRecognizer extends GestureRecognizer {
  readonly options = { event: 'DOUBLE_CLICK', lt: 300, gte: 16, maxDistance: 8 } as const;
  private preTimeStamp = 0;
  private preTapPoint: Point | undefined;

  process({ eventType, timeStamp, center }: GestureInput) {
    if (eventType !== InputFlag.START) return FAILED;
    const { lt, gte, maxDistance } = this.options;
    const time = timeStamp - this.preTimeStamp;
    const isNear = !!this.preTapPoint && pointDistance(this.preTapPoint, center) < maxDistance;
    this.preTimeStamp = timeStamp;
    this.preTapPoint = center;
    return time > gte && time < lt && isNear ? ENDED : FAILED;
  }
}

interface TwoFingerOptions {
  readonly event: GestureEvent;
  readonly pointers: number;
  /** How many degrees the direction may be off an axis. */
  readonly angle: number;
  readonly distance: number;
  /** The number of moves before the gesture starts, as fingers never start at quite the same time. */
  readonly dithering: number;
}

/** Gestures of two fingers. Their direction decides which one it is. */
abstract class TwoFingerRecognizer extends GestureRecognizer {
  abstract override readonly options: TwoFingerOptions;
  protected abstract readonly followsAxis: boolean;
  private count = 0;
  private changing = false;

  private isAlongAxis(angle: number): boolean {
    const { angle: most } = this.options;
    return [angle, angle - 90, angle + 90, 180 - Math.abs(angle)].some((off) => Math.abs(off) < most);
  }

  process({ pointers, eventType, isFinal, angle, distance }: GestureInput): RecognizerState {
    const { pointers: count, distance: least, dithering } = this.options;
    if (pointers.length === count) {
      const counts =
        eventType === InputFlag.MOVE && this.isAlongAxis(angle) === this.followsAxis && distance > least;
      if (!counts) return FAILED;
      this.count++;
      if (this.count <= dithering) return this.count === dithering ? BEGAN : FAILED;
      this.changing = true;
      return CHANGED;
    }
    if (!isFinal) return FAILED;
    const { changing } = this;
    this.count = 0;
    this.changing = false;
    return changing && eventType === InputFlag.END ? ENDED : FAILED;
  }
}

export class PinchRecognizer extends TwoFingerRecognizer {
  readonly options = { event: 'PINCH', pointers: 2, angle: 20, distance: 5, dithering: 5 } as const;
  protected readonly followsAxis = false;
}

export class PanRecognizer extends TwoFingerRecognizer {
  readonly options = { event: 'PAN', pointers: 2, angle: 5, distance: 5, dithering: 5 } as const;
  protected readonly followsAxis = true;
}

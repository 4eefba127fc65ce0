import type { Container, FederatedPointerEvent } from 'pixi.js';
import type { Point } from '../geometry/types';

export type PointerPhase = 'down' | 'move' | 'up' | 'cancel';

/** One pointer's press, move or release as the tools see it. Moves come at most once a frame. */
export interface PointerInput {
  readonly phase: PointerPhase;
  readonly pointerId: number;
  readonly pointerType: 'mouse' | 'touch' | 'pen';
  /** 2 is the right one. */
  readonly button: number;
  /** On the drawing surface, in pixels. */
  readonly screen: Point;
  /** In the design, in millimetres. */
  readonly world: Point;
  readonly shiftKey: boolean;
  readonly ctrlKey: boolean;
  readonly altKey: boolean;
  readonly metaKey: boolean;
  /** False over elements that lie above the canvas, and beside it. */
  readonly isInView?: boolean;
  /** What the scene graph found under the pointer; displays of the design are picked by the tools. */
  readonly target?: Container;
  /** The scene graph's own event; none when the input was made by a test. */
  readonly source?: FederatedPointerEvent;
}

export interface KeyInput {
  readonly key:
    | 'Escape'
    | 'Enter'
    | 'Delete'
    | 'ArrowUp'
    | 'ArrowDown'
    | 'ArrowLeft'
    | 'ArrowRight'
    | (string & {});
  readonly shiftKey?: boolean;
}

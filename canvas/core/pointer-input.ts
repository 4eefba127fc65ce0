import type { Container, FederatedPointerEvent } from 'pixi.js';
import type { Point } from '../geometry/types';

export type PointerPhase = 'down' | 'move' | 'up' | 'cancel';

/** A press, move or release of a pointer, in the form for tools. Moves come at most once per frame. */
export interface PointerInput {
  readonly phase: PointerPhase;
  readonly pointerId: number;
  readonly pointerType: 'mouse' | 'touch' | 'pen';
  /** 2 is the right button. */
  readonly button: number;
  /** In pixels of the drawing surface. */
  readonly screen: Point;
  /** In millimetres of the design. */
  readonly world: Point;
  readonly shiftKey: boolean;
  readonly ctrlKey: boolean;
  readonly altKey: boolean;
  readonly metaKey: boolean;
  /** False beside the canvas, and over elements above it. */
  readonly isInView?: boolean;
  /**
   * The object that the scene graph has found under the pointer. Displays of the design are found by the tools themselves.
   */
  readonly target?: Container;
  /** The scene graph's own event. Undefined if a test has made the input. */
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

import type { Container, FederatedPointerEvent } from 'pixi.js';
import type { CanvasContext } from '../core/canvas-context';
import type { PointerInput, PointerPhase } from '../core/pointer-input';
import type { Point } from '../geometry/types';

const NO_KEYS = { shiftKey: false, ctrlKey: false, altKey: false, metaKey: false };

type PointerType = PointerInput['pointerType'];

/** Gets the pointers before the tools do, as two fingers move the view. Returns whether it has used the input. */
export interface PointerClaim {
  handlePointer(input: PointerInput, pressed: readonly PointerInput[]): boolean;
}

/**
 * The way of all pointers to the tools. A press on a plugin's handle is stopped in the scene graph; any other pointer leads
 * the tools until it is lifted. Moves are delivered once per frame. A second finger always reaches the view, whatever the
 * first one is doing.
 */
export class Pointers {
  /** All pointers that are down, even those on a handle. */
  private readonly pressed = new Map<number, PointerInput>();
  /** The id of the pointer that leads the tools. */
  private leading: number | undefined;
  private isClaimed = false;
  /** The last move of each pointer, until the next frame. */
  private readonly moves = new Map<number, PointerInput>();
  private cancelFrame: (() => void) | undefined;

  constructor(
    private readonly context: CanvasContext,
    private readonly claim: PointerClaim,
    private readonly onInput: (input: PointerInput) => void,
  ) {
    const { surface } = context;
    const { canvas, stage } = surface;
    stage.eventMode = 'static';
    // Pointers are heard everywhere, unless another canvas is shown: a hidden one must not react.
    stage.hitArea = { contains: () => surface.isRendering };
    // In the capture phase, before any handle can stop the event.
    stage.on('pointerdowncapture', (event) => {
      this.capture(event.nativeEvent as PointerEvent);
      this.press(...this.read('down', event));
      if (this.isClaimed) event.stopPropagation();
    });
    stage.on('pointerdown', (event) => this.lead(event.pointerId));
    stage.on('pointerupcapture', (event) => this.handle(...this.read('up', event)));
    stage.on('pointerupoutside', (event) => this.handle(...this.read('up', event)));
    stage.on('globalpointermove', (event) => this.handle(...this.read('move', event)));
    canvas?.addEventListener('pointercancel', this.onLost);
    canvas?.addEventListener('lostpointercapture', this.onLost);
  }

  /** Makes sure that a release outside of the window or over another element arrives, too. */
  private capture({ isTrusted, pointerId }: PointerEvent): void {
    if (isTrusted) this.context.surface.canvas?.setPointerCapture(pointerId);
  }

  /** Called when the system takes the pointer away, as for a gesture of its own. The scene graph doesn't listen to that. */
  private readonly onLost = ({ pointerId }: PointerEvent) => {
    const press = this.pressed.get(pointerId);
    if (press) this.handle({ ...press, ...NO_KEYS, phase: 'cancel' }, press.screen);
  };

  private read(
    phase: PointerPhase,
    event: FederatedPointerEvent,
  ): [Omit<PointerInput, 'screen' | 'world'>, Point] {
    const { pointerId, button, shiftKey, ctrlKey, altKey, metaKey, global } = event;
    const { width, height, canvas } = this.context.surface;
    const { x, y } = global;
    const isInView = event.nativeEvent.target === canvas && x >= 0 && y >= 0 && x <= width && y <= height;
    const input = {
      phase,
      pointerId,
      pointerType: event.pointerType as PointerType,
      button,
      isInView,
      target: event.target as Container,
      source: event,
      ...{ shiftKey, ctrlKey, altKey, metaKey },
    };
    return [input, { x, y }];
  }

  /** Also called by tests. */
  handle(input: Omit<PointerInput, 'screen' | 'world'>, screen: Point): void {
    if (input.phase === 'down') {
      this.press(input, screen);
      this.lead(input.pointerId);
      return;
    }
    const full = this.locate(input, screen);
    if (input.phase === 'move') {
      this.moves.set(input.pointerId, full);
      this.cancelFrame ??= this.context.services.nextFrame(() => this.flush());
      return;
    }
    this.flush();
    this.release(full);
  }

  private locate(input: Omit<PointerInput, 'screen' | 'world'>, screen: Point): PointerInput {
    return { ...input, screen, world: this.context.view.toWorld(screen) };
  }

  private press(input: Omit<PointerInput, 'screen' | 'world'>, screen: Point): void {
    this.flush();
    this.forgetLost(input);
    const full = this.locate(input, screen);
    this.pressed.set(input.pointerId, full);
    this.askClaim(full);
  }

  /**
   * When the first finger of a new touch comes down, releases pointers that still seem to be down. They were lifted while
   * the phone was asleep.
   */
  private forgetLost({
    pointerId,
    pointerType,
    source,
  }: Pick<PointerInput, 'pointerId' | 'pointerType' | 'source'>): void {
    for (const old of [...this.pressed.values()]) {
      const isLost = old.pointerId === pointerId || (source?.isPrimary && old.pointerType === pointerType);
      if (isLost) this.release({ ...old, phase: 'cancel' });
    }
  }

  /** Called if no handle has stopped the press. */
  private lead(pointerId: number): void {
    const press = this.pressed.get(pointerId);
    if (!press || this.isClaimed || this.leading !== undefined) return;
    this.leading = pointerId;
    this.onInput(press);
  }

  /** Delivers the moves that are waiting for the next frame. */
  flush(): void {
    this.cancelFrame?.();
    this.cancelFrame = undefined;
    if (this.moves.size === 0) return;
    const moves = [...this.moves.values()];
    this.moves.clear();
    for (const move of moves) if (this.pressed.has(move.pointerId)) this.pressed.set(move.pointerId, move);
    // Asked once for all moves, so that two fingers move the view only once per frame.
    if (this.askClaim(moves[0]!)) return;
    for (const move of moves) {
      const isFree = this.pressed.size === 0;
      if (isFree || move.pointerId === this.leading) this.onInput(move);
    }
  }

  private release(input: PointerInput): void {
    if (!this.pressed.delete(input.pointerId)) return;
    const isLeading = this.leading === input.pointerId;
    if (this.askClaim(input)) return;
    if (isLeading) {
      this.leading = undefined;
      this.onInput(input);
    } else if (input.phase === 'cancel') {
      tellHandle(input);
    }
  }

  private askClaim(input: PointerInput): boolean {
    const wasClaimed = this.isClaimed;
    const isTaken = this.claim.handlePointer(input, [...this.pressed.values()]);
    // Claimed until the last finger is lifted.
    this.isClaimed = isTaken && this.pressed.size > 0;
    if (isTaken && !wasClaimed) this.takeBack(input);
    return isTaken;
  }

  /** Cancels what a single finger had begun. */
  private takeBack(input: PointerInput): void {
    const { leading } = this;
    this.leading = undefined;
    if (leading !== undefined) this.onInput({ ...(this.pressed.get(leading) ?? input), phase: 'cancel' });
    for (const press of this.pressed.values()) {
      if (press.pointerId !== leading && press.pointerId !== input.pointerId) tellHandle(press);
    }
  }

  destroy(): void {
    const { canvas } = this.context.surface;
    this.cancelFrame?.();
    canvas?.removeEventListener('pointercancel', this.onLost);
    canvas?.removeEventListener('lostpointercapture', this.onLost);
  }
}

/** Sends a handle the `pointercancel` event, which the scene graph never does. */
function tellHandle({ target, source }: PointerInput): void {
  if (target && source && !target.destroyed) target.emit('pointercancel', source);
}

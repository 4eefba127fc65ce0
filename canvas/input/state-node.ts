import { EventEmitter } from '@/common/events';
import type { CanvasContext } from '../core/canvas-context';
import type { ChannelEvents } from '../core/channels';
import type { KeyInput, PointerInput } from '../core/pointer-input';

export interface StateNodeClass {
  readonly id: string;
  /** The first one is the state at the start. */
  readonly children?: readonly StateNodeClass[];
  new (context: CanvasContext, parent?: StateNode): StateNode;
}

/**
 * One state of the user's hand on the canvas: a tool, a step of a drag, an edit mode. A state handles what the pointer
 * does and goes over to a sibling; what it has no handler for, it ignores.
 */
export class StateNode extends EventEmitter<ChannelEvents> {
  static readonly id: string = '';
  static readonly children?: readonly StateNodeClass[];

  current: StateNode | undefined;
  private readonly states = new Map<string, StateNode>();

  constructor(
    protected readonly context: CanvasContext,
    protected readonly parent?: StateNode,
  ) {
    super();
  }

  private get own(): StateNodeClass {
    return this.constructor as unknown as StateNodeClass;
  }

  onEnter(_info?: unknown): void {}
  onExit(): void {}
  onPointerDown(_input: PointerInput): void {}
  onPointerMove(_input: PointerInput): void {}
  onPointerUp(_input: PointerInput): void {}
  /** The press ends without effect: a second finger came, the system took the pointer, or Escape was pressed. */
  onCancel(): void {}
  onKey(_input: KeyInput): void {}

  /** To a sibling, which is told the info. */
  protected transition(id: string, info?: unknown): void {
    this.parent?.enterChild(id, info);
  }

  enterChild(id: string, info?: unknown): void {
    const next = this.child(id);
    this.current?.exit();
    this.current = next;
    next.enter(info);
  }

  private child(id: string): StateNode {
    const made = this.states.get(id);
    if (made) return made;
    const Child = this.own.children?.find((state) => state.id === id);
    if (!Child) throw new Error(`${this.own.id} has no state ${id}`);
    const state = new Child(this.context, this);
    this.states.set(id, state);
    return state;
  }

  enter(info?: unknown): void {
    this.onEnter(info);
    const first = this.own.children?.[0];
    if (first && !this.current) this.enterChild(first.id);
  }

  exit(): void {
    this.current?.exit();
    this.current = undefined;
    this.onExit();
  }

  /** To this state, then to the one inside of it; one that is entered on the way waits for the next input. */
  handlePointer(input: PointerInput): void {
    const child = this.current;
    if (input.phase === 'cancel') {
      this.cancel();
      return;
    }
    if (input.phase === 'down') this.onPointerDown(input);
    else if (input.phase === 'move') this.onPointerMove(input);
    else this.onPointerUp(input);
    if (child && child === this.current) child.handlePointer(input);
  }

  /** The innermost state first: it has begun what is to be taken back. */
  cancel(): void {
    this.current?.cancel();
    this.onCancel();
  }

  handleKey(input: KeyInput): void {
    const child = this.current;
    this.onKey(input);
    if (child && child === this.current) child.handleKey(input);
  }

  /** For tests and logs: "select.moving". */
  get path(): string {
    return this.current ? `${this.own.id}.${this.current.path}` : this.own.id;
  }
}

import { EventEmitter } from '@/common/events';
import type { CanvasContext } from '../core/canvas-context';
import type { ChannelEvents } from '../core/channels';
import type { KeyInput, PointerInput } from '../core/pointer-input';

export interface StateNodeClass {
  readonly id: string;
  /** The first one is the initial state. */
  readonly children?: readonly StateNodeClass[];
  new (context: CanvasContext, parent?: StateNode): StateNode;
}

/**
 * A state of the user's interaction: a tool, a step of a drag, or an edit mode. A state reacts to the pointer and can change
 * to a sibling. Inputs without a handler are ignored.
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
  /** The press ends without effect, as a second finger came, the system took the pointer, or Escape was pressed. */
  onCancel(): void {}
  onKey(_input: KeyInput): void {}

  /** Changes to a sibling state, which gets the info. */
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

  /** Tells this state, then its present child. If the child changes meanwhile, the new one gets only the next input. */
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

  /** The innermost state first, as its changes have to be undone first. */
  cancel(): void {
    this.current?.cancel();
    this.onCancel();
  }

  handleKey(input: KeyInput): void {
    const child = this.current;
    this.onKey(input);
    if (child && child === this.current) child.handleKey(input);
  }

  /** The names of the present states, for tests and logs: "select.moving". */
  get path(): string {
    return this.current ? `${this.own.id}.${this.current.path}` : this.own.id;
  }
}

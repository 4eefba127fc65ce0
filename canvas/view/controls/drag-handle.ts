import { type FederatedPointerEvent, Graphics } from 'pixi.js';
import type { Point } from '../../geometry/types';
import { HeldPointer } from '../../input/held-pointer';

export interface DragCalls {
  onPress?(point: Point): void;
  /** In stage coordinates. */
  onDrag(point: Point): void;
  /** If cancelled, the changes of the drag have to be undone. */
  onRelease(isCancelled: boolean): void;
}

/** A small object on the stage that can be dragged with one pointer. Others don't get the press. */
export class DragHandle extends Graphics {
  private held: HeldPointer | undefined;

  constructor(
    label: string,
    cursor: string,
    private readonly calls: DragCalls,
  ) {
    super({ label, cursor, eventMode: 'static' });
    this.on('pointerdown', this.press, this);
    this.on('globalpointermove', this.drag, this);
    this.on('pointerup', this.release, this);
    this.on('pointerupoutside', this.release, this);
    this.on('pointercancel', this.cancel, this);
  }

  get isPressed(): boolean {
    return this.held !== undefined;
  }

  private press(event: FederatedPointerEvent): void {
    event.stopPropagation();
    if (this.isPressed || event.button > 0) return;
    this.held = new HeldPointer(event);
    this.calls.onPress?.({ x: event.global.x, y: event.global.y });
  }

  private drag(event: FederatedPointerEvent): void {
    if (this.held?.drags(event)) this.calls.onDrag({ x: event.global.x, y: event.global.y });
  }

  private release({ pointerId }: FederatedPointerEvent): void {
    if (pointerId === this.held?.pointerId) this.end(false);
  }

  /** Called when a second finger is added, or when the dragged object no longer exists. */
  cancel(): void {
    if (this.isPressed) this.end(true);
  }

  private end(isCancelled: boolean): void {
    this.held = undefined;
    this.calls.onRelease(isCancelled);
  }
}

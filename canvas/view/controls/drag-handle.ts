import { type FederatedPointerEvent, Graphics } from 'pixi.js';
import type { Point } from '../../geometry/types';

export interface DragCalls {
  onPress?(point: Point): void;
  /** In stage coordinates. */
  onDrag(point: Point): void;
  /** If cancelled, the changes of the drag have to be undone. */
  onRelease(isCancelled: boolean): void;
}

/** A small object on the stage that can be dragged with one pointer. Others don't get the press. */
export class DragHandle extends Graphics {
  private pointerId: number | undefined;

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
    return this.pointerId !== undefined;
  }

  private press(event: FederatedPointerEvent): void {
    event.stopPropagation();
    if (this.isPressed || event.button > 0) return;
    this.pointerId = event.pointerId;
    this.calls.onPress?.({ x: event.global.x, y: event.global.y });
  }

  private drag({ pointerId, global }: FederatedPointerEvent): void {
    if (pointerId === this.pointerId) this.calls.onDrag({ x: global.x, y: global.y });
  }

  private release({ pointerId }: FederatedPointerEvent): void {
    if (pointerId === this.pointerId) this.end(false);
  }

  /** Called when a second finger is added, or when the dragged object no longer exists. */
  cancel(): void {
    if (this.isPressed) this.end(true);
  }

  private end(isCancelled: boolean): void {
    this.pointerId = undefined;
    this.calls.onRelease(isCancelled);
  }
}

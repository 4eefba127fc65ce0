import type { Point } from '@/canvas/geometry/types';
import { HeldPointer, type PointerPlace } from '@/canvas/input/held-pointer';
import { DELETE_BUTTON_HOVER_PX } from './cut-line-look';
import { DeleteButton } from './delete-button';
import type { PluginDisplay } from './view-drawing';

interface LinePointer extends PointerPlace {
  client: Point;
  stopPropagation(): void;
}

/** The owner of the lines. */
export interface PointedLines {
  readonly linePositions: readonly number[];
  /** Pixels for each mm. */
  readonly scale: number;
  /** The point is relative to the lines' container. */
  lineAt(point: Point): number | undefined;
  moveLine(index: number, position: number): void;
  /** Moves the line to the finger, as far as that lies in the work area. */
  dragLine(index: number, position: number): void;
  /** A line that may not stay where it was dropped goes back. */
  dropLine(index: number, from: number): void;
  removeLine(line: { index: number }): void;
  /** Redraws the lines when another one is marked. */
  draw(): void;
}

interface Drag {
  index: number;
  pointer: HeldPointer;
  /** Where the line was. */
  from: number;
}

/** What fingers and the mouse do with cut lines: they drag one, or open the button that deletes it. */
export class CutLinePointer {
  private container?: PluginDisplay;
  private drag?: Drag;
  private hovered?: number;
  private anchor?: Point;
  private readonly button = new DeleteButton(() => this.deleteHovered());

  constructor(private readonly lines: PointedLines) {}

  listenTo(container: PluginDisplay): void {
    this.container = container;
    container.eventMode = 'static';
    container.interactiveChildren = false;
    container.cursor = 'ns-resize';
    container.hitArea = { contains: (x, y) => this.lines.lineAt({ x, y }) !== undefined };
    container.on('pointerdown', this.onPress, this);
    container.on('globalpointermove', this.onMove, this);
    for (const end of ['pointerup', 'pointerupoutside'] as const) container.on(end, this.onRelease, this);
    container.on('pointercancel', this.onCancel, this);
  }

  get isDragging(): boolean {
    return this.drag !== undefined;
  }

  get marked(): number | undefined {
    return this.drag?.index ?? this.hovered;
  }

  private lineBelow(global: Point): number | undefined {
    return this.container && this.lines.lineAt(this.container.toLocal(global));
  }

  private onPress(event: LinePointer): void {
    const index = this.lineBelow(event.global);
    if (index === undefined) return;
    event.stopPropagation();
    if (this.drag) return;
    this.hideButton();
    const from = this.lines.linePositions[index]!;
    this.drag = { index, pointer: new HeldPointer(event), from };
    this.lines.draw();
  }

  private onMove(event: LinePointer): void {
    const { drag, lines } = this;
    const { pointerType, global, client } = event;
    if (!drag) {
      if (pointerType === 'mouse') this.hover(this.lineBelow(global), client);
      return;
    }
    if (!drag.pointer.drags(event)) return;
    // Only the way of the finger counts, not where on the line it is.
    const way = global.y - drag.pointer.press.screen.y;
    lines.dragLine(drag.index, drag.from + way / lines.scale);
  }

  private onRelease({ pointerId, client }: LinePointer): void {
    const { drag } = this;
    if (!drag || pointerId !== drag.pointer.pointerId) return;
    this.drag = undefined;
    if (drag.pointer.isDragging) this.lines.dropLine(drag.index, drag.from);
    else this.showButton(drag.index, client);
  }

  /** A second finger moves the view, which ends the drag. */
  private onCancel({ pointerId }: LinePointer): void {
    if (pointerId === this.drag?.pointer.pointerId) this.end();
  }

  /** Ends a drag, and puts the line back. */
  end(): void {
    const { drag } = this;
    this.drag = undefined;
    this.hideButton();
    if (drag) this.lines.moveLine(drag.index, drag.from);
  }

  // The button.

  /** The button stays while the pointer may be on its way to it. */
  private hover(index: number | undefined, { x, y }: Point): void {
    const { anchor } = this;
    const isNear =
      anchor && Math.max(Math.abs(x - anchor.x), Math.abs(y - anchor.y)) <= DELETE_BUTTON_HOVER_PX;
    if (isNear) return;
    if (index === undefined) this.leaveLine();
    else this.showButton(index, { x, y });
  }

  private showButton(index: number, { x, y }: Point): void {
    this.hovered = index;
    this.anchor = { x, y };
    this.button.show(this.anchor);
    this.lines.draw();
  }

  hideButton(): void {
    this.hovered = undefined;
    this.anchor = undefined;
    this.button.hide();
  }

  /** The pointer has left the line, or the line has moved. */
  leaveLine(): void {
    if (!this.anchor) return;
    this.hideButton();
    this.lines.draw();
  }

  private deleteHovered(): void {
    const { hovered } = this;
    this.hideButton();
    if (hovered !== undefined) this.lines.removeLine({ index: hovered });
  }

  destroy(): void {
    this.drag = undefined;
    this.button.destroy();
    this.container = undefined;
  }
}

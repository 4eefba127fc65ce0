import { type Container, type FederatedPointerEvent, Graphics } from 'pixi.js';
import type { CanvasView } from '../../core/canvas-context';
import type { Rect } from '../../geometry/types';
import { HeldPointer } from '../../input/held-pointer';
import { type IconSource, iconToSprite } from '../../view/controls/control-icon';
import { CENTRAL_AXIS_WIDTH, DRAGGED_CENTRAL_AXIS_WIDTH } from '../../vocab/constants';

export interface AxisIcon extends Partial<Rect> {
  icon?: IconSource;
}

export interface CentralAxisOptions {
  viewportX: number;
  /** In screen pixels. */
  stageHeight: number;
  iconOption?: AxisIcon;
  /** Called after a drag. */
  onUpdate(): void;
}

const COLOR = 0x28be44;
const SHADE_ALPHA = 0.5;
/** In pixels on each side, as nobody can hit a thin line with a finger. */
const REACH = 12;

/** The centre line of a rotary attachment. The user drags it across the work area. The area to its left is shaded. */
export class CentralAxis {
  readonly mask = new Graphics({ label: 'AXIS_MASK', eventMode: 'none' });
  readonly axis = new Graphics({
    label: 'CENTRAL_AXIS',
    eventMode: 'static',
    cursor: 'ew-resize',
    zIndex: 2,
  });
  readonly interactiveIcon: Container | undefined;
  /** In world coordinates. */
  x: number;
  private stageHeight: number;
  /** The pointer that drags the line, and the line's place before the drag. */
  private drag: { pointer: HeldPointer; from: number } | undefined;

  constructor(
    private readonly view: CanvasView,
    private readonly options: CentralAxisOptions,
  ) {
    this.x = options.viewportX;
    this.stageHeight = options.stageHeight;
    const { icon, x = 0, y = 0, width, height } = options.iconOption ?? {};
    if (icon) {
      this.interactiveIcon = iconToSprite(icon, { width, height });
      this.interactiveIcon.position.set(x, y);
      const { anchor } = this.interactiveIcon as { anchor?: { set(value: number): void } };
      anchor?.set(0.5);
      this.axis.addChild(this.interactiveIcon);
    }
    this.axis.hitArea = { contains: (left, top) => this.isHit(left, top) };
    this.axis.on('pointerdown', this.press, this);
    this.axis.on('globalpointermove', this.move, this);
    this.axis.on('pointerup', this.release, this);
    this.axis.on('pointerupoutside', this.release, this);
    this.axis.on('pointercancel', this.cancel, this);
    this.draw();
  }

  private isHit(x: number, y: number): boolean {
    if (Math.abs(x) <= REACH) return true;
    const { x: middle = 0, y: centre = 0, width = 0, height = 0 } = this.options.iconOption ?? {};
    return Math.abs(x - middle) <= width / 2 && Math.abs(y - centre) <= height / 2;
  }

  private draw(): void {
    const width = this.drag && !this.interactiveIcon ? DRAGGED_CENTRAL_AXIS_WIDTH : CENTRAL_AXIS_WIDTH;
    this.axis.clear().rect(0, 0, width, this.stageHeight).fill(COLOR);
    this.axis.alpha = this.drag ? SHADE_ALPHA : 1;
    this.follow();
    this.shade();
  }

  private shade(): void {
    const { mask, view, x } = this;
    mask.clear().rect(0, 0, x, view.worldHeight).fill({ color: 0, alpha: SHADE_ALPHA });
  }

  /** Keeps the line at its place in the world when the view moves. */
  follow(): void {
    this.axis.x = this.view.toScreen({ x: this.x, y: 0 }).x;
  }

  resize({ stageHeight = this.stageHeight }: { stageHeight?: number } = {}): void {
    this.stageHeight = stageHeight;
    this.draw();
  }

  private press(event: FederatedPointerEvent): void {
    event.stopPropagation();
    if (this.drag) return;
    this.drag = { pointer: new HeldPointer(event), from: this.x };
    this.draw();
  }

  private move(event: FederatedPointerEvent): void {
    if (this.drag?.pointer.drags(event)) this.moveTo(this.view.toWorld(event.global).x);
  }

  private moveTo(x: number): void {
    this.x = Math.max(0, Math.min(this.view.worldWidth, x));
    this.follow();
    this.shade();
  }

  private release({ pointerId }: FederatedPointerEvent): void {
    if (pointerId !== this.drag?.pointer.pointerId) return;
    this.drag = undefined;
    this.draw();
    this.options.onUpdate();
  }

  /** Called when a second finger is added, or when the phone takes the pointer away. */
  private cancel(): void {
    if (!this.drag) return;
    this.x = this.drag.from;
    this.drag = undefined;
    this.draw();
  }

  clear(): void {
    for (const part of [this.axis, this.mask]) if (!part.destroyed) part.destroy({ children: true });
  }
}

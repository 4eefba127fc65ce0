import { HeldPointer, type PointerPlace } from '@/canvas/input/held-pointer';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { type AxisIcon, CentralAxisPlugin } from './central-axis-plugin';

/** How near to the line a finger catches it, in pixels. */
const REACH = 24;
const DRAGGED_ALPHA = 0.5;

interface AxisPointer extends PointerPlace {
  stopPropagation(): void;
}

/** In mm from the top of the work area. */
interface AxisRange {
  startY?: number;
  minY?: number;
  maxY?: number;
}

/** The axis that the user drags to where his piece begins. */
export class LaserCylinderAxisPlugin extends CentralAxisPlugin {
  private range: AxisRange = {};
  private held?: HeldPointer;
  /** The height before the drag. */
  private from = 0;

  constructor(
    name: string,
    private readonly ext: Pick<SabloMaxDevice, 'canvasId' | 'data'>,
  ) {
    super(name, 0.5);
  }

  override updateCentralAxis(icons: AxisIcon[], range: AxisRange = {}): void {
    this.range = range;
    super.updateCentralAxis(icons, range);
  }

  get centralAxisPosition(): { startY: number } {
    return { startY: this.startY };
  }

  protected override draw(): void {
    super.draw();
    const { axis } = this;
    if (!axis) return;
    axis.eventMode = 'static';
    axis.cursor = 'ns-resize';
    axis.hitArea = { contains: (_, y) => Math.abs(y) <= REACH };
    axis.on('pointerdown', this.onDragStart, this);
    axis.on('globalpointermove', this.onDragMove, this);
    for (const end of ['pointerup', 'pointerupoutside']) axis.on(end, this.onDragEnd, this);
    axis.on('pointercancel', this.onDragCancel, this);
  }

  onDragStart(event: AxisPointer): void {
    event.stopPropagation();
    if (this.held) return;
    this.held = new HeldPointer(event);
    this.from = this.height;
    if (this.axisContainer) this.axisContainer.alpha = DRAGGED_ALPHA;
  }

  onDragMove(event: AxisPointer): void {
    if (!this.held?.drags(event) || !this.viewport) return;
    const { minY = 0, maxY = Number.POSITIVE_INFINITY } = this.range;
    this.place(Math.min(maxY, Math.max(minY, this.viewport.toWorld(event.global).y)));
  }

  private place(height: number): void {
    this.moveTo(height);
    this.ext.data = { centerAxisHeight: { [this.ext.canvasId]: height } };
  }

  onDragEnd({ pointerId }: AxisPointer): void {
    if (pointerId !== this.held?.pointerId) return;
    this.held = undefined;
    if (this.axisContainer) this.axisContainer.alpha = 1;
  }

  /** A second finger has come to zoom, so the first one was not meant for the axis. */
  onDragCancel(event: AxisPointer): void {
    if (event.pointerId === this.held?.pointerId && this.height !== this.from) this.place(this.from);
    this.onDragEnd(event);
  }
}

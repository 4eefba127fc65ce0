import type { SabloMaxDevice } from '../device/sablo-max-device';
import { type AxisIcon, CentralAxisPlugin } from './central-axis-plugin';

/** How near to the line a finger catches it, in pixels. */
const REACH = 24;
const DRAGGED_ALPHA = 0.5;

interface AxisPointer {
  pointerId: number;
  global: { x: number; y: number };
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
  private dragging?: number;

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
    for (const end of ['pointerup', 'pointerupoutside', 'pointercancel']) axis.on(end, this.onDragEnd, this);
  }

  onDragStart(event: AxisPointer): void {
    event.stopPropagation();
    if (this.dragging !== undefined) return;
    this.dragging = event.pointerId;
    if (this.axisContainer) this.axisContainer.alpha = DRAGGED_ALPHA;
  }

  onDragMove({ pointerId, global }: AxisPointer): void {
    if (pointerId !== this.dragging || !this.viewport) return;
    const { minY = 0, maxY = Number.POSITIVE_INFINITY } = this.range;
    this.moveTo(Math.min(maxY, Math.max(minY, this.viewport.toWorld(global).y)));
    this.ext.data = { centerAxisHeight: { [this.ext.canvasId]: this.height } };
  }

  onDragEnd({ pointerId }: AxisPointer): void {
    if (pointerId !== this.dragging) return;
    this.dragging = undefined;
    if (this.axisContainer) this.axisContainer.alpha = 1;
  }
}

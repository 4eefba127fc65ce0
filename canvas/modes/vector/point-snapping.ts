import type { CanvasContext } from '../../core/canvas-context';
import type { PointerInput } from '../../core/pointer-input';
import { OrientedBounds } from '../../geometry/oriented-bounds';
import { pointsRect } from '../../geometry/rects';
import type { Point } from '../../geometry/types';
import { GUIDE_LINES, type GuideLinesPlugin } from '../../selection/snapping/guide-lines-plugin';

/** Snaps points to the guide lines of the design, like a moved selection, and to those of the path's other anchors. */
export class PointSnapping {
  private box = new OrientedBounds();

  constructor(private readonly context: CanvasContext) {}

  private get guides(): GuideLinesPlugin | undefined {
    return this.context.plugins.find(GUIDE_LINES) as GuideLinesPlugin | undefined;
  }

  /** Called before the points are moved. The others stay in place. */
  begin(points: readonly Point[], others: readonly Point[]): void {
    this.box = new OrientedBounds(pointsRect(points));
    this.guides?.begin(others);
  }

  /** The offset after snapping. With Ctrl or the command key nothing snaps. */
  snap(offset: Point, { ctrlKey, metaKey }: PointerInput): Point {
    const { guides } = this;
    if (!guides || ctrlKey || metaKey) {
      this.end();
      return offset;
    }
    return guides.snap(this.box, offset);
  }

  end(): void {
    this.guides?.end();
  }
}

import type { Container } from 'pixi.js';
import { PathData } from '../geometry/path-data';
import type { Size } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { settled } from './display';
import { registerDisplay } from './factory';
import type { GraphicRecord } from './k-graphic';
import { SizedShapeDisplay } from './sized-shape-display';
import type { SvgShape } from './svg-shape';

export type RectRecord = GraphicRecord & {
  type: typeof DisplayType.RECT;
  radius: number;
  /** The largest radius that fits the size. */
  maxRadius: number;
};

/**
 * A rectangle, perhaps with round corners. Resizing changes its width and height instead of its scale, so that the corners
 * stay round.
 */
export class RectDisplay extends SizedShapeDisplay {
  radius = 0;
  /** False until the radius of an imported SVG element has been adapted to the element's scale. */
  isFitRadius = true;

  constructor(record?: DisplayPatch) {
    super();
    this.init(record, { type: DisplayType.RECT, isClosePath: true });
  }

  protected override buildPath(): PathData {
    const { originWidth, originHeight } = this;
    const path = new PathData();
    this.radius = Math.max(0, Math.min(this.radius || 0, originWidth / 2, originHeight / 2));
    if (this.radius === 0) path.rect(0, 0, originWidth, originHeight);
    else path.roundRect(0, 0, originWidth, originHeight, this.radius);
    return path;
  }

  protected override setDrawnSize({ width, height }: Size): void {
    this.originWidth = width;
    this.originHeight = height;
  }

  override transformUpdate(): void {
    const { x, y } = this.scale;
    if (!this.isFitRadius) this.radius *= Math.abs(x);
    this.isFitRadius = true;
    this.originWidth *= Math.abs(x);
    this.originHeight *= Math.abs(y);
    // The sign is kept, so that a mirrored rectangle stays in place.
    this.scale.set(Math.sign(x), Math.sign(y));
    this.draw();
    this.scaleLine?.updateEndPoints(this.rotation);
  }

  override toJSON(relativeContainer: Container): RectRecord {
    // Computed from the rounded sides that are saved, so that a loaded rectangle has the same value.
    const maxRadius = settled(Math.min(settled(this.originWidth), settled(this.originHeight)) / 2);
    return Object.assign(super.toJSON(relativeContainer), {
      type: DisplayType.RECT,
      radius: settled(this.radius),
      maxRadius,
    });
  }

  protected override parseShape(record: DisplayPatch): boolean {
    const isResized = super.parseShape(record);
    if (typeof record.radius !== 'number' || record.radius === this.radius) return isResized;
    this.radius = record.radius;
    return true;
  }

  embedRect({ x, y, width, height }: SVGRectElement, { r = 0 }: { r?: number } = {}): void {
    this.originWidth = width.baseVal.value;
    this.originHeight = height.baseVal.value;
    this.radius = r;
    this.position.set(x.baseVal.value, y.baseVal.value);
    this.draw();
    this.isFitRadius = false;
  }

  override getSVGShape(): SvgShape {
    const { originWidth: width, originHeight: height, radius } = this;
    const attrs: SvgShape['attrs'] = { x: 0, y: 0, width, height };
    if (radius !== 0) Object.assign(attrs, { rx: radius, ry: radius });
    return { tag: 'rect', attrs };
  }
}

registerDisplay(DisplayType.RECT, (record) => new RectDisplay(record));

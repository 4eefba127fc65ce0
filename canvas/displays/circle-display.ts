import type { FederatedPointerEvent } from 'pixi.js';
import { applyMatrix } from '../geometry/matrix';
import { PathData } from '../geometry/path-data';
import type { Point, Size } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { registerDisplay } from './factory';
import type { GraphicRecord } from './k-graphic';
import { SizedShapeDisplay } from './sized-shape-display';
import type { SvgShape } from './svg-shape';

/** The geometry of a circle is this many times larger than the shown circle. Saved records rely on it. */
const ENLARGED = 100;

export type CircleRecord = GraphicRecord & { type: typeof DisplayType.CIRCLE };

/** A circle or an ellipse. */
export class CircleDisplay extends SizedShapeDisplay {
  constructor(record?: DisplayPatch) {
    super();
    this.init(record, { type: DisplayType.CIRCLE, isClosePath: true });
  }

  protected override buildPath(): PathData {
    const path = new PathData();
    const rx = this.originWidth / 2;
    const ry = this.originHeight / 2;
    path.ellipse(rx, ry, rx, ry);
    return path;
  }

  /** Without fill, the circle gets an area that can be hit. With fill, its own shape is hit. */
  protected override setUpHitArea(): void {
    if (!this.enableFill) this.addHitArea();
  }

  protected override setDrawnSize({ width, height }: Size): void {
    this.originWidth = width * ENLARGED;
    this.originHeight = height * ENLARGED;
  }

  override start(point: Point, event?: FederatedPointerEvent): void {
    super.start(point, event);
    this.smooth();
  }

  /** Moves the scale into the geometry, so that curves stay smooth. A flipped circle keeps its place. */
  smooth(factor = ENLARGED): void {
    const { x, y } = this.scale;
    this.updateLocalTransform();
    const corner = { x: x < 0 ? this.originWidth : 0, y: y < 0 ? this.originHeight : 0 };
    this.position.copyFrom(applyMatrix(this.localTransform, corner));
    this.originWidth *= Math.abs(x) * factor;
    this.originHeight *= Math.abs(y) * factor;
    this.scale.set(1 / factor);
    this.draw();
  }

  override transformUpdate(): void {
    if (!this.isCoarse()) return;
    this.smooth();
    this.scaleLine?.updateEndPoints(this.rotation);
  }

  embedCircle(element: SVGCircleElement): void {
    const radius = element.r.baseVal.value;
    this.embedShape(element.cx.baseVal.value, element.cy.baseVal.value, radius, radius);
  }

  embedEllipse({ cx, cy, rx, ry }: SVGEllipseElement): void {
    this.embedShape(cx.baseVal.value, cy.baseVal.value, rx.baseVal.value, ry.baseVal.value);
  }

  private embedShape(cx: number, cy: number, rx: number, ry: number): void {
    this.originWidth = 2 * rx;
    this.originHeight = 2 * ry;
    this.position.set(cx - rx, cy - ry);
    this.smooth();
  }

  override getSVGShape(): SvgShape {
    const rx = this.originWidth / 2 / ENLARGED;
    const ry = this.originHeight / 2 / ENLARGED;
    return rx === ry
      ? { tag: 'circle', attrs: { cx: rx, cy: ry, r: rx }, scale: ENLARGED }
      : { tag: 'ellipse', attrs: { cx: rx, cy: ry, rx, ry }, scale: ENLARGED };
  }
}

registerDisplay(DisplayType.CIRCLE, (record) => new CircleDisplay(record));

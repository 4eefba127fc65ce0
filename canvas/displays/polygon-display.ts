/*
 * Draws straight lines through a flat list of coordinates, and closes them if isClosePath is set.
 * The list alone gives the corners: buildPath() and getSVGShape() both walk it in pairs, and
 * records carry a copy of it.
 */
import type { Container } from 'pixi.js';
import { roundTo } from '../geometry/numbers';
import { PathData } from '../geometry/path-data';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { registerDisplay } from './factory';
import { type GraphicRecord, KGraphic } from './k-graphic';
import type { SvgShape, SvgShapeOptions } from './svg-shape';

export type PolygonRecord = GraphicRecord & { type: typeof DisplayType.POLYGON; points: number[] };

/** Lines through a list of points: x0, y0, x1, y1, ... */
export class PolygonDisplay extends KGraphic {
  points: number[] = [];

  constructor(record?: DisplayPatch) {
    super();
    this.init(record, { type: DisplayType.POLYGON });
  }

  protected override buildPath(): PathData {
    const path = new PathData();
    this.points.forEach((x, at) => {
      // Odd entries are the y of the x before them. The list 0, 0, 10, 0, 10, 10 gives a move to
      // (0, 0) and lines to (10, 0) and (10, 10).
      if (at % 2 === 1) return;
      if (at === 0) path.moveTo(x, this.points[1]!);
      else path.lineTo(x, this.points[at + 1]!);
    });
    if (this.isClosePath) path.closePath();
    return path;
  }

  /** No hit area: the shape itself is hit. */
  protected override setUpHitArea(): void {}

  update(): never {
    throw new Error('Method not implemented.');
  }

  override toJSON(relativeContainer: Container): PolygonRecord {
    const points = [...this.points];
    return Object.assign(super.toJSON(relativeContainer), { type: DisplayType.POLYGON, points });
  }

  protected override parseShape({ points }: DisplayPatch & { points?: unknown[] }): boolean {
    if (!points) return false;
    // Numeric strings are converted, and map() makes a new list, so the record's own isn't shared.
    // An empty list counts as given and empties the shape.
    this.points = points.map(Number);
    return true;
  }

  override getSVGShape({ fractionPrecision }: SvgShapeOptions = {}): SvgShape {
    const tag = this.isClosePath ? 'polygon' : 'polyline';
    if (this.points.length === 0) return { tag, attrs: {} };
    const rounded = this.points.map((value) => roundTo(value, fractionPrecision));
    const pairs = rounded.flatMap((x, at) => (at % 2 === 0 ? [`${x},${rounded[at + 1]}`] : []));
    return { tag, attrs: { points: pairs.join(' ') } };
  }
}

registerDisplay(DisplayType.POLYGON, (record) => new PolygonDisplay(record));

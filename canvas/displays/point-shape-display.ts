/*
 * Draws regular polygons and stars whose corners are computed, not stored. The abstract class
 * keeps the corner count and the size of the box at drawing time, and builds the path, the path
 * record and the SVG shape from getPoints(), which each subclass supplies. A subclass also lists
 * in parameters the fields that go to and from its records, so a new field has to be added there
 * to be saved.
 */
import type { Container } from 'pixi.js';
import { PathData } from '../geometry/path-data';
import { polygonCommands, writePath } from '../geometry/path-text';
import { regularPolygonPoints, starPoints } from '../geometry/shapes';
import type { Point, Size } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import { DragShapeDisplay } from './drag-shape-display';
import { registerDisplay } from './factory';
import type { GraphicRecord } from './k-graphic';
import type { PathRecord } from './path-display';
import type { SvgShape } from './svg-shape';

type PointShapeRecord = GraphicRecord & {
  count: number;
  /** The size of the box in which the shape was drawn. */
  oWidth: number;
  oHeight: number;
};
export type RegularPolygonRecord = PointShapeRecord & { type: typeof DisplayType.REGULAR_POLYGON };
export type StarRecord = PointShapeRecord & { type: typeof DisplayType.STAR; starInnerScale: number };

/** A shape whose corners are computed from the box in which it was drawn. Resizing changes its scale only. */
abstract class PointShapeDisplay extends DragShapeDisplay {
  count = 3;
  oWidth = 0;
  oHeight = 0;
  /** The fields of the record in addition to the common ones. */
  protected abstract readonly parameters: readonly (keyof this & string)[];

  abstract getPoints(): Point[];

  protected override buildPath(): PathData {
    return PathData.fromCommands(polygonCommands(this.getPoints()));
  }

  protected override setDrawnSize({ width, height }: Size): void {
    // Kept for getPoints(), which computes the corners from this size at each call.
    this.oWidth = width;
    this.oHeight = height;
  }

  override toJSON(relativeContainer: Container): PointShapeRecord {
    const values = this.parameters.map((name) => [name, this[name]]);
    return Object.assign(super.toJSON(relativeContainer), Object.fromEntries(values));
  }

  protected override parseShape(record: DisplayPatch): boolean {
    // Number.isFinite() doesn't convert, so null, NaN and strings such as '5' are passed over and
    // the present values stay. The result is true if at least one field was taken.
    const given = this.parameters.filter((name) => Number.isFinite(record[name]));
    for (const name of given) this[name] = record[name] as never;
    return given.length > 0;
  }

  /** The record of a path with the same outline. */
  toPathJSON(relativeContainer: Container): GraphicRecord & Pick<PathRecord, 'type' | 'dPath'> {
    // The record below starts from super.toJSON(), not this.toJSON(), so count and the other
    // parameters aren't added to it.
    const dPath = writePath(polygonCommands(this.getPoints()), { numberSeparator: ' ' });
    return Object.assign(super.toJSON(relativeContainer), { type: DisplayType.PATH, dPath });
  }

  override getSVGShape(): SvgShape {
    const points = this.getPoints().map(({ x, y }) => `${x},${y}`);
    return { tag: 'polygon', attrs: { points: points.join(' ') } };
  }
}

export class RegularPolygonDisplay extends PointShapeDisplay {
  protected override readonly parameters = ['count', 'oWidth', 'oHeight'] as const;

  constructor(record?: DisplayPatch) {
    super();
    // Called here and not in the abstract class, because parameters gets its value only after
    // super() has returned, and parseShape() needs it.
    this.init(record, { type: DisplayType.REGULAR_POLYGON, isClosePath: true });
  }

  override getPoints(): Point[] {
    const { oWidth: width, oHeight: height, count } = this;
    return regularPolygonPoints({ width, height, count })[0]!;
  }
}

export class StarDisplay extends PointShapeDisplay {
  /**
   * Replaces the base class's 3 before init() reads the record, so a count in the record still
   * wins.
   */
  override count = 5;
  /** The distance of the inner corners from the centre, as a fraction of the tips' distance. */
  starInnerScale = 0.382;
  protected override readonly parameters = ['count', 'starInnerScale', 'oWidth', 'oHeight'] as const;

  constructor(record?: DisplayPatch) {
    super();
    this.init(record, { type: DisplayType.STAR, isClosePath: true });
  }

  override getPoints(): Point[] {
    const { oWidth: width, oHeight: height, count, starInnerScale: innerScale } = this;
    // The corners are the first list of the result.
    return starPoints({ width, height, count, innerScale })[0]!;
  }
}

registerDisplay(DisplayType.REGULAR_POLYGON, (record) => new RegularPolygonDisplay(record));
registerDisplay(DisplayType.STAR, (record) => new StarDisplay(record));

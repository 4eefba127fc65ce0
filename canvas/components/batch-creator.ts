import { uuid } from '@/common/ids';
import { copiedMask } from '../displays/bitmap/copied-mask';
import { degToRad, rotatePoint } from '../geometry/points';
import type { Point, Rect } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import { type ArrayAxis, type ArrayLabelOptions, arrayLabels, type LabelledArray } from './array-labels';

export const BatchCreateType = { LINER: 'createLinerArrays', RADIAL: 'createRadialArrays' } as const;
export type BatchCreateType = (typeof BatchCreateType)[keyof typeof BatchCreateType];

export interface LinearOptions {
  colNum: number;
  colSpace: number;
  rowNum: number;
  rowSpace: number;
  /** With all four of them, texts are put around the grid. */
  title?: string;
  xCoordinate?: ArrayAxis;
  yCoordinate?: ArrayAxis;
  label?: ArrayLabelOptions;
}

export interface RadialOptions {
  /** The centre. */
  x: number;
  y: number;
  copies: number;
  /** Degrees. */
  start: number;
  step: number;
  rotateSelf: boolean;
}

/** A display that is shown until the copies are taken or dropped. */
interface Preview {
  destroyed: boolean;
  destroy(options: { children: boolean }): void;
}

/** Copies of display records in a grid or around a point; each copy is a list with a record for each source. */
export class BatchCreator<P extends Preview = Preview> {
  /** The id of each copy's first record, row by row. For grids only. */
  matrixResult: string[][] = [];
  /** The ids of the texts around the last grid. */
  descriptionResult: string[] = [];
  private previews: P[] = [];

  constructor(private readonly newId: () => string = uuid) {}

  get temp(): P[] {
    return this.previews;
  }

  appendToTemp(displays: P[]): P[] {
    this.previews.push(...displays);
    return displays;
  }

  clearTemp(destroy: boolean): void {
    for (const display of this.previews.splice(0)) {
      if (destroy && !display.destroyed) display.destroy({ children: true });
    }
  }

  reset(): void {
    this.matrixResult = [];
    this.descriptionResult = [];
  }

  create(
    kind: 'createLinerArrays',
    records: DisplayPatch[],
    rect: Rect,
    options: LinearOptions,
  ): DisplayPatch[][];
  create(
    kind: 'createRadialArrays',
    records: DisplayPatch[],
    rect: Rect,
    options: RadialOptions,
  ): DisplayPatch[][];
  create(
    kind: string,
    records: DisplayPatch[],
    rect: Rect,
    options: LinearOptions | RadialOptions,
  ): DisplayPatch[][] {
    if (kind === BatchCreateType.LINER) {
      return this.createLinerArrays(records, rect, options as LinearOptions);
    }
    if (kind === BatchCreateType.RADIAL) {
      return this.createRadialArrays(records, rect, options as RadialOptions);
    }
    return [];
  }

  createLinerArrays(records: DisplayPatch[], rect: Rect, options: LinearOptions): DisplayPatch[][] {
    const { colNum, colSpace, rowNum, rowSpace } = options;
    this.clearTemp(true);
    const rows = Array.from({ length: rowNum }, (_, row) =>
      Array.from({ length: colNum }, (_, column) => {
        const by = { x: column * (rect.width + colSpace), y: row * (rect.height + rowSpace) };
        return records.map((record) =>
          this.copy(record, (point) => ({ x: point.x + by.x, y: point.y + by.y })),
        );
      }),
    );
    this.matrixResult = rows.map((row) => row.flatMap(([first]) => (first ? [first.id!] : [])));
    return [...rows.flat(), ...this.createDescriptionArrays(records, rect, options)];
  }

  /** Only for a single source, as the labels describe one thing. */
  createDescriptionArrays(records: DisplayPatch[], rect: Rect, options: LinearOptions): DisplayPatch[][] {
    const { title, xCoordinate, yCoordinate, label } = options;
    const [source] = records;
    if (!title || !xCoordinate || !yCoordinate || !label || !source || records.length > 1) return [];
    const labels = arrayLabels(source, rect, options as LabelledArray).map((record) => ({
      ...record,
      id: this.newId(),
    }));
    this.descriptionResult.push(...labels.map(({ id }) => id));
    return labels.map((record) => [record]);
  }

  createRadialArrays(records: DisplayPatch[], rect: Rect, options: RadialOptions): DisplayPatch[][] {
    const { copies, start, step, rotateSelf, ...centre } = options;
    const middle = { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 };
    this.clearTemp(true);
    return Array.from({ length: copies }, (_, copy) => {
      const degrees = start + step * copy;
      const turn = (point: Point) => rotatePoint(point, degToRad(degrees), centre);
      if (rotateSelf) return records.map((record) => this.copy(record, turn, degrees));
      const moved = turn(middle);
      const by = { x: moved.x - middle.x, y: moved.y - middle.y };
      return records.map((record) => this.copy(record, ({ x, y }) => ({ x: x + by.x, y: y + by.y })));
    });
  }

  /** Moves both the corner of the box and the origin, as a shape may lie anywhere around its origin. */
  private copy(record: DisplayPatch, place: (point: Point) => Point, turnedBy = 0): DisplayPatch {
    const { x = 0, y = 0, offsetX = x, offsetY = y, angle = 0 } = record;
    const origin = place({ x: offsetX, y: offsetY });
    return {
      ...record,
      ...place({ x, y }),
      offsetX: origin.x,
      offsetY: origin.y,
      angle: angle + turnedBy,
      id: this.newId(),
      sourceId: record.id,
      ...copiedMask(record, this.newId),
    };
  }
}

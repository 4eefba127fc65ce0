import type { BitmapRecord } from './bitmap/bitmap-record';
import type { CircleRecord } from './circle-display';
import type { LineRecord } from './line-display';
import type { PathRecord } from './path-display';
import type { PenRecord } from './pen-display';
import type { RegularPolygonRecord, StarRecord } from './point-shape-display';
import type { PolygonRecord } from './polygon-display';
import type { RectRecord } from './rect-display';
import type { TextRecord } from './text/text-display';

/** The record of any display that the factory can make. `type` tells them apart. */
export type DisplayRecord =
  | BitmapRecord
  | CircleRecord
  | LineRecord
  | PathRecord
  | PenRecord
  | PolygonRecord
  | RectRecord
  | RegularPolygonRecord
  | StarRecord
  | TextRecord;

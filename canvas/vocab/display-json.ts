import type { Point } from '../geometry/types';
import type { DisplayStylePatch } from './display-style';

/** The common fields of all displays' records. `DisplayRecord` has the fields of each type. */
export type DisplayJSON = DisplayStylePatch & {
  id: string;
  name: string | null;
  type: string;
  /**
   * The place of the top-left corner of the display's own box in the container. When a record is read, it is first taken as
   * the display's origin.
   */
  x: number;
  y: number;
  /** Degrees. */
  angle: number;
  scale: Point;
  skew: Point;
  pivot: Point;
  localSkew: Point;
  /** The display's origin in the container. */
  offsetX: number;
  offsetY: number;
  lockRatio: boolean;
  isClosePath: boolean;
  zOrder: number;
  sourceId?: string;
  groupTag: string;
  layerTag?: string;
  layerColor?: string;
  visible: boolean;
  originColor: string;
  enableTransform: boolean;
  visibleState: boolean;
  lockState: boolean;
  resourceOrigin: string;
  customData?: Record<string, unknown>;
  processId?: string;
  rootComponentId: string;
};

/** The data that a display accepts: any part of its record. Unknown fields are ignored. */
export type DisplayPatch = Partial<DisplayJSON> & Record<string, unknown>;

import type { Point } from '../geometry/types';
import type { DisplayStylePatch } from './display-style';

/** What the records of all displays hold; `DisplayRecord` knows the fields of each type. */
export type DisplayJSON = DisplayStylePatch & {
  id: string;
  name: string | null;
  type: string;
  /** Where the top-left corner of the display's own box lies in the container. Read as the display's origin. */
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

/** What a display takes: any part of its record. Fields that its class doesn't know are ignored. */
export type DisplayPatch = Partial<DisplayJSON> & Record<string, unknown>;

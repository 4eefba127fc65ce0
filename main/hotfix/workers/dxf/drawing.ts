import type { Point } from '@/canvas/geometry/types';

/** The parts of a drawing that the converter reads. All angles are in radians, except those of insertions. */
export interface Drawing {
  header?: Record<string, unknown>;
  tables?: {
    lineType?: { lineTypes?: Record<string, { pattern?: number[] }> };
    layer?: { layers?: Record<string, Layer> };
  };
  blocks?: Record<string, Block>;
  entities?: Entity[];
}

export interface Layer {
  color?: number;
  /** False if the layer is switched off. */
  visible?: boolean;
  frozen?: boolean;
}

export interface Block {
  entities?: Entity[];
  position?: Point;
}

interface EntityFields {
  layer?: string;
  visible?: boolean;
  /** The entity belongs to a sheet of paper on which the drawing is shown, for example its frame. */
  inPaperSpace?: boolean;
  /** RGB in one number. */
  color?: number;
  /** 0 means the colour of the insertion that contains the entity. */
  colorIndex?: number;
  lineType?: string;
}

export interface Vertex extends Point {
  /** The tangent of a quarter of the angle of the arc to the next vertex. Positive arcs run counter-clockwise. */
  bulge?: number;
}

interface Closing {
  closed?: boolean;
  shape?: boolean;
}

export interface LineEntity extends EntityFields {
  type: 'LINE';
  vertices: Point[];
}

export interface PolylineEntity extends EntityFields, Closing {
  type: 'LWPOLYLINE' | 'POLYLINE';
  vertices: Vertex[];
  extrusionDirectionZ?: number;
}

export interface ArcEntity extends EntityFields {
  type: 'ARC';
  center: Point;
  radius: number;
  startAngle: number;
  endAngle: number;
  angleLength: number;
  extrusionDirectionZ?: number;
}

export interface CircleEntity extends EntityFields {
  type: 'CIRCLE';
  center: Point;
  radius: number;
  directionZ?: number;
}

export interface EllipseEntity extends EntityFields {
  type: 'ELLIPSE';
  center: Point;
  /** Relative to the centre. */
  majorAxisEndPoint: Point;
  axisRatio: number;
  startAngle: number;
  endAngle: number;
  extrusionDirectionZ?: number;
}

export interface SplineEntity extends EntityFields, Closing {
  type: 'SPLINE';
  controlPoints?: Point[];
  numberOfControlPoints?: number;
  /** The weights of the control points, if they differ. */
  weights?: number[];
  knotValues?: number[];
  degreeOfSplineCurve: number;
  /** Points on the curve. They are used if there are no control points. */
  fitPoints?: Point[];
  startTangent?: Point;
  endTangent?: Point;
}

export interface SolidEntity extends EntityFields {
  type: 'SOLID';
  points: Point[];
  extrusionDirection?: { z?: number };
}

/** A line edge has `points`. A spline edge has one entry for each spline in the three other lists. */
export interface HatchEdge {
  points?: Point[];
  numberOfControlPoints?: number[];
  controlPoints?: Point[][];
  numberOfKnots?: number[];
}

export interface HatchEntity extends EntityFields {
  type: 'HATCH';
  paths: HatchEdge[];
  /** The type of the edge with the same index: 1 line, 2 circular arc, 3 elliptic arc, 4 spline. */
  typeOfPath: number[];
  extrusionDirection?: { z?: number };
}

export interface InsertEntity extends EntityFields {
  type: 'INSERT';
  name: string;
  position?: Point;
  /** Degrees. */
  rotation?: number;
  xScale?: number;
  yScale?: number;
  columnCount?: number;
  columnSpacing?: number;
  rowCount?: number;
  rowSpacing?: number;
  extrusionDirection?: { z?: number };
}

export type Entity =
  | LineEntity
  | PolylineEntity
  | ArcEntity
  | CircleEntity
  | EllipseEntity
  | SplineEntity
  | SolidEntity
  | HatchEntity
  | InsertEntity;

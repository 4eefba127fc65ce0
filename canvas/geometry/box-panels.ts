import { fingerEdge, type Side, shiftToOrigin, sidePlacement, slotRow } from './finger-joints';
import { applyMatrix, matrixOf } from './matrix';
import type { Matrix, Point, Size } from './types';

/** Lengths in millimetres. */
export interface BoxParams {
  /** With "inner dimensions" the sizes are those of the room inside, else those of the whole box. */
  sizeBy?: string;
  width: number;
  depth: number;
  height: number;
  materialThickness: number;
  /** Width of the cut. */
  kerf: number;
  /** Nominal width of a finger. */
  tabWidth: number;
}

export interface BoxPanel {
  outline: Point[];
  rects: Point[][];
}

export interface BoxSizes {
  IW: number;
  ID: number;
  IH: number;
  OW: number;
  OD: number;
  OH: number;
}

export function computeBoxSizes({ sizeBy, width, depth, height, materialThickness }: BoxParams): BoxSizes {
  const walls = 2 * materialThickness;
  const inner = sizeBy === 'inner dimensions' ? 0 : walls;
  const outer = walls - inner;
  return {
    IW: width - inner,
    ID: depth - inner,
    IH: height - inner,
    OW: width + outer,
    OD: depth + outer,
    OH: height + outer,
  };
}

/** What all edges and slots of a box have in common. */
export interface Material {
  thickness: number;
  tabWidth: number;
  /** Half the kerf. */
  k: number;
}

export function boxMaterial({
  materialThickness,
  tabWidth,
  kerf,
}: Pick<BoxParams, 'materialThickness' | 'tabWidth' | 'kerf'>): Material {
  if (!(tabWidth > 0)) throw new Error('The tab width of a finger-joint box must be above 0');
  return { thickness: materialThickness, tabWidth, k: kerf / 2 };
}

export interface EdgeKind {
  /** The edge has notches instead of fingers, for the fingers of the edge that it meets. */
  isOut?: boolean;
  /** Leaves out the edge's first and last point. */
  isTrimmed?: boolean;
}

/** Fingers are made wider by the kerf and notches narrower, so that the joints are tight after cutting. */
export function panelEdge(
  side: Side,
  panel: Size,
  { thickness, tabWidth, k }: Material,
  { isOut, isTrimmed }: EdgeKind = {},
): Point[] {
  const points = fingerEdge({
    length: side === 'top' || side === 'bottom' ? panel.width : panel.height,
    tabWidth,
    thickness,
    padding: isOut ? -k : k,
    isOut,
    placement: sidePlacement(side, panel.width, panel.height),
  });
  return isTrimmed ? points.slice(1, -1) : points;
}

export function panelSlots(
  length: number,
  { thickness, tabWidth, k }: Material,
  placement?: Matrix,
): Point[][] {
  return slotRow({ length, tabWidth, thickness, padding: k, placement });
}

export function makePanel(outline: Point[], rects: Point[][] = []): BoxPanel {
  return { outline: shiftToOrigin(outline), rects };
}

/** Applies the matrices in this order. */
export function placePanel({ outline, rects }: BoxPanel, ...steps: Matrix[]): BoxPanel {
  const matrix = matrixOf(...steps);
  const place = (points: Point[]) => points.map((point) => applyMatrix(matrix, point));
  return { outline: place(outline), rects: rects.map(place) };
}

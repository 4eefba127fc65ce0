import { round3 } from '../../job/element-values';

export interface Point {
  x: number;
  y: number;
}

interface Rect {
  left?: number;
  top?: number;
  width: number;
  height: number;
}

/** One of nine points of a rectangle, counted row by row from the top left. */
export function rectAnchorPoint({ left = 0, top = 0, width, height }: Rect, index: number): Point {
  if (![0, 1, 2, 3, 4, 5, 6, 7, 8].includes(index)) throw new Error(`no start point has the number ${index}`);
  const column = index % 3;
  const row = (index - column) / 3;
  return { x: round3(left + (width * column) / 2), y: round3(top + (height * row) / 2) };
}

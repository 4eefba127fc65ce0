import type { Point } from './types';

/** "H", "V", "T" and "S" occur only while reading. */
export type PathCommandType = 'M' | 'L' | 'Q' | 'C' | 'A' | 'Z' | 'H' | 'V' | 'T' | 'S';

/** One absolute drawing command, with the values of SVG path data. */
export interface PathCommand {
  type: PathCommandType;
  values: number[];
}

export function commandEndPoint({ values }: PathCommand): Point | undefined {
  return values.length > 0 ? { x: values.at(-2)!, y: values.at(-1)! } : undefined;
}

/** The first or second control point of a curve. For other commands the first one is the fallback, the second their end. */
export function commandControlPoint(
  command: PathCommand,
  which: 1 | 2,
  fallback: Point | undefined,
): Point | undefined {
  const { type, values } = command;
  if (type === 'Q') return { x: values[0]!, y: values[1]! };
  if (type === 'C') return { x: values[which * 2 - 2]!, y: values[which * 2 - 1]! };
  return which === 1 ? fallback : commandEndPoint(command);
}

/** Converts a quadratic curve, which starts at the point, to the same curve in cubic form. */
export function toCubicCurve({ x: fromX, y: fromY }: Point, { values }: PathCommand): PathCommand {
  const [cx, cy, x, y] = values as [number, number, number, number];
  const towards = (end: number, control: number) => end + (2 / 3) * (control - end);
  return {
    type: 'C',
    values: [towards(fromX, cx), towards(fromY, cy), towards(x, cx), towards(y, cy), x, y],
  };
}

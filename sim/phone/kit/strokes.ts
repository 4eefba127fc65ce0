/*
 * Recovers the burnt lines of a program in the coordinates of the design, and the box around them.
 * Moves are read one at a time, those without power are dropped, and axis positions go back
 * through toDesign. Strokes come from a generator, so measuring them with boxOfStrokes uses them
 * up.
 */
import { Bounds, boxOfRect } from '@/gcode/job/bounds';
import type { AxisTransform, Box } from '@/gcode/job/types';
import { machineAxes } from './axes';
import type { Point } from './polylines';
import { type Move, readMoves } from './program-reader';

/** A move with the laser on, as it lies on the design. */
export interface Stroke extends Pick<Move, 'power' | 'feed' | 'light'> {
  start: Point;
  end: Point;
}

export function* strokesOf(program: string, transform: readonly AxisTransform[]): Generator<Stroke> {
  const [first, second] = machineAxes(transform);
  const place = (at: Move['from']): Point => [first.toDesign(at[first.key]), second.toDesign(at[second.key])];
  for (const { from, to, power, feed, light } of readMoves(program)) {
    if (power > 0) yield { start: place(from), end: place(to), power, feed, light };
  }
}

export function boxOfStrokes(strokes: Iterable<Stroke>): Box {
  const bounds = new Bounds();
  for (const { start, end } of strokes) {
    // Both ends count as boxes without size, which is enough for straight strokes.
    for (const [x, y] of [start, end]) bounds.add({ x, y, width: 0, height: 0 });
  }
  return boxOfRect(bounds.rect);
}

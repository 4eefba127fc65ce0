import { readMoves } from '../phone/kit/program-reader';
import type { Program } from './job-package';
import { MachineRefusal } from './request';

/** The head reaches a little beyond the bed, so that each of its lights covers all of it. In mm. */
const MARGIN = 5;
/** From the zero of the height to its end, in mm. */
export const AXIS_END = 158;

/** Refuses a program that would move a laser's head against its end stop, or from its present height into the bed. */
export function assertInReach({ motion }: Program, side: number, height?: number): void {
  // After this command a program may count from the middle of the bed.
  const start = motion.includes('M599 S1') ? -side / 2 : -MARGIN;
  const ends = {
    X: [start, side + MARGIN],
    Y: [start, side + MARGIN],
    ...(height !== undefined && { Z: [0, AXIS_END] }),
  } as const;
  for (const { to } of readMoves(motion, height)) {
    for (const [axis, [first, last]] of Object.entries(ends)) {
      const place = Number(to[axis as 'X'].toFixed(3));
      if (place < first || place > last)
        throw new MachineRefusal(422, `the head can't get to ${axis}${place}`);
    }
  }
}

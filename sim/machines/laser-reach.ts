import { readMoves } from '../phone/kit/program-reader';
import type { Program } from './job-package';
import { MachineRefusal } from './request';

/** A head gets a little beyond its bed, so that each of its lights covers all of it. In mm. */
const MARGIN = 5;

/** Refuses a program that leads the head of a laser against its stop. */
export function assertInReach({ motion }: Program, side: number): void {
  for (const { to } of readMoves(motion)) {
    const axis = (['X', 'Y'] as const).find((key) => to[key] < -MARGIN || to[key] > side + MARGIN);
    if (axis) throw new MachineRefusal(422, `the head can't get to ${axis}${to[axis]}`);
  }
}

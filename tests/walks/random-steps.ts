import { createDice } from '@/canvas/testing/dice';

export interface StepRow<S> {
  /** How often it comes, against the others. */
  weight: number;
  run(scene: S): unknown;
}

/** What can happen around a machine at any time. */
export interface StepTable<S> {
  rows: Readonly<Record<string, StepRow<S>>>;
  /** Without a job there is little to go wrong. */
  openings: readonly string[];
}

export interface Step {
  name: string;
  /** After so many ms the next one begins; without it, when this one is over. */
  next?: number;
}

const PAUSES = [0, 50, 300, 1500, 4000];

export function randomWalk<S>({ rows, openings }: StepTable<S>, seed: number): Step[] {
  const roll = createDice(seed);
  roll(2);
  const weighted = Object.entries(rows);
  const total = weighted.reduce((sum, [, { weight }]) => sum + weight, 0);
  const chooseName = () => {
    let left = roll(total);
    const [name] = weighted.find(([, { weight }]) => {
      left -= weight;
      return left < 0;
    })!;
    return name;
  };
  const steps = stepsOf(openings[roll(openings.length)]!);
  const length = 5 + roll(11);
  while (steps.length < length) {
    const name = chooseName();
    steps.push(roll(2) ? { name } : { name, next: PAUSES[roll(PAUSES.length)] });
  }
  return steps;
}

/** As `npm run walks -- --steps` takes them: "upload, button, cancel +300, button". */
export const textOf = (steps: readonly Step[]): string =>
  steps.map(({ name, next }) => (next === undefined ? name : `${name} +${next}`)).join(', ');

export const stepsOf = (text: string): Step[] =>
  text.split(',').map((part) => {
    const [name = '', next] = part.trim().split(' +');
    return { name, ...(next !== undefined && { next: Number(next) }) };
  });

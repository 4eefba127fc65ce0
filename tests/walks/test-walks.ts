import { expect, test } from 'vitest';
import { randomWalk, type Step, type StepTable, stepsOf, textOf } from './random-steps';
import type { Story } from './story';
import { shorten } from './walk';

const { WALKS, WALK_SEED = '1', WALK_COUNT = '3', WALK_STEPS } = process.env;

interface WalkedLine<S> {
  /** The names of its machines. */
  machines: readonly string[];
  /** The machine whose walks are part of every run of the tests. */
  usual: string;
  table: StepTable<S>;
  run(machine: string, steps: readonly Step[]): Promise<Story>;
}

/** Runs the walks that `npm run walks` asks for, or always the same few. */
export function testWalks<S>({ machines, usual, table, run }: WalkedLine<S>): void {
  const wanted = (WALKS ?? usual).split('|');
  const walks = machines
    .filter((name) => wanted.includes(name))
    .flatMap((name) =>
      Array.from({ length: Number(WALK_COUNT) }, (_, at) => ({ name, seed: Number(WALK_SEED) + at })),
    );
  // A file without any test fails.
  if (walks.length === 0) test.skip('others are asked for');

  test.each(walks)('$name, walk $seed', { timeout: 600_000 }, async ({ name, seed }) => {
    const steps = WALK_STEPS ? stepsOf(WALK_STEPS) : randomWalk(table, seed);
    const first = await run(name, steps);
    if (first.faults.length === 0) return;
    let last = first;
    const shortest = await shorten(steps, async (shorter) => {
      const outcome = await run(name, shorter);
      const isSame = outcome.faults.includes(first.faults[0]!);
      if (isSame) last = outcome;
      return isSame;
    });
    const report = [`${name}, walk ${seed}: ${textOf(steps)}`, ...first.faults];
    report.push(`shorter: ${textOf(shortest)}`, ...last.story, '');
    // A long run reports what it finds at once.
    process.stderr.write(`${report.join('\n')}\n`);
    expect.fail(first.faults.join('\n'));
  });
}

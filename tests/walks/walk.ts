import { sleep, withTimeout } from '@/common/timing';
import type { Step, StepTable } from './random-steps';
import type { Story } from './story';

/** How long a user waits for the end of a step before he takes the next one. */
const PATIENCE_MS = 20_000;
/** Once all links are good, everything comes right within this time. */
const COMING_RIGHT_MS = 200_000;

/** A phone with the app, a machine, and all who use it. */
export interface WalkedScene {
  readonly witness: Story;
  openApp(): Promise<void>;
  /** All links are good again: now everything has to come right. */
  settle(): Promise<void>;
  end(): Promise<void>;
}

export async function walk<S extends WalkedScene>(
  scene: S,
  { rows }: StepTable<S>,
  steps: readonly Step[],
): Promise<Story> {
  const { witness } = scene;
  const onUnheard = (error: unknown) => witness.fault(`nobody hears of ${(error as Error)?.stack ?? error}`);
  process.on('unhandledRejection', onUnheard);
  try {
    await scene.openApp();
    for (const { name, next = PATIENCE_MS } of steps) {
      const { [name]: row } = rows;
      if (!row) throw new Error(`there is no step "${name}": ${Object.keys(rows).join(', ')}`);
      witness.tell(name);
      const over = Promise.resolve(row.run(scene));
      over.catch((error) => witness.fault(`${name}: ${error?.stack ?? error}`));
      const isOver = next === PATIENCE_MS ? over.catch(() => undefined) : undefined;
      await Promise.race([isOver, sleep(next)].filter(Boolean));
    }
    witness.tell('good links');
    await withTimeout(scene.settle(), COMING_RIGHT_MS);
  } catch (error) {
    witness.fault(`no end of it: ${error}`);
  } finally {
    await scene.end();
    process.off('unhandledRejection', onUnheard);
  }
  return witness;
}

/** The walk without the steps that its fault does not need. */
export async function shorten(
  steps: readonly Step[],
  fails: (steps: readonly Step[]) => Promise<boolean>,
): Promise<readonly Step[]> {
  let shortest = steps;
  for (let at = steps.length - 1; at >= 0; at--) {
    const shorter = shortest.filter((_, index) => index !== at);
    if (shorter.length > 0 && (await fails(shorter))) shortest = shorter;
  }
  return shortest;
}

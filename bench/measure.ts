/** The two ways of doing the same work: bare, and through the system. */
export interface Contest {
  baseline(): unknown;
  subject(): unknown;
  /** Makes anew, before each time, what the subject can be done with only once. */
  renew?(): unknown;
  /** Ends what the contest has started. */
  end?(): unknown;
}

/** Counts milliseconds. */
export type Clock = () => number | Promise<number>;

/** One case, exported as `bench` by its file. */
export interface Bench {
  /** Both ways in words: "10,000 native calls against bare WebSocket echoes". */
  title: string;
  /** How many times as long as the baseline the subject may take: in the middle between what it shows and twice that. */
  limit: number;
  /** Fewer for what takes seconds. */
  rounds?: number;
  /** For what waits for others, whose work the processor's time leaves out. */
  clock?: Clock;
  prepare(): Contest | Promise<Contest>;
}

/** A case of size instead of time, exported as `bench` as well. */
export interface SizeBench {
  title: string;
  /** In kB. */
  limit: number;
  /** What counts, in bytes by name. */
  weigh(): Promise<Record<string, number>>;
}

export interface Result {
  title: string;
  limit: number;
  /** How many times as long the subject took: machines and their load differ, ratios hardly. */
  ratio: number;
}

const ROUNDS = 7;
/** Other work on the computer only ever adds time: who is over the limit may try this many times as long. */
const PATIENCE = 3;

/** The `clock` counts the processor's time, which passes only while it works for us; the subject is done `times` times. */
export async function measure(
  { title, limit, rounds = ROUNDS, clock, prepare }: Bench,
  { processorTime, times }: { processorTime: Clock; times: number },
): Promise<Result> {
  const { baseline, subject, renew, end } = await prepare();
  const read = clock ?? processorTime;
  const time = async (work: () => unknown) => {
    const started = await read();
    await work();
    return (await read()) - started;
  };
  const best = { baseline: Number.POSITIVE_INFINITY, subject: Number.POSITIVE_INFINITY };
  const ratio = () => best.subject / best.baseline;
  // In turns, so that both see the same load; the fastest round is the one that nothing else disturbed.
  for (let round = 0; round < rounds || (ratio() > limit && round < PATIENCE * rounds); round++) {
    best.baseline = Math.min(best.baseline, await time(baseline));
    let ms = 0;
    for (let done = 0; done < times; done++) {
      await renew?.();
      ms += await time(subject);
    }
    best.subject = Math.min(best.subject, ms);
  }
  await end?.();
  return { title, limit, ratio: ratio() };
}

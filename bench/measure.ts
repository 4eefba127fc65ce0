/** The same work done in two ways: with bare code, and by this system. */
export interface Contest {
  baseline(): unknown;
  subject(): unknown;
  /** Prepares again, before each run of the subject, what a run uses up. */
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
  /** How many times as long as the baseline the subject may take: halfway between its usual ratio and twice that. */
  limit: number;
  /** How often both are measured. Slow cases need fewer rounds. */
  rounds?: number;
  /** For cases that wait for other processes, as the processor's time leaves their work out. */
  clock?: Clock;
  prepare(): Contest | Promise<Contest>;
}

/** A case of size instead of time, exported as `bench` as well. */
export interface SizeBench {
  title: string;
  /** In kB. */
  limit: number;
  /** The measured sizes in bytes, by name. */
  weigh(): Promise<Record<string, number>>;
}

export interface Result {
  title: string;
  limit: number;
  /** How many times as long as the baseline the subject took. Times differ between computers, their ratio hardly does. */
  ratio: number;
}

const ROUNDS = 7;
/** Other work on the computer can only make a case slower. A case over its limit gets up to this many times its rounds. */
const PATIENCE = 3;

/** `processorTime` only counts while the processor works for this case. A round runs the subject `times` times. */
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
  // The two take turns, so that both see the same load. The fastest round counts, as nothing else disturbed it.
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

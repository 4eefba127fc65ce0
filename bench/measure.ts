/** What a way answers when something else than its whole duration counts. */
export interface Measured {
  ms: number;
}

/** The two ways of doing the same work: bare, and through the system. */
export interface Contest {
  baseline(): unknown;
  subject(): unknown;
  /** Ends what the contest has started. */
  end?(): unknown;
}

/** One case, exported as `bench` by its file. */
export interface Bench {
  /** Both ways in words: "10,000 native calls against bare WebSocket echoes". */
  title: string;
  /** How many times as long as the baseline the subject may take. */
  limit: number;
  /** Fewer for what takes seconds. */
  rounds?: number;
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

export async function measure({ title, limit, rounds = ROUNDS, prepare }: Bench): Promise<Result> {
  const { baseline, subject, end } = await prepare();
  const time = async (work: () => unknown) => {
    const started = performance.now();
    const answer = (await work()) as Partial<Measured> | undefined;
    return answer?.ms ?? performance.now() - started;
  };
  const best = { baseline: Number.POSITIVE_INFINITY, subject: Number.POSITIVE_INFINITY };
  // In turns, so that both see the same load; the fastest round is the one that nothing else disturbed.
  for (let round = 0; round < rounds; round++) {
    best.baseline = Math.min(best.baseline, await time(baseline));
    best.subject = Math.min(best.subject, await time(subject));
  }
  await end?.();
  return { title, limit, ratio: best.subject / best.baseline };
}

import { measureAwake } from '@/common/sleep-watch';
import { withTimeout } from '@/common/timing';
import { isNotTaken, NotOrderedError } from '@/ext-framework/processing/delivery/job-requests';
import { waitUntil } from './wait-until';

/** Sends a start or a pause, where it still counts. */
export type Send = <T>(order: () => Promise<T>) => Promise<T>;

/** How long a stop or a pause waits for a start that is on its way. Some printers answer it at once, and begin later. */
const START_MS = 10_000;
/** No start takes longer before it is sent. */
const QUESTIONS_MS = 300_000;
const LONG_SLEEP_MS = 10_000;

/**
 * Whoever pauses a printer may reach into it: no start that was tapped before comes behind the pause, nor behind a sleep of
 * the phone.
 */
export class LastWord {
  private pauses = 0;
  private starting?: Promise<unknown>;

  constructor(
    private readonly describeSleep = () => 'the phone was asleep',
    /** The printer has told that it prints. */
    private readonly hasBegun = () => true,
  ) {}

  /** Belongs ahead of all that a start takes. The result sends it, unless somebody has paused or the phone has slept since. */
  beginStart(): Send {
    const { pauses } = this;
    const begun = Date.now();
    const awake = measureAwake(QUESTIONS_MS);
    return async (order) => {
      const slept = Date.now() - begun - awake.elapsed;
      awake.end();
      if (slept > LONG_SLEEP_MS) throw new NotOrderedError(this.describeSleep());
      if (pauses !== this.pauses) throw new NotOrderedError('the print was paused');
      const answer = order();
      const starting = this.follow(answer).finally(() => {
        if (this.starting === starting) this.starting = undefined;
      });
      this.starting = starting;
      return answer;
    };
  }

  /** Ends when no start is to come any more. */
  private async follow(answer: Promise<unknown>): Promise<void> {
    const isTaken = await answer.then(
      () => true,
      (error) => !isNotTaken(error),
    );
    if (isTaken) await waitUntil(this.hasBegun, START_MS);
  }

  /** The same for a pause: it is sent once more behind a start that is on its way. */
  beginPause(): Send {
    this.pauses++;
    return async (order) => {
      if (!this.starting) return order();
      order().catch(() => undefined);
      await this.settleStart();
      return order();
    };
  }

  async settleStart(): Promise<void> {
    await withTimeout(async () => this.starting, START_MS).catch(() => undefined);
  }
}

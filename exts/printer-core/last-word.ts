import { measureAwake } from '@/common/sleep-watch';
import { withTimeout } from '@/common/timing';
import { NotOrderedError } from '@/ext-framework/core/errors/order-failures';
import { LateWork } from '@/ext-framework/core/runs/late-work';

/** Sends a start or a pause, where it still counts. */
export type Send = <T>(order: () => Promise<T>) => Promise<T>;

/** How long a stop or a pause waits for a start that is on its way. */
const START_MS = 3000;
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
  /** Some printers answer a start at once, and begin later: nobody waits for that. */
  private readonly late: LateWork;

  constructor(
    private readonly describeSleep = () => 'the phone was asleep',
    /** The printer has told that it is at a print of this phone. */
    isPrinting = () => false,
  ) {
    this.late = new LateWork(isPrinting, { beginsEach: false });
  }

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
      const starting = order();
      this.late.noteOrder(starting);
      this.starting = starting;
      try {
        return await starting;
      } finally {
        if (this.starting === starting) this.starting = undefined;
      }
    };
  }

  /** The same for a pause: it is sent once more behind a start that is on its way. */
  beginPause(): Send {
    this.pauses++;
    return async (order) => {
      this.late.noteStop(order);
      if (!this.starting) return order();
      order().catch(() => undefined);
      await this.settleStart();
      return order();
    };
  }

  /** What a start begins that comes later still is held by `pause`. */
  async settleStart(pause?: () => Promise<unknown>): Promise<void> {
    if (pause) this.late.noteStop(pause);
    await withTimeout(async () => this.starting, START_MS).catch(() => undefined);
  }
}

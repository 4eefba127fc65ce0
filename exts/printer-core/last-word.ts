import { measureAwake } from '@/common/sleep-watch';
import { withTimeout } from '@/common/timing';
import { NotOrderedError } from '@/ext-framework/core/errors/order-failures';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { tellThroughChange } from '@/ext-framework/core/runs/tell-until-answered';

/** Sends a start or a pause, unless something has overtaken it. */
export type Send = <T>(order: () => Promise<T>) => Promise<T>;

/** How long a stop or a pause waits for a start that is on its way. */
const START_MS = 3000;
/** The checks before a start never take longer than this. */
const QUESTIONS_MS = 300_000;
const LONG_SLEEP_MS = 10_000;

/**
 * After a pause the user may reach into the printer. So a start that was tapped earlier must not be sent after the pause,
 * nor after a sleep of the phone.
 */
export class LastWord {
  private pauses = 0;
  /** Pauses and starts. */
  private taps = 0;
  private starting?: Promise<unknown>;
  /** For printers that answer a start at once but begin later: a pause that came in between is repeated then. */
  private readonly late: LateWork;

  constructor(
    private readonly describeSleep = () => 'the phone was asleep',
    /** Whether the printer reports that it works on a print of this phone. */
    isPrinting = () => false,
  ) {
    this.late = new LateWork(isPrinting, { beginsEach: false });
  }

  /**
   * To be called before everything else that a start needs. The result sends the start, unless the user has paused or the
   * phone has slept since.
   */
  beginStart(): Send {
    this.taps++;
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

  /** The same for a pause. If a start is on its way, the pause is sent once more after it. */
  beginPause(): Send {
    this.pauses++;
    this.taps++;
    const isLast = this.watchTaps();
    return async (order) => {
      this.late.noteStop(order);
      if (this.starting) {
        order().catch(() => undefined);
        await this.settleStart();
      }
      return tellThroughChange(order, isLast);
    };
  }

  /** The result tells whether no tap has followed. After one, a late pause could hold what the user wants to go on. */
  watchTaps(): () => boolean {
    const { taps } = this;
    return () => taps === this.taps;
  }

  /** Waits for a start that is on its way. If the print begins even later, `pause` is called again then. */
  async settleStart(pause?: () => Promise<unknown>): Promise<void> {
    if (pause) this.late.noteStop(pause);
    await withTimeout(async () => this.starting, START_MS).catch(() => undefined);
  }
}

import { failureText } from '@/common/failure-text';
import { watchForSleep } from '@/common/sleep-watch';
import type { Activity } from '../../contract/device-api';
import type { DeviceExtBase } from '../base/device-ext-base';
import { CommonError, raiseCommonError } from '../checks/common-error';
import { warnNotStopped } from '../messages/native-warning';
import type { Borrowed } from './borrowed';
import { LentStates } from './lent-states';
import { type Lender, MachineRun, MOVE, StoppedByItself } from './machine-run';
import type { TurnOptions } from './turns';

export interface RunTraits {
  /** The settings that runs of this line of machines change for a while. */
  readonly states?: readonly Borrowed[];
  /**
   * Calls back with the reason when something ends every run, such as an opened lid. Returns the function that stops
   * watching.
   */
  watchDanger?(kind: string, onDanger: (reason: unknown) => void): () => void;
}

export interface RunOptions extends Pick<TurnOptions, 'waits'> {
  /** What the machine does during the run. Not needed for moves of the head. */
  does?: Activity | readonly Activity[];
  /** The run that this one is a part of. */
  within?: MachineRun;
  /** What is already under way of this kind: it refuses the new run, is ended by it, or goes on beside it. */
  second?: 'refuses' | 'ends' | 'beside';
  /**
   * For a run whose steps are called from outside, where nobody listens to its signal: stops the machine after a cancel.
   * Then everything that the run has borrowed is given back.
   */
  stop?(): Promise<unknown>;
}

/** The runs of one machine: orders that belong together, as in a calibration. A stop never waits for anything here. */
export class MachineRuns extends LentStates implements Lender {
  private readonly underWay = new Map<MachineRun, () => void>();
  /** How often each kind of run was cancelled; `undefined` stands for all runs at once. */
  private readonly cancels = new Map<string | undefined, number>();
  private readonly waiting: (() => void)[] = [];

  constructor(
    ext: DeviceExtBase,
    private readonly traits: RunTraits = {},
  ) {
    super(ext, traits.states);
  }

  isUnderWay(kind?: string): boolean {
    return [...this.underWay.keys()].some((run) => kind === undefined || run.kind === kind);
  }

  begin(kind: string, options: RunOptions = {}): MachineRun {
    const { second = 'refuses', stop, does = kind === MOVE ? MOVE : undefined, within, waits } = options;
    if (second === 'refuses' && this.isUnderWay(kind)) raiseCommonError(CommonError.BUSY);
    if (second === 'ends') this.cancel(new Error(`replaced by a newer ${kind}`), kind);
    const turn = does && this.ext.turns.begin(does, { within: within?.turn, waits });
    const run = new MachineRun(kind, this, turn);
    const stopWatching = this.traits.watchDanger?.(kind, (reason) => run.cancel(reason));
    this.underWay.set(run, stopWatching ?? (() => undefined));
    if (stop) run.signal.addEventListener('abort', () => void this.leaveAfter(stop, run), { once: true });
    return run;
  }

  /** For several orders between which the machine rests: no other work can begin in between. */
  async during<T>(kind: string, work: (run: MachineRun) => Promise<T>, options: RunOptions = {}): Promise<T> {
    const run = this.begin(kind, { second: 'beside', ...options });
    try {
      await run.turn?.comes(run.signal);
      return await work(run);
    } finally {
      await run.end();
    }
  }

  /**
   * For a machine that may have been switched off: when it is on again, waiting moves would surprise whoever has a hand in
   * it.
   */
  cancelQueued(reason: unknown): void {
    for (const run of this.underWay.keys()) if (run.turn?.isWaiting) run.cancel(reason);
  }

  /** Moves of the head that belong together, such as those of a measurement. They wait for the moves before them. */
  move<T>(work: (run: MachineRun) => Promise<T>): Promise<T> {
    return this.during(MOVE, work, { waits: true });
  }

  /**
   * Runs what comes before a move, such as checks. Fails when the phone has slept meanwhile, as somebody may have a hand in
   * the machine by now.
   */
  async aheadOfMove<T>(work: () => Promise<T>): Promise<T> {
    const watch = watchForSleep();
    try {
      const result = await work();
      if (watch.hasSlept) this.ext.orders.refuseLapsed();
      return result;
    } finally {
      watch.end();
    }
  }

  private async leaveAfter(stop: () => Promise<unknown>, run: MachineRun): Promise<void> {
    const log = (error: unknown) => this.ext.logError('runs: the end of', run.kind, failureText(error));
    // Read before the stop: a machine that doesn't answer may be disconnected while it is being stopped.
    const { connected } = this.ext;
    await stop().catch((error) => {
      log(error);
      if (connected && !(run.signal.reason instanceof StoppedByItself)) warnNotStopped(this.ext);
    });
    await run.end().catch(log);
  }

  /** Ends the runs at once; each then gives back what it has borrowed. Answers whether there was one to end. */
  cancel(reason: unknown, kind?: string): boolean {
    this.cancels.set(kind, (this.cancels.get(kind) ?? 0) + 1);
    const isMeant = (run: MachineRun) => !run.signal.aborted && (kind === undefined || run.kind === kind);
    const runs = [...this.underWay.keys()].filter(isMeant);
    for (const run of runs) run.cancel(reason);
    return runs.length > 0;
  }

  /** To be called before the checks of a new run. The result tells whether the run was cancelled since then. */
  watchCancel(kind: string): () => boolean {
    const count = () => (this.cancels.get(kind) ?? 0) + (this.cancels.get(undefined) ?? 0);
    const before = count();
    return () => count() !== before;
  }

  leave(run: MachineRun): void {
    this.underWay.get(run)?.();
    this.underWay.delete(run);
    run.turn?.end();
    for (const tell of this.waiting.splice(0)) tell();
  }

  /**
   * Settles when all runs, or all of that kind, have given back what they had borrowed. Fails as soon as the signal aborts.
   */
  async whenOver(kind?: string, signal?: AbortSignal): Promise<void> {
    while (this.isUnderWay(kind)) {
      signal?.throwIfAborted();
      await new Promise<void>((resolve) => {
        this.waiting.push(resolve);
        signal?.addEventListener('abort', () => resolve(), { once: true });
      });
    }
  }

  protected isHeld(name: string): boolean {
    return [...this.underWay.keys()].some((run) => run.holds(name));
  }

  override dispose(): void {
    super.dispose();
    this.cancel(new Error('the extension is gone'));
  }
}

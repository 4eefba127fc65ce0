/*
 * Runs the maintenance work of the simulated printer, which can do only one such task at a time.
 * An order that takes time goes through `run`, which sets a timer and answers at once; the result
 * follows as a report when `end` is reached. The task in `running` is the only state kept here,
 * and an interruption leaves through the same `end` as a finished task, but with code 1 instead of
 * 0.
 */
import type { Machine } from '../machine';
import { command, type MachineCalls, MachineRefusal } from '../request';
import type { PrintHeads } from './print-heads';

/**
 * assertReady has to throw to refuse an order, as its result is not looked at. onCleaning is
 * called after `running` has changed, so isCleaning is already up to date in it.
 */
interface Reports {
  tell(path: string, info: object): void;
  onCleaning(): void;
  assertReady(): void;
}

const SLEEP = 1;
const FAILED = 1;

interface Work {
  timer: NodeJS.Timeout;
  /** The topic that reports its end. The pump reports none. */
  topic?: string;
}

/** Cleans the heads and cares for them otherwise, one task at a time. */
export class UvUpkeep {
  private running?: Work;

  constructor(
    private readonly machine: Machine,
    private readonly heads: PrintHeads,
    private readonly reports: Reports,
  ) {}

  get isCleaning(): boolean {
    return this.running !== undefined;
  }

  readonly calls: MachineCalls = {
    'POST /project/clean': command(() => this.clean(() => undefined)),
    'POST /project/maintain/switch-moisturizing-ink': command((_, { data }) =>
      this.clean(() => this.heads.rest(Number(data.inkRoad), data.switchStatus === SLEEP)),
    ),
    'POST /project/maintain/ink-prime': command(() => this.run('project/maintain/ink-prime/result')),
    'POST /project/maintain/ink-stack-water': command(() => this.run('project/maintain/add-water/result')),
    'POST /project/maintain/white-pump': command((_, { data }) => this.pump(data)),
    'POST /project/maintain/white-stire': command(() => ({})),
    'POST /project/device/ink-stack': command(() => this.run('project/device/move/result')),
    'POST /project/device/thermal/start': command((_, { data }) => {
      this.heads.heat([data.target_temp1, data.target_temp2]);
      return {};
    }),
  };

  /** Cares for the heads before a print, without an order. */
  care(ms: number): true {
    this.clean(() => undefined, ms);
    return true;
  }

  private clean(onDone: () => void, ms = this.machine.times.job / 10): object {
    // Comes before the start report, because `run` throws when the printer is busy, and a refused
    // cleaning must not be announced.
    const answer = this.run('project/clean/result', onDone, ms);
    // Rounded up to whole seconds: a job of 5000 ms gives a cleaning of 500 ms and an estimate of
    // 1.
    this.reports.tell('project/clean/start', { info: { estimate_time: Math.ceil(ms / 1000) } });
    return answer;
  }

  private pump({ action, time }: { action?: string; time?: number }): object {
    const { job } = this.machine.times;
    // A missing or zero time stands for a whole job, and a longer one is cut to it: with a job of
    // 1000, a time of 5000 runs for 1000 ms.
    if (action === 'on') return this.run(undefined, undefined, Math.min(Number(time) || job, job));
    // Only the pump runs without a topic, so switching it off leaves a cleaning alone. With
    // nothing running, the order still succeeds.
    if (this.running && !this.running.topic) this.interrupt();
    return {};
  }

  private run(
    topic?: string,
    onDone = () => {},
    ms = this.machine.times.headMove ?? this.machine.times.job / 50,
  ): object {
    this.reports.assertReady();
    if (this.running) throw new MachineRefusal(503, 'the printer is busy');
    const timer = setTimeout(() => {
      // Runs before the result is told, so the heads have changed by the time anybody hears of it.
      // An interruption skips it and leaves them as they were.
      onDone();
      this.end({ code: 0 });
    }, ms);
    this.running = { timer, topic };
    this.reports.onCleaning();
    return {};
  }

  private end(info: object): void {
    // Makes an interruption harmless when no task is running: nothing is reported.
    if (!this.running) return;
    const { timer, topic } = this.running;
    clearTimeout(timer);
    // Cleared before the reports, so that whoever reacts to them finds the printer free.
    this.running = undefined;
    this.reports.onCleaning();
    if (topic) this.reports.tell(topic, { info });
  }

  /** Ends the task because the power is lost, the lid was opened or somebody has cancelled it. */
  interrupt(): void {
    this.end({ code: FAILED, message: 'interrupted' });
  }
}

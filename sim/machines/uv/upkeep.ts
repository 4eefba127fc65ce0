import type { Machine } from '../machine';
import { command, type MachineCalls, MachineRefusal } from '../request';
import type { PrintHeads } from './print-heads';

interface Reports {
  tell(path: string, info: object): void;
  onCleaning(): void;
  assertReady(): void;
}

const SLEEP = 1;
const FAILED = 1;

/** Cleanings and what else the printer does for its heads, one at a time. */
export class UvUpkeep {
  private running?: NodeJS.Timeout;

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
    'POST /project/maintain/white-pump': command(() => ({})),
    'POST /project/maintain/white-stire': command(() => ({})),
    'POST /project/device/ink-stack': command(() => this.run('project/device/move/result')),
    'POST /project/device/thermal/start': command((_, { data }) => {
      this.heads.heat([data.target_temp1, data.target_temp2]);
      return {};
    }),
  };

  private clean(onDone: () => void): object {
    const ms = this.machine.times.job / 10;
    const answer = this.run('project/clean/result', onDone, ms);
    this.reports.tell('project/clean/start', { info: { estimate_time: Math.ceil(ms / 1000) } });
    return answer;
  }

  private run(result: string, onDone = () => {}, ms = this.machine.times.job / 50): object {
    this.reports.assertReady();
    if (this.running) throw new MachineRefusal(503, 'the printer is busy');
    this.running = setTimeout(() => {
      this.running = undefined;
      onDone();
      this.reports.onCleaning();
      this.reports.tell(result, { info: { code: 0 } });
    }, ms);
    this.reports.onCleaning();
    return {};
  }

  /** The power is gone, or somebody has opened the lid. */
  interrupt(): void {
    if (!this.running) return;
    clearTimeout(this.running);
    this.running = undefined;
    this.reports.onCleaning();
    this.reports.tell('project/clean/result', { info: { code: FAILED, message: 'interrupted' } });
  }
}

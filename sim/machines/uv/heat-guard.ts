/*
 * Compares the hottest head with a threshold twice a second, and runs a cooling as a single timer.
 * The timer or a stop order ends it, whichever comes first, and both report the result and then
 * call `onCooled`. A loss of power drops it silently.
 */
import { OVERHEAT_ALARM_CODE } from '@/exts/PV220/model/limits';
import type { Machine } from '../machine';
import { command, type MachineCalls, MachineRefusal } from '../request';
import type { Alarms } from './alarms';
import type { PrintHeads } from './print-heads';

const CHECK_MS = 500;

interface Reports {
  tell(path: string, info: object): void;
  onOverheat(): void;
  isPrinting(): boolean;
  /** Called when the heads are cool: a print may wait for that. */
  onCooled(): void;
}

/** Raises an alarm when a head is too hot, and cools the heads on request. */
export class HeatGuard {
  private cooling?: { timer: NodeJS.Timeout; target: number };

  constructor(
    private readonly machine: Machine,
    private readonly heads: PrintHeads,
    private readonly alarms: Alarms,
    private readonly reports: Reports,
  ) {
    // `unref` keeps this endless timer from holding the process open.
    setInterval(() => this.check(), CHECK_MS).unref();
  }

  get isCooling(): boolean {
    return this.cooling !== undefined;
  }

  readonly calls: MachineCalls = {
    'POST /project/device/print-head/cooling/start': command((_, { data }) => {
      if (this.reports.isPrinting()) throw new MachineRefusal(503, 'the printer is printing');
      const { target_temp: target = 40, max_duration_s: seconds = 600 } = data;
      this.heads.heat([]);
      // The shorter time wins: 600 s against a job of 60,000 ms gives min(600,000, 12,000), so 12
      // s.
      const ms = Math.min(seconds * 1000, this.machine.times.job / 5);
      this.cooling = { target, timer: setTimeout(() => this.endCooling('reach_target'), ms) };
      return {};
    }),
    'POST /project/device/print-head/cooling/stop': command(() => {
      this.endCooling('manual_stop');
      return {};
    }),
  };

  check(): void {
    const threshold = Number(this.machine.configs?.printHeadOverheatThreshold ?? 45);
    // Rounded before it is compared, so 44.96 becomes 45 and reaches a threshold of 45, while
    // 44.94 becomes 44.9 and does not.
    const temp = Math.round(this.heads.hottest * 10) / 10;
    const isHot = temp >= threshold;
    // Called at every check while it is hot, not just at the first.
    if (isHot) this.reports.onOverheat();
    this.alarms.set(OVERHEAT_ALARM_CODE, isHot ? `head 1 temp ${temp} threshold ${threshold}` : undefined);
  }

  /** Ends the cooling without a report. */
  losePower(): void {
    clearTimeout(this.cooling?.timer);
    this.cooling = undefined;
  }

  private endCooling(reason: string): void {
    // A stop without a cooling reports nothing, yet its order is still answered.
    if (!this.cooling) return;
    const { timer, target: target_temp } = this.cooling;
    clearTimeout(timer);
    // Cleared before the reports, so `isCooling` is already false when `onCooled` lets a waiting
    // print go on.
    this.cooling = undefined;
    const info = { reason, target_temp, duration_ms: 0 };
    this.reports.tell('project/device/print-head/cooling/result', { info });
    this.reports.onCooled();
  }
}

import { hasPassed } from '@/common/timing';
import type { DeviceException } from '../../contract/device-exception';
import { toAlarmLevel } from '../messages/device-alarm';

/** An error that ends and comes back within this time only flickers, as with a loose plug. */
const FLICKER_MS = 5000;
/**
 * After so long without a report, an error whose end the machine doesn't tell counts as over. That something runs low may
 * only be reported with each job.
 */
const QUIET_MS = { fatal: 600_000, error: 600_000, warning: 3_600_000 };

/** Tells whether an error that is reported again was over meanwhile. Errors are known by their identity. */
export class ErrorEnds {
  private readonly endedAt = new Map<string, number>();
  /** When errors were last reported whose end nobody tells. */
  private readonly reportedAt = new Map<string, number>();

  /** The machine has reported that the cause is gone. */
  noteEnd(identity: string): void {
    if (!this.endedAt.has(identity)) this.endedAt.set(identity, Date.now());
  }

  /** To be called once for each report. */
  noteReport(identity: string, { isEndUntold, level }: DeviceException): { wasOver: boolean } {
    const endedAt = this.endedAt.get(identity);
    const reportedAt = this.reportedAt.get(identity);
    this.endedAt.delete(identity);
    if (isEndUntold) this.reportedAt.set(identity, Date.now());
    const hasEnded = endedAt !== undefined && hasPassed(FLICKER_MS, endedAt);
    const wasQuiet = reportedAt !== undefined && hasPassed(QUIET_MS[toAlarmLevel(level)], reportedAt);
    return { wasOver: hasEnded || wasQuiet };
  }
}

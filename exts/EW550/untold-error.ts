import { hasPassed, startLimit } from '@/common/timing';
import type { Ew550Ext } from './ew550-ext';
import type { Ew550WorkStatus } from './work-status';

/** The alarm of an error state may come this long after the state, or this long before it. */
const ALARM_MS = 5000;
/** After so long without a report, for instance while the phone slept, the press may be in another error. */
const GAP_MS = 300_000;
const ERROR: Ew550WorkStatus = 'P_ERROR';

/**
 * Raises an alarm for a press in its error state if its own alarm got lost, or came before the phone was connected. In any
 * case somebody has to look after the press.
 */
export class UntoldError {
  private alarmAt = Number.NEGATIVE_INFINITY;
  private workStatus?: Ew550WorkStatus;
  private heardAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly ext: Ew550Ext) {}

  noteAlarm(): void {
    this.alarmAt = Date.now();
  }

  follow(workStatus?: Ew550WorkStatus): void {
    const isSame = workStatus === this.workStatus;
    const mayBeAnother = workStatus === ERROR && hasPassed(GAP_MS, this.heardAt);
    this.heardAt = Date.now();
    if (isSame && !mayBeAnother) return;
    this.workStatus = workStatus;
    const { deviceErrorManager: errors } = this.ext;
    // The end of an alarm is not always reported. So with another state, an alarm that the user has ignored counts as new
    // when it comes again.
    errors.withdrawErrors((code) => (code === ERROR && !isSame) || errors.errorIgnoreList.includes(code));
    if (workStatus !== ERROR) return;
    startLimit(ALARM_MS, () => {
      const isTold = !hasPassed(2 * ALARM_MS, this.alarmAt);
      if (this.workStatus !== ERROR || isTold) return;
      if (this.ext.connected) this.ext.handleDeviceAlarm({ level: 'error', type: ERROR });
      // The next connection raises the alarm, if the press is still in its error state.
      else this.workStatus = undefined;
    });
  }
}

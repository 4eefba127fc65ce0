import { hasPassed, startLimit } from '@/common/timing';
import type { Ew550Ext } from './ew550-ext';
import type { Ew550WorkStatus } from './work-status';

/** So long its alarm may come behind the state, and so long ahead of it. */
const ALARM_MS = 5000;
/** Who has heard nothing for so long, as in a sleep of the phone, may find the press at another error. */
const GAP_MS = 300_000;
const ERROR: Ew550WorkStatus = 'P_ERROR';

/** A press in its error state whose alarm was lost, or came before the phone did: somebody has to look after it all the same. */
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
    // Not every alarm is told to be over: one that was ignored is news when it comes again behind another state.
    errors.withdrawErrors((code) => (code === ERROR && !isSame) || errors.errorIgnoreList.includes(code));
    if (workStatus !== ERROR) return;
    startLimit(ALARM_MS, () => {
      const isUnread = isSame && errors.hasError;
      const isTold = isUnread || !hasPassed(2 * ALARM_MS, this.alarmAt);
      if (this.workStatus !== ERROR || isTold) return;
      if (this.ext.connected) this.ext.handleDeviceAlarm({ level: 'error', type: ERROR });
      // The next connection tells it, if it is still true.
      else this.workStatus = undefined;
    });
  }
}

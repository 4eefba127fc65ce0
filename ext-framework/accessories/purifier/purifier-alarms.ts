import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { faultsOf, purifierFaults } from './parsers';

export const PURIFIER_GONE = 'PURIFIER DISCONNECT';
export const DONGLE_GONE = 'DONGLE DISCONNECT';

const IGNORE_ALARM = 'device.flame_alarm.false_detected.positive_text';

/** The texts that the alarms have besides those of their exceptions. */
const faultExtras: Readonly<Record<string, object>> = {
  'M9039 S1': { confirmLabelKey: 'device.process.continue', showNewConfirmText: true },
  'M9039 S2': { confirmLabelKey: IGNORE_ALARM },
  'M9039 S4': { confirmLabelKey: IGNORE_ALARM },
};

const codesOf = (exception?: string | null) => faultsOf(exception).map((fault) => `M9039 ${fault}`);
const allFaults = purifierFaults.map((fault) => `M9039 ${fault}`);

type AlarmedExt = Pick<
  DeviceExtBase,
  | 'connected'
  | 'deviceErrorManager'
  | 'deviceInfo'
  | 'getExceptionsByKey'
  | 'hasUntoldJob'
  | 'isInProcessing'
  | 'on'
  | 'onReceiveError'
>;

/** Raises the alarms of one machine's purifier, and withdraws them when their cause is over. */
export class PurifierAlarms {
  private readonly raised = new Set<string>();
  /** Alarms that wait until the machine tells whether it is at work. */
  private readonly waiting = new Set<string>();

  constructor(private readonly ext: AlarmedExt) {
    ext.on('UPDATE_DEVICE_INFO', () => this.raiseWaiting());
  }

  /** Faults that the purifier has just reported by itself. */
  takeReported(exception?: string | null): void {
    for (const code of codesOf(exception)) this.raise(code);
  }

  /** Faults that were found by asking. They may have begun while there was no connection, as when the phone slept. */
  takeFound(exception?: string | null): void {
    this.withdrawOver(exception);
    this.raiseForJob(...codesOf(exception));
  }

  /** Withdraws all faults that the purifier no longer has. */
  withdrawOver(exception?: string | null): void {
    const faults = codesOf(exception);
    this.withdraw(...allFaults.filter((code) => !faults.includes(code)));
  }

  withdraw(...codes: string[]): void {
    for (const code of codes) {
      this.raised.delete(code);
      this.waiting.delete(code);
      this.ext.deviceErrorManager.withdrawError(code);
    }
  }

  /** For alarms that don't matter while the machine is idle. */
  raiseForJob(...codes: string[]): void {
    for (const code of codes) if (!this.raised.has(code)) this.waiting.add(code);
    this.raiseWaiting();
  }

  private raiseWaiting(): void {
    const { ext, waiting } = this;
    if (!waiting.size || !ext.connected) return;
    const isAtWork = ext.isInProcessing || ext.hasUntoldJob;
    if (!isAtWork && ext.deviceInfo.currentStatus === 'DISCONNECT') return;
    const codes = [...waiting];
    waiting.clear();
    if (isAtWork) for (const code of codes) this.raise(code);
  }

  private raise(code: string): void {
    const { ext, raised } = this;
    raised.add(code);
    const known = ext.getExceptionsByKey(code);
    if (known) ext.onReceiveError({ ...known, ...faultExtras[code] });
  }
}

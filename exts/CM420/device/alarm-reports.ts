import { isRecord } from '@/common/records';
import { heldStages } from '@/ext-framework/contract/job-stages';
import { fireboxAlarm, isUnlistedAlarm, lidOpenAlarm, mapCm420Alarm } from '../alarms';
import { fourColorAlarms, inkCapAlarm } from '../inkjet/inkjet-reports';
import type { PartExt } from './cm420-ext';

/** From this level on, the machine pauses for a flame. */
const PAUSING_LEVEL = 2;

const isTold = (value: unknown) => value !== undefined && value !== null && value !== '';

/** Shows the machine's reports to the user, as alarms and as messages to the native screens. */
export class AlarmReports {
  /** The last message to the native side, which covers its job screen while the machine is homing. */
  toldReset?: { instanceId: string; resetting: boolean };
  /** The task in which the last flame was seen: empty if the firmware doesn't name it, undefined before the first flame. */
  flamedTask?: string;

  constructor(private readonly ext: PartExt<'deviceErrorManager' | 'onReceiveError' | 'orders' | 'status'>) {}

  /** Raises the alarms of a report, which holds one or a list. */
  reportDeviceAlarms(alarms: unknown): void {
    const { ext } = this;
    for (const item of [alarms].flat().filter(isRecord)) {
      const info = isRecord(item.info) ? item.info : {};
      const code = info.code ?? item.code;
      const message = info.message ?? item.message;
      if (!isTold(code)) continue;
      const mapped = mapCm420Alarm({ code, level: item.level, message });
      if (!mapped) {
        ext.logInfo('reportDeviceAlarms: dropped', item);
        continue;
      }
      if (isUnlistedAlarm(mapped)) ext.logWarn('reportDeviceAlarms: unlisted code', item);
      const { hostCode, emitLevel, ...alarm } = mapped;
      if (alarm.fireLevel) this.flamedTask = ext.status.reportedTaskId;
      // A start or resume that is still being checked would end that pause.
      const isHeld = heldStages.includes(ext.deviceInfo.currentStatus ?? '');
      if (isHeld && (alarm.fireLevel ?? 0) >= PAUSING_LEVEL) ext.orders.withdrawUnsent('job');
      const msg = isTold(message) && { msg: String(message) };
      ext.onReceiveError({ ...alarm, ...msg, code: hostCode, level: emitLevel });
    }
  }

  reportLidOpenWarning(): void {
    this.ext.onReceiveError({ ...lidOpenAlarm });
  }
  reportLidClosed(): void {
    const { ext } = this;
    ext.deviceErrorManager.withdrawError(lidOpenAlarm.code);
    ext.emitExtMsg('ext:cm420:lidClosed', { instanceId: ext.instanceId });
  }
  reportFireboxCleanReminder(): void {
    this.ext.onReceiveError({ ...fireboxAlarm });
  }
  reportFourColorError(info: unknown): void {
    this.reportDeviceAlarms(fourColorAlarms(info));
  }
  reportFourColorCapError(kind: string): void {
    this.reportDeviceAlarms(inkCapAlarm(kind));
  }
  reportResetState(resetting: boolean): void {
    this.toldReset = { instanceId: this.ext.instanceId, resetting };
    this.ext.emitExtMsg('ext:cm420:resetState', this.toldReset);
  }
}

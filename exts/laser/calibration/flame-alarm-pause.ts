import { AsyncQueue } from '@/common/queue';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/**
 * The marks would set off the flame alarm, so it is off while they are engraved. That is noted on the phone before the
 * machine is told: whatever ends the app or the link, the next connection switches the alarm on again.
 */
export class FlameAlarmPause {
  /** What the user had set, until the calibration is over. */
  private saved?: boolean;
  /** One change after the other, or an older one would be the last. */
  private readonly changes = new AsyncQueue();

  constructor(private readonly ext: SabloMaxDevice) {}

  private get key(): string {
    return `flameAlarmPaused:${this.ext.instanceId}`;
  }

  /** The user's setting while the alarm is off, else nothing. */
  private get noted(): boolean | null {
    return this.ext.storage.get<boolean | null>(this.key, null) ?? null;
  }

  begin(): Promise<void> {
    return this.changes.pushAsync(async () => {
      const { ext } = this;
      this.saved = this.noted ?? ext.deviceInfo.flameAlarm ?? true;
      ext.storage.set(this.key, this.saved);
      if (await this.tell(false)) return;
      await this.restore();
      raiseCommonError(CommonError.OPERATION_FAIL);
    });
  }

  /** Fails as long as the machine has not confirmed it. Nothing happens to an alarm that was never off. */
  end(): Promise<void> {
    return this.changes.pushAsync(async () => {
      if (this.noted !== null) await this.restore();
    });
  }

  private async restore(): Promise<void> {
    const { ext } = this;
    if (!ext.connected || !ext.deviceInfo.connected) raiseCommonError(CommonError.DISCONNECTED);
    const flameAlarm = this.saved ?? this.noted ?? true;
    if (!(await this.tell(flameAlarm)) && !(await this.tell(flameAlarm))) {
      ext.message.error('device.lr320.flame_alarm_still_off');
      raiseCommonError(CommonError.OPERATION_FAIL);
    }
    ext.storage.remove(this.key);
  }

  /** The end of a calibration, after which the alarm is on unless the user had it off. */
  close(): Promise<void> {
    return this.changes.pushAsync(async () => {
      await this.restore();
      this.saved = undefined;
    });
  }

  /** After a connection, when the last one was lost in the middle of it. */
  async resume(): Promise<void> {
    await this.end().catch((error) => this.ext.logError('flame alarm', error));
  }

  private tell(flameAlarm: boolean): Promise<boolean> {
    return this.ext.updateDeviceConfigKV({ flameAlarm });
  }
}

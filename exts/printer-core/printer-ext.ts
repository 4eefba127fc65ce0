import { failureRecord } from '@/common/failure-text';
import type { PlainRecord } from '@/common/records';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { orderReset } from '@/ext-framework/core/base/reset-factory';
import { type SettingsWrite, writeSettings } from '@/ext-framework/core/base/write-settings';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { DeviceExt } from '@/ext-framework/device-ext';

type PrinterInfo = DeviceInfo & {
  /** False once the user has disconnected it. */
  shouldTryConnect?: boolean;
};

/** Names of settings. The native screens put them into a record. */
export type ConfigQuery = readonly string[] | { kv: string | readonly string[] };

/** What the extensions of all printers have in common. `Action` names what a busy printer refuses. */
export abstract class PrinterExt<Info extends PrinterInfo, Action extends string> extends DeviceExt<Info> {
  /** The app's folder, with forward slashes and none at its end. */
  get basePath(): string {
    return this.appDataPath.replaceAll('\\', '/').replace(/\/+$/, '');
  }

  isDeviceDisConnected(): boolean {
    return !this.connected;
  }
  isDeviceDisconnected(): boolean {
    return this.deviceInfo.connected === false || !this.connected;
  }
  disConnectDevice(): void {
    this.updateDeviceInfo({ shouldTryConnect: false } as Info);
    this.device?.closeConnect();
  }

  // Reads settings from the printer. Each line has its own form of the request.

  protected abstract readSettings(names: string | readonly string[]): Promise<PlainRecord>;

  /** Answers nothing when the printer doesn't tell. */
  async getDeviceConfig(query: ConfigQuery): Promise<PlainRecord | undefined> {
    const names = 'kv' in query ? query.kv : query;
    try {
      return await this.readSettings(names);
    } catch (error) {
      this.logError('getDeviceConfig', names, failureRecord(error));
      return undefined;
    }
  }

  /** Fails when the printer doesn't take the values. */
  setDeviceConfig(values: PlainRecord, options?: SettingsWrite): Promise<void> {
    return writeSettings(this, values, options);
  }

  /** A printer has no flame alarm, so this must not look like success. */
  override async openFlameAlarm(): Promise<void> {
    raiseCommonError(CommonError.OPERATION_FAIL);
  }

  // Calls of the native screens. They get a refusal as a failure.

  /**
   * The key or text of what keeps the printer from the action. To be called only for an action that is refused then, as this
   * may offer the user to end what the printer is doing.
   */
  protected abstract findBusyReason(action: Action | 'upgrade'): string | undefined;

  assertNotBusy(action: Action | 'upgrade'): void {
    const reason = this.findBusyReason(action);
    if (reason) raiseCommonError({ ...CommonError.BUSY, msg: this.formatMsg(reason) || reason });
  }

  async resetFactory(): Promise<true> {
    if (this.isDeviceDisconnected()) raiseCommonError(CommonError.DISCONNECTED);
    this.assertNotBusy('upgrade');
    await orderReset(this);
    return true;
  }

  /** How long the print has been running, in seconds, as its printer tells it. */
  protected abstract readPrintingTime(): Promise<unknown>;

  /** Fails when the printer doesn't tell, so that the native screens go on with their own time. */
  async correctionProcessingTime(): Promise<{ time: number }> {
    const seconds = Number(await this.readPrintingTime());
    if (!(Number.isFinite(seconds) && seconds > 0)) {
      throw new Error(`[${this.id}] correctionProcessingTime: processingTime 不可用`);
    }
    return { time: Math.round(seconds) };
  }
}

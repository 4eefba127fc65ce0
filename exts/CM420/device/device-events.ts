import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { DeviceAlarm } from '@/ext-framework/contract/ext-messages';
import { ExtEvents } from '@/ext-framework/core/state/ext-events';
import { invalidateCameraCalibration, probeCameraCalibration } from '../calibration/camera-calibration';
import { headOf, isHeadTypeTransient, isLaserHead } from '../heads';
import { followNewHead, warnOfOpenLid, warnOfOtherHead } from '../reports/part-reports';
import type { Cm420Ext } from './cm420-ext';

/** What a Gavro does when it connects or raises an alarm. */
export class Cm420DeviceEvents extends ExtEvents<Cm420Ext> {
  override async onConnected(): Promise<void> {
    const { ext } = this;
    await super.onConnected();
    ext.runQuietly('renewLivePicture', () => ext.renewLivePicture());
    await invalidateCameraCalibration(ext);
    await ext.head.renew();
    warnOfOpenLid(ext);
    ext.runQuietly('refreshPrinterInfo', () => ext.inkjet.refresh());
    ext.runQuietly('probeCameraCalibration', () => probeCameraCalibration(ext));
    // A machine that was just switched on may still be finding out which head it has.
    if (isHeadTypeTransient(headOf(ext).type)) ext.runQuietly('followNewHead', () => followNewHead(ext));
    else ext.runQuietly('warnOfOtherHead', () => warnOfOtherHead(ext));
  }

  override async onActive(): Promise<void> {
    const { ext } = this;
    const { type } = headOf(ext);
    ext.runQuietly('followHead', () => ext.head.program.follow(isLaserHead(type) ? type : undefined));
    // The machine may still be homing, as when the user turned to another one.
    if (ext.connected) ext.runQuietly('renewHoming', () => ext.status.renewHoming());
    await super.onActive();
  }

  override onInactivate(): void {
    super.onInactivate();
    const { ext } = this;
    // Otherwise the cover would stay over the next machine's job, which nobody could then see or cancel.
    if (ext.alarms.toldReset?.resetting) ext.alarms.reportResetState(false);
    ext.runQuietly('endLivePicture', () => ext.endLivePicture());
  }

  override onDisconnect(reason?: unknown): void {
    super.onDisconnect(reason);
    const { ext } = this;
    const { lidState, palletState, status } = ext.deviceInfo;
    // While the machine is disconnected, the lid may be opened and the pallet taken out, so both become unknown.
    ext.updateDeviceInfo({ lidState: lidState || undefined, palletState: palletState || undefined });
    // The old state is forgotten: if the first answer gets lost, a job that has begun since would be shown as waiting.
    ext.updateDeviceInfo({ status: { ...status, workStatus: undefined } });
  }

  protected override nativeAlarmOf(error: DeviceException): DeviceAlarm {
    const { code, title = '', content = '', faqUrl = '', canBeIgnored = false } = error;
    const errorInfo = { ...error, code: String(code ?? ''), msg: error.msg || content || title };
    const { cola: _, ...alarm } = super.nativeAlarmOf({ ...error, msg: '' });
    return { ...alarm, originData: { errorInfo, canBeIgnored, faqUrl } as DeviceAlarm['originData'] };
  }

  /** Without the machine's own message, the page looks up its text by the title. */
  protected override forPage(error: DeviceException): DeviceException {
    return { ...error, msg: undefined };
  }
}

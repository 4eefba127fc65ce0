import { failureText } from '@/common/failure-text';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { DeviceAlarm } from '@/ext-framework/contract/ext-messages';
import { ExtEvents } from '@/ext-framework/core/state/ext-events';
import { invalidateCameraCalibration, probeCameraCalibration } from '../calibration/camera-calibration';
import type { Cm420Ext } from './cm420-ext';

/** What a Gavro does when it connects or raises an alarm. */
export class Cm420DeviceEvents extends ExtEvents<Cm420Ext> {
  override async onConnected(): Promise<void> {
    const { ext } = this;
    await super.onConnected();
    await invalidateCameraCalibration(ext);
    try {
      await ext.head.getLaserHeadInfo();
      ext.runQuietly('probeCameraCalibration', () => probeCameraCalibration(ext));
    } catch (error) {
      ext.logError('onConnected: head not read', failureText(error));
      // Another one may have been put in since the last connection.
      ext.updateDeviceInfo({ laserHeadInfo: undefined });
    }
  }

  protected override nativeAlarmOf(error: DeviceException): DeviceAlarm {
    const { code, title = '', content = '', faqUrl = '', canBeIgnored = false } = error;
    const errorInfo = { ...error, code: String(code ?? ''), msg: error.msg || content || title };
    const { cola: _, ...alarm } = super.nativeAlarmOf({ ...error, msg: '' });
    return { ...alarm, originData: { errorInfo, canBeIgnored, faqUrl } as DeviceAlarm['originData'] };
  }

  /** The page finds its own texts by the title; the message is the machine's. */
  protected override forPage(error: DeviceException): DeviceException {
    return { ...error, msg: undefined };
  }
}

import { failureText } from '@/common/failure-text';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { hostPage } from '@/ext-framework/contract/host-page';
import { toDeviceAlarm } from '@/ext-framework/core/messages/device-alarm';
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
      await ext.getLaserHeadInfo();
      ext.runQuietly('probeCameraCalibration', () => probeCameraCalibration(ext));
    } catch (error) {
      ext.logError('onConnected: head not read', failureText(error));
      // Another one may have been put in since the last connection.
      ext.updateDeviceInfo({ laserHeadInfo: undefined });
    }
  }

  override onReceiveError(error: DeviceException): void {
    const { ext } = this;
    if (ext.instanceId === ext.appContext.instanceId && hostPage.KWS) {
      const { id: extId, deviceInfo, formatMsg: t } = ext;
      const { code, title = '', content = '', faqUrl = '', canBeIgnored = false } = error;
      const errorInfo = { ...error, code: String(code ?? ''), msg: error.msg || content || title };
      const { cola: _, ...alarm } = toDeviceAlarm({ ...error, msg: '' }, { extId, deviceInfo, t });
      const originData = { errorInfo, canBeIgnored, faqUrl };
      ext.emitExtMsg('ext:device:alarm', { ...alarm, originData });
    }
    // The page finds its own texts by the title; the message is the machine's.
    super.onReceiveError({ ...error, msg: undefined });
  }
}

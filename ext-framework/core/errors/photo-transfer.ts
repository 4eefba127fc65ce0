/*
 * Acts on what a machine reports about a photo of its work area. A report counts when the device
 * is connected and the serial number in it is that of the device. After a finished upload the
 * photo is downloaded, decoded and stored as the background of the current canvas, with messages
 * for progress and result. A cancelled or failed upload leads to the failure message, and a
 * scanned code turns off `showScan`.
 */
import { maskedJson } from '@/common/masked-json';
import { UploadState } from '../../contract/photo-transfer';
import type { DeviceExtBase } from '../base/device-ext-base';

/** A machine's report about a photo of its work area, which the phone has to fetch. */
export interface PhotoTransferMessage {
  module?: string;
  event?: UploadState;
  data?: {
    /** Serial number of the machine. */
    sn?: string;
    bgUrl?: string;
  };
}

const PROGRESS_KEY = 'device.common.position_shot.transforming_toast_tip';
const SUCCESS_KEY = 'device.common.position_shot.transform_success_tip';
const FAIL_KEY = 'device.common.position_shot.transform_fail_tip';

export async function photoTransferAction(ext: DeviceExtBase, message: PhotoTransferMessage): Promise<void> {
  const { event, data = {} } = message;
  const { snCode } = ext.deviceInfo;
  ext.logInfo('mqttAction:photo_transfer', maskedJson(message));
  // The connection and the serial number are checked before the event, so a report for another
  // machine is logged and changes nothing here.
  if (!ext.connected) {
    ext.logInfo('收到照片传输信息，但设备未登陆', message);
  } else if (data.sn !== snCode) {
    ext.logInfo('收到照片传输信息，但SN不匹配', data.sn, snCode, message);
  } else if (event === UploadState.UPLOAD_SUCCESS) {
    await takePhoto(ext, data.bgUrl ?? '');
  } else if (event === UploadState.UPLOAD_CANCEL || event === UploadState.UPLOAD_ERROR) {
    ext.logError('mqtt 取消上传');
    ext.message.error(FAIL_KEY);
  } else if (event === UploadState.SCANED) {
    ext.extInfo = { showScan: false };
  }
}

/** Uses the photo as the background of the current canvas. */
async function takePhoto(ext: DeviceExtBase, bgUrl: string): Promise<void> {
  // Each progress report uses the same key, by which the message is also removed at the end.
  const showProgress = (percent: number) =>
    ext.handleRouteMessage({
      key: PROGRESS_KEY,
      contentI18nKey: PROGRESS_KEY,
      args: { percent },
      options: { duration: 0 },
    });
  try {
    const file = await ext.util.generatorUrlToFile({ url: bgUrl, onProgress: showProgress });
    const bgImg = await ext.util.readFileToImage(file);
    // The photo is stored under the id of the canvas that is current once the download and
    // decoding are done.
    ext.data = { bgData: { [ext.canvasId]: { bgUrl, bgImg } } };
    const mode = ext.processingMode;
    if (mode && ext.config.unSupportBgMode?.includes(mode)) {
      ext.logInfo('收到照片传输信息，但模式不匹配', ext.deviceInfo.snCode, mode);
    }
    ext.message.success(SUCCESS_KEY);
  } catch (error) {
    ext.logError('上传背景图失败', error);
    ext.message.error(FAIL_KEY);
  } finally {
    // Runs after success and failure alike, so the progress message doesn't outlast the transfer.
    ext.destroyMessage(PROGRESS_KEY, true);
  }
}

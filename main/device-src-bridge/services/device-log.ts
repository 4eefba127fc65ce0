/*
 * Gets the log of a device, either as a file or by downloading it from a URL the device names, and
 * hands it to an uploader. Every stage is reported to the native side as a status record with a
 * progress value. Whether the device reported progress while fetching decides how the upload's
 * percentage is scaled.
 */
import { failureText } from '@/common/failure-text';
import { formatTime } from '@/common/local-time';
import type { Ext } from '@/ext-framework/contract/ext';
import { createLogger } from '@/main/bridge/logger';
import type { HostType } from '../../device/cloud/host-type';
import type { PresignedUploader } from '../../device/upload/presigned-uploader';
import { tellNative } from '../pushes/native-side';

const logger = createLogger('[KwsExtService]');

/** The percentage of the progress that counts for fetching the log from the device. The rest is its upload. */
const FETCH_SHARE = 90;

const APP_NAMES: Record<HostType, string> = { vyx: 'threnwick-app_v2', kws: 'orvel-mobile' };

export interface DeviceLogStatus {
  status: 'get' | 'upload' | 'success' | 'fail';
  /** 0 to 100. */
  progress: number;
  url?: string;
  failReason?: unknown;
}

export interface DeviceLogServices {
  currentExt(): Ext | undefined;
  download(url: string): Promise<Blob>;
  createUploader(): Promise<Pick<PresignedUploader, 'upload'>>;
  getUserToken(): Promise<string>;
  getHostType(): Promise<HostType | undefined>;
}

/** Fetches the logs of devices and uploads them for the maker's support. */
export class DeviceLog {
  /**
   * An instance field because `getDeviceLog` sets it, while `uploadDeviceLog` resets it before the
   * fetch and reads it afterwards.
   */
  private deviceLogGetProgressPumped = false;

  constructor(private readonly services: DeviceLogServices) {}

  updateDeviceLogStatus({ status, progress, url = '', failReason }: DeviceLogStatus): void {
    const record = { status, progress, url, failReason: failureText(failReason ?? '') };
    logger.log('日志上传状态', record);
    void tellNative((to) => to.deviceLogStatus(record));
  }

  async getDeviceLog(ext = this.services.currentExt()): Promise<File> {
    if (!ext) throw new Error('no device is connected');
    this.updateDeviceLogStatus({ status: 'get', progress: 0 });
    // Rounding maps many fractions to the same number, and repeats are dropped. Reports of 0.5,
    // 0.5 and 1 give 45 and 90, each sent once.
    let pushed = -1;
    const log = await ext.getDeviceLog((fraction) => {
      const progress = Math.min(FETCH_SHARE, Math.round(fraction * FETCH_SHARE));
      if (progress === pushed) return;
      pushed = progress;
      this.deviceLogGetProgressPumped = true;
      this.updateDeviceLogStatus({ status: 'get', progress });
    });
    if (typeof log !== 'string') {
      logger.log('获取设备日志成功（ext 直接返回 File）:', log.name);
      return log;
    }
    logger.log('设备的日志 Url 是:', log);
    const content = await this.services.download(log);
    // A path that ends in a slash has an empty last segment, so `||` is needed here; `??` would
    // keep the empty name.
    const name = new URL(log).pathname.split('/').at(-1) || 'device-log.txt';
    logger.log('获取设备日志成功');
    return new File([content], name, { type: content.type });
  }

  /** Resolves when the upload has begun. Its progress is reported as the log's status. Never fails. */
  async uploadDeviceLog(ext = this.services.currentExt()): Promise<void> {
    // These functions are called detached from `services`, so implementations must not rely on
    // `this`.
    const { createUploader, getUserToken, getHostType } = this.services;
    const onError = (failReason: unknown) =>
      this.updateDeviceLogStatus({ status: 'fail', progress: 0, failReason });
    this.deviceLogGetProgressPumped = false;
    try {
      const file = await this.getDeviceLog(ext);
      const [uploader, token, hostType = 'kws'] = await Promise.all([
        createUploader(),
        getUserToken(),
        getHostType(),
      ]);
      // Fixed before the upload starts, so a later fetch can't change the scale halfway. With
      // fetch progress, 50 percent uploaded is shown as 90 + 5 = 95; without it, as 50.
      const isSecondStep = this.deviceLogGetProgressPumped;
      // Not awaited: the outcome arrives through the callbacks.
      void uploader.upload(token, APP_NAMES[hostType], file, storageKey(ext!.id, file.name), {
        contentType: file.type || 'application/octet-stream',
        callback: {
          onProgress: (percent) => {
            const progress = isSecondStep
              ? FETCH_SHARE + Math.round((percent * (100 - FETCH_SHARE)) / 100)
              : percent;
            this.updateDeviceLogStatus({ status: 'upload', progress });
          },
          onSuccess: (url) => this.updateDeviceLogStatus({ status: 'success', progress: 0, url }),
          onError,
        },
      });
    } catch (error) {
      onError(error);
    }
  }
}

/**
 * The time in milliseconds keeps apart logs of the same name that are uploaded on the same day.
 */
function storageKey(extId: string, fileName: string): string {
  const now = new Date();
  return `${formatTime(now, 'YYYY-MM-DD')}/${extId}_firmware_log_${now.getTime()}_${fileName}`;
}

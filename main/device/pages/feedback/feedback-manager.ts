import type { UploadOptions } from '@/common/cloud-upload/store';
import { failureRecord } from '@/common/failure-text';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { closeEditorPage } from '@/main/shell/app/multi-web-view';
import { vyxApp } from '@/main/shell/app/vyx-app';
import { envConfig } from '@/main/shell/environment/environment';
import { getRequest, Methods, REQUEST_SEVER } from '@/main/shell/http/service-clients';
import { ModuleBridge } from '@/main/shell/session/module-bridge';
import { deviceManager } from '../../app';
import { CloudUploader } from '../../upload/cloud-uploader';
import type { FeedbackData } from './feedback-data';
import { feedbackUtils } from './feedback-utils';
import { extensionOf, limitOf, UNKNOWN_TYPE } from './media-files';
import { captureVideoThumbnail } from './video-thumbnail';

const logger = createLogger('[Feedback]');

const BUCKET_WORD = 'threnwick-app_v2';
const REPORT_TIMEOUT = 60_000;
/** The upload of a video waits for its thumbnail. */
const THUMBNAIL_TIMEOUT = 10_000;
/** The type by which the phone's picker offers photos and videos together. */
const PHOTOS_AND_VIDEOS = 6;
const MOST_FILES = 10;

type OnAbortReady = (abort: () => void) => void;

/** The listeners of one upload, as positional arguments. */
export type UploadListeners = [
  onSuccess?: (address: string) => void,
  onProgress?: (percent: number) => void,
  onError?: (error: unknown) => void,
  /** Gets a function that aborts the transfer. */
  onAbortReady?: OnAbortReady,
];

const addressOf = (address?: string) => address || feedbackUtils.getUsbDeviceIp();

async function toPictureFile(dataUrl: string): Promise<File | undefined> {
  if (!dataUrl.startsWith('data:image/')) return undefined;
  const picture = await (await fetch(dataUrl)).blob();
  return new File([picture], 'thumbnail', { type: picture.type });
}

/** Resolves with the file's public address. */
function storeFile(file: Blob, objectName: string, ...listeners: UploadListeners): Promise<string> {
  const [onSuccess, onProgress, onError, onAbortReady] = listeners;
  return new Promise((resolve, reject) => {
    feedbackManager.uploadFileToOSS(
      file,
      objectName,
      (address) => {
        onSuccess?.(address);
        resolve(address);
      },
      onProgress,
      (error) => {
        onError?.(error);
        reject(error);
      },
      onAbortReady,
    );
  });
}

/** Collects what a report needs from the app, the machine and the user, uploads the files and sends the report. */
export const feedbackManager = {
  async getDeviceInfo(address?: string): Promise<Partial<DeviceInfo> | undefined> {
    const ip = addressOf(address);
    if (!feedbackUtils.isValidIPv4(ip)) return undefined;
    try {
      return (await deviceManager.getDeviceInfo(ip)) ?? {};
    } catch (error) {
      logger.error('the machine did not tell what it is', failureRecord(error));
      return {};
    }
  },

  async isNewProtocolDevice(address?: string): Promise<boolean | undefined> {
    const ip = addressOf(address);
    if (!feedbackUtils.isValidIPv4(ip)) return undefined;
    try {
      return await deviceManager.useNewProtocol(ip);
    } catch (error) {
      logger.error('the machine did not tell its protocol', failureRecord(error));
      return false;
    }
  },

  uploadFileToOSS(file: Blob, objectName: string, ...listeners: UploadListeners): void {
    const [onSuccess, onProgress, onError, onAbortReady] = listeners;
    const callback: UploadOptions['callback'] = {
      AbortController: onAbortReady,
      onProgress,
      onSuccess: (address) => onSuccess?.(address),
      onError,
    };
    const options = { contentType: file.type || UNKNOWN_TYPE, callback };
    const uploader = new CloudUploader(envConfig.request_common_url);
    // The user may have signed in on the native screens since the page was opened.
    void ModuleBridge.requireUToken().then((token) =>
      uploader.upload(token, BUCKET_WORD, file, objectName, options),
    );
  },

  async getAppLogFile(): Promise<File | null> {
    try {
      await QoApi.logger.flush();
      const path = QoApi.logger.getDiskLoggerFilePath();
      // On Android the file service expects the path in this form.
      const source = feedbackUtils.isAndroid() ? `localhost${path}` : path;
      const log = await QoApi.fileHelper.fetchFile(source, false);
      return new File([log], 'appLogCache.txt', { type: 'application/octet-stream; charset=utf-8' });
    } catch (error) {
      logger.error('feedback-获取App日志文件失败', failureRecord(error));
      return null;
    }
  },

  /** Null if the machine has no log; undefined without a valid address. */
  async getFirmwareLogFile(address?: string): Promise<File | null | undefined> {
    const ip = addressOf(address);
    if (!feedbackUtils.isValidIPv4(ip)) return undefined;
    const log = await deviceManager.getDeviceLogs(ip);
    if (!(log instanceof Blob && log.size)) return null;
    return new File([log], 'orvel_firmware_log.gz', { type: 'application/gzip; charset=utf-8' });
  },

  async uploadAppLogToOss(...listeners: UploadListeners): Promise<string | undefined> {
    const file = await this.getAppLogFile();
    if (!file) return undefined;
    const version = await feedbackUtils.getAppVersions();
    const time = feedbackUtils.getCurrentTimestamp();
    const name = `${feedbackUtils.getCurrentDate()}/app_${version}_log_${time}.txt`;
    return storeFile(file, name, ...listeners);
  },

  async uploadFirmwareLogToOss(
    address: string | undefined,
    deviceCode: string,
    ...listeners: UploadListeners
  ): Promise<string | undefined> {
    const file = await this.getFirmwareLogFile(address);
    if (!file) return undefined;
    const name = `${deviceCode}_firmware_log_${feedbackUtils.getCurrentTimestamp()}.gz`;
    return storeFile(file, `${feedbackUtils.getCurrentDate()}/${name}`, ...listeners);
  },

  /** Returns the thumbnail's address, or the empty text if none could be made. */
  async uploadVideoThumbnail(video: Blob, uuid: string, date: string): Promise<string> {
    const picture = await toPictureFile(await captureVideoThumbnail(video, THUMBNAIL_TIMEOUT));
    return picture ? storeFile(picture, `${date}/${uuid}.jpeg`) : '';
  },

  /** Resolves when the transfer has begun. Fails if the file is not allowed or can't be read. */
  async uploadMediaFile(
    path: string,
    uuid: string,
    /** Called first with the address of a video's thumbnail, then with that of the file. */
    onSuccess?: (address: string, uuid: string, thumbnail: string) => void,
    onProgress?: (percent: number, uuid: string) => void,
    onError?: (error: unknown, uuid: string) => void,
    onAbortReady?: OnAbortReady,
  ): Promise<void> {
    const name = feedbackUtils.getFileName(path);
    const limit = limitOf(name);
    if (!limit) {
      const message = 't7k_app.only_upload_img_video';
      vyxApp.modal?.showToast({ icon: 'warning', message, uniqueId: 'only_upload_img_video' });
      throw new Error('neither a photo nor a video');
    }
    const content = await QoApi.fileHelper.fetchFile(path, false);
    // The phone returns an empty file if the photo is only in its cloud.
    if (!content.size) throw new Error('the file is empty');
    if (content.size > limit.bytes) {
      const { message, uniqueId } = limit;
      vyxApp.modal?.showToast({ icon: 'warning', message, uniqueId });
      throw new Error('the file is too large');
    }
    const file = new File([content], name, { type: feedbackUtils.fileTypeMap(path) });
    const date = feedbackUtils.getCurrentDate();
    if (feedbackUtils.isVideoFile(name)) {
      const thumbnail = await this.uploadVideoThumbnail(file, uuid, date).catch((error) => {
        logger.error('[feedback-生成视频缩略图失败]', failureRecord(error));
        return '';
      });
      if (thumbnail) onSuccess?.('', uuid, thumbnail);
    }
    this.uploadFileToOSS(
      file,
      `${date}/${uuid}.${extensionOf(name)}`,
      (address) => onSuccess?.(address, uuid, ''),
      (percent) => onProgress?.(percent, uuid),
      (error) => onError?.(error, uuid),
      onAbortReady,
    );
  },

  async selectAppPhotoFiles(limit = MOST_FILES, type = PHOTOS_AND_VIDEOS): Promise<string[]> {
    if (location.pathname.includes('index.html')) closeEditorPage();
    // This toast doesn't block the page, and is closed in any case: the picker may never answer after it was closed, and the
    // user may have to cancel a job.
    const waiting = vyxApp.modal?.showToast({ icon: 'loading', message: 'loading...' });
    try {
      const paths: unknown = await QoApi.fileHelper.openDialog({ type, selectionLimit: limit });
      return Array.isArray(paths) ? paths : [];
    } catch (error) {
      logger.error('nothing was chosen', failureRecord(error));
      return [];
    } finally {
      waiting?.close();
    }
  },

  async feedbackToSupport(data: FeedbackData): Promise<void> {
    const url = '/v2/store/event_log';
    const request = { url, method: Methods.POST, data, timeout: REPORT_TIMEOUT };
    const { code = 0 } = (await getRequest(REQUEST_SEVER.DEFAULT)(request)) ?? {};
    if (code !== 0) throw new Error(`the support service refused the report: ${code}`);
  },
};

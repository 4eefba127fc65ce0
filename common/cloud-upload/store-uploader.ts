import type { Logger } from '../log';
import { startLimit, TimeoutError } from '../timing';
import { AuthorizedUploader } from './authorized-uploader';
import { writeToAzure } from './azure-store';
import { writeToOss } from './oss-store';
import { writeToS3 } from './s3-store';
import {
  type ObjectWrite,
  type StoreAddresses,
  type StoredObject,
  StoreType,
  type UploadConfig,
  type UploadOptions,
} from './store';
import type { UploadAuth } from './upload-service';

export interface StoreUploaderOptions {
  addresses: StoreAddresses;
  /** Checks the size of the stored object before the upload counts as successful. */
  checksSize?: boolean;
  /** Also gives `onSuccess` an address with which the object can be read for half an hour. */
  givesReadAddress?: boolean;
  logger?: Logger;
}

interface Store {
  name: string;
  write(write: ObjectWrite): Promise<StoredObject>;
}

const oss: Store = { name: 'Aliyun OSS', write: writeToOss };
const azure: Store = { name: 'Azure Blob', write: writeToAzure };
const s3: Store = { name: 'Cloudflare R2', write: writeToS3 };

/** Uploads files to the object store that the upload service names. */
export class StoreUploader extends AuthorizedUploader {
  constructor(
    baseURL: string,
    private readonly uploaderOptions: StoreUploaderOptions,
  ) {
    super(baseURL);
  }

  getToken(utoken: string, appName: string): Promise<UploadConfig> {
    return this.getConfigWithAuth(appName, { utoken });
  }

  getConfigWithAuth(appName: string, auth: UploadAuth): Promise<UploadConfig> {
    return this.service.getConfig(appName, auth);
  }

  async uploadWithAuth(
    appName: string,
    file: Blob,
    path: string,
    auth: UploadAuth,
    options?: UploadOptions,
  ): Promise<void> {
    let config: UploadConfig;
    try {
      config = await this.getConfigWithAuth(appName, auth);
    } catch (error) {
      options?.callback?.onError?.(error);
      return;
    }
    await this.uploadWithConfig(config, file, path, options);
  }

  async uploadWithConfig(
    config: UploadConfig,
    file: Blob,
    path: string,
    options?: UploadOptions,
  ): Promise<void> {
    const { ossType } = config;
    if (ossType === StoreType.OSS) await this.uploadToAliyun(config, file, path, options);
    else if (ossType === StoreType.AZURE) await this.uploadToAzure(config, file, path, options);
    else if (ossType === StoreType.S3) await this.uploadToCloudflare(config, file, path, options);
    else options?.callback?.onError?.(new Error(`unknown store type ${ossType}`));
  }

  uploadToAliyun(config: UploadConfig, file: Blob, path: string, options?: UploadOptions): Promise<void> {
    return this.writeTo(oss, config, file, path, options);
  }

  uploadToAzure(config: UploadConfig, file: Blob, path: string, options?: UploadOptions): Promise<void> {
    return this.writeTo(azure, config, file, path, options);
  }

  uploadToCloudflare(config: UploadConfig, file: Blob, path: string, options?: UploadOptions): Promise<void> {
    return this.writeTo(s3, config, file, path, options);
  }

  private async writeTo(
    store: Store,
    config: UploadConfig,
    file: Blob,
    path: string,
    options: UploadOptions = {},
  ): Promise<void> {
    const { addresses, checksSize, givesReadAddress, logger } = this.uploaderOptions;
    const { callback = {}, timeout } = options;
    const aborter = new AbortController();
    const { signal } = aborter;
    callback.AbortController?.(() => aborter.abort());
    const timeoutError = new TimeoutError(`timeout of ${timeout}ms exceeded`);
    const stopLimit = timeout ? startLimit(timeout, () => aborter.abort(timeoutError)) : undefined;
    let stored: StoredObject;
    try {
      // Without a host, the address of the uploaded file would be invalid, and its receiver couldn't notice.
      if (!config.host) throw new Error('the upload service names no public host');
      const onProgress = (percent: number) => callback.onProgress?.(percent);
      const place = { ...config, prefixDir: config.prefixDir ?? '' };
      stored = await store.write({ config: place, file, path, options, addresses, signal, onProgress });
      if (checksSize) await assertComplete(stored, file);
      signal.throwIfAborted();
    } catch (error) {
      const { name, message, code, requestId } = error as Error & { code?: number; requestId?: string };
      logger?.error(`${store.name} upload error:`, { name, message, code, requestId });
      callback.onError?.(error);
      return;
    } finally {
      stopLimit?.();
    }
    logger?.log('Upload completed:', stored.details);
    callback.onSuccess?.(stored.url, givesReadAddress ? stored.readAddress() : undefined);
  }
}

async function assertComplete(stored: StoredObject, file: Blob): Promise<void> {
  const size = await stored.readSize();
  if (size === undefined || size === file.size) return;
  throw new Error(`文件完整性校验失败: 期望 ${file.size} 字节, 实际 ${size} 字节`);
}

import { createAbortHandle } from '@/common/abort-handle';
import { AuthorizedUploader } from '@/common/cloud-upload/authorized-uploader';
import { contentTypeOf } from '@/common/cloud-upload/content-types';
import type { UploadOptions } from '@/common/cloud-upload/store';
import type { UploadAuth } from '@/common/cloud-upload/upload-service';
import { sendWithProgress } from '../channel/http-progress';
import { calculateChunkMD5 } from '../files/md5';

const TIMEOUT = 600_000;

/** Headers that a web view doesn't allow to be set. */
const FORBIDDEN_HEADERS = new Set([
  'accept-charset',
  'accept-encoding',
  'access-control-request-headers',
  'access-control-request-method',
  'connection',
  'content-length',
  'cookie',
  'cookie2',
  'date',
  'dnt',
  'expect',
  'host',
  'keep-alive',
  'origin',
  'referer',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
  'via',
]);

async function md5InBase64(file: Blob): Promise<string> {
  const digest = await calculateChunkMD5(file).catch(() => {
    throw new Error('Failed to read file');
  });
  return btoa(digest.replace(/../g, (byte) => String.fromCharCode(Number.parseInt(byte, 16))));
}

/** Sends files to addresses that the upload service has signed for them. */
export class PresignedUploader extends AuthorizedUploader {
  constructor(
    baseURL: string,
    private readonly send = sendWithProgress,
  ) {
    super(baseURL);
  }

  async uploadWithAuth(
    appName: string,
    file: Blob,
    path: string,
    auth: UploadAuth,
    options: UploadOptions = {},
  ): Promise<void> {
    const { callback = {} } = options;
    let url: string;
    try {
      url = await this.transfer(appName, file, path, auth, options);
    } catch (error) {
      callback.onError?.(error);
      return;
    }
    callback.onProgress?.(100);
    callback.onSuccess?.(url);
  }

  filterForbiddenHeaders(headers: Record<string, string>): Record<string, string> {
    const allowed = Object.entries(headers).filter(
      ([name]) => !FORBIDDEN_HEADERS.has(name.toLowerCase()) && !/^(proxy|sec)-/i.test(name),
    );
    return Object.fromEntries(allowed);
  }

  private async transfer(
    appName: string,
    file: Blob,
    savePath: string,
    auth: UploadAuth,
    { contentType, contentDisposition = '', contentEncoding = '', timeout, callback = {} }: UploadOptions,
  ): Promise<string> {
    const { signal, cancel } = createAbortHandle();
    callback.AbortController?.(cancel);
    callback.onProgress?.(0);
    callback.onProgress?.(5);
    const contentMd5 = await md5InBase64(file);
    callback.onProgress?.(10);
    const request = {
      fileKey: '',
      savePath,
      contentSize: file.size,
      contentType: contentType || contentTypeOf(file),
      contentDisposition,
      contentEncoding,
      contentMd5,
    };
    const [address] = await this.service.getAddresses(appName, auth, [request]);
    if (!address?.uploadUrl || !address.url) throw new Error('auth error');
    callback.onProgress?.(20);
    signal.throwIfAborted();
    const sending = {
      url: address.uploadUrl,
      method: address.method,
      headers: this.filterForbiddenHeaders(address.headers ?? {}),
      data: file,
      timeout: timeout || TIMEOUT,
      signal,
    };
    const { status } = await this.send(sending, {
      onUploadProgress: ({ progress }) => {
        if (progress !== undefined) callback.onProgress?.(Math.round(20 + progress * 80));
      },
    });
    if (status !== address.successStatus) throw new Error(`上传失败: ${status}`);
    return address.url;
  }
}

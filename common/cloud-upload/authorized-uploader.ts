import type { UploadOptions } from './store';
import { type UploadAuth, UploadService } from './upload-service';

/** The ways to start an upload. None of them throws or rejects: the result is passed to the callbacks. */
export abstract class AuthorizedUploader {
  protected readonly service: UploadService;

  /** Takes the address of the upload service. */
  constructor(baseURL: string) {
    this.service = new UploadService(baseURL);
  }

  abstract uploadWithAuth(
    appName: string,
    file: Blob,
    path: string,
    auth: UploadAuth,
    options?: UploadOptions,
  ): Promise<void>;

  upload(utoken: string, appName: string, file: Blob, path: string, options?: UploadOptions): Promise<void> {
    return this.uploadWithAuth(appName, file, path, { utoken }, options);
  }

  async uploadWithAppKey(
    appName: string,
    file: Blob,
    path: string,
    appKey: string,
    options?: UploadOptions,
  ): Promise<void> {
    let authToken: string;
    try {
      authToken = await this.service.getToken(appName, appKey);
    } catch (error) {
      options?.callback?.onError?.(error);
      return;
    }
    await this.uploadWithAuth(appName, file, path, { authToken }, options);
  }
}

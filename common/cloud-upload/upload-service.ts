import { HttpClient, type HttpRequest } from '../http-client';
import type { UploadConfig } from './store';

const TIMEOUT = 120_000;

/** The user's login, or a token for an app key. */
export type UploadAuth = { utoken: string } | { authToken: string };

export interface PresignedFile {
  fileKey: string;
  savePath: string;
  contentSize: number;
  contentType: string;
  contentDisposition: string;
  contentEncoding: string;
  /** In base64. */
  contentMd5: string;
}

export interface PresignedAddress {
  uploadUrl: string;
  method: string;
  /** Null if the store needs no headers. */
  headers: Record<string, string> | null;
  /** The HTTP status that means success. */
  successStatus: number;
  /** The public address. */
  url: string;
}

/** Asks the upload service where an application can store its files. */
export class UploadService {
  private readonly http: HttpClient;

  constructor(baseURL: string) {
    this.http = new HttpClient({ baseURL, timeout: TIMEOUT });
  }

  async getConfig(appName: string, auth: UploadAuth): Promise<UploadConfig> {
    const { ossConfig, ...credentials } = await this.ask<UploadConfig & { ossConfig: UploadConfig }>(
      { url: '/upload/v1/config', params: { appName }, headers: { ...auth } },
      true,
    );
    return { ...ossConfig, ...credentials };
  }

  getAddresses(appName: string, auth: UploadAuth, files: PresignedFile[]): Promise<PresignedAddress[]> {
    return this.ask({
      url: '/upload/v1/presigned',
      method: 'POST',
      data: { appName, files },
      headers: { ...auth },
    });
  }

  async getToken(appName: string, appKey: string): Promise<string> {
    const data = { appName, appKey };
    return (await this.ask<{ token: string }>({ url: '/upload/v1/app-token', method: 'POST', data })).token;
  }

  /** If `needsCode` is false, an answer without a code counts as successful. */
  private async ask<T>(request: HttpRequest, needsCode = false): Promise<T> {
    const { data: reply } = await this.http.send<{ code?: number; data: T }>(request);
    const { code = needsCode ? undefined : 0, data } = reply;
    if (code !== 0) throw new Error('auth error');
    return data;
  }
}

import { HttpClient, type HttpRequest } from '../http-client';
import type { UploadConfig } from './store';

const TIMEOUT = 120_000;

/** The user's own login, or a token that was given for an app key. */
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
  /** May come as null where the store needs none. */
  headers: Record<string, string> | null;
  /** The HTTP status that means success. */
  successStatus: number;
  /** The public address. */
  url: string;
}

/** Tells where an application may store its files. */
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

  /** Addresses and tokens may come without a code. */
  private async ask<T>(request: HttpRequest, needsCode = false): Promise<T> {
    const { data: reply } = await this.http.send<{ code?: number; data: T }>(request);
    const { code = needsCode ? undefined : 0, data } = reply;
    if (code !== 0) throw new Error('auth error');
    return data;
  }
}

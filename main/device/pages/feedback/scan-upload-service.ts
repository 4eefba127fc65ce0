import { envConfig } from '@/main/shell/environment/environment';
import { getRequest, REQUEST_SEVER } from '@/main/shell/http/service-clients';
import type { ScanUploadAnswer } from './scan-upload';

const storeId = () => localStorage.getItem('storeId') ?? '';

/** Asks for the state of an upload from another phone. Without a `uuid` a new one is created. */
export function queryScanUploadStatus(params: { uuid?: string; storeId: string }): Promise<ScanUploadAnswer> {
  return getRequest(REQUEST_SEVER.DEFAULT)({ url: '/v2/store/upload-log/status', params });
}

export const scanUploadService = {
  query: (uuid: string | undefined) => queryScanUploadStatus({ uuid, storeId: storeId() }),
  /** The page that the other phone opens. */
  addressOf: (uuid: string, limitCount: number) =>
    `${envConfig.v2_url}/v2/upload-log?shopId=${storeId()}&uuid=${uuid}&limitCount=${limitCount}`,
};

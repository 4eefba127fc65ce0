import { md5 } from '@noble/hashes/legacy.js';
import { toHex } from '@/common/bytes';
import { readFileUrl } from '@/main/bridge/local-server';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';

const logger = createLogger('[LocalResources]');

const phoneHost = localStorage.getItem('remote_device_ip') || 'localhost';

function getStoreFolder(storeId: string): string {
  return `threnwick/${storeId}`;
}

export function getOrderFolder(shopId: string | number, orderId: string | number): string {
  return `threnwick-order/shop_${shopId}/order_${orderId}`;
}

/** The address at which the page can load a file on the phone, given its full path. */
export function toFileUrl(path: string): string {
  return QoApi.fileHelper.isAndroid ? path : readFileUrl(path, phoneHost);
}

/** The address at which the page can load a file in the app data folder. */
export function toLocalFileUrl(path: string): string {
  const parts = [QoApi.fileHelper.homePath, path].map((part) => (part ?? '').replace(/^\/+|\/+$/g, ''));
  return toFileUrl(parts.filter(Boolean).join('/'));
}

/** The local copy of a store's file that was downloaded from `url`. */
export function getStoreResourceUrl(storeId: string, url: string): string {
  const name = toHex(md5(new TextEncoder().encode(url)));
  const extension = url.split('?')[0]!.split('.').pop();
  return toLocalFileUrl(`${getStoreFolder(storeId)}/${name}.${extension}`);
}

export interface VersionInfo {
  version: string;
  cleanCache: boolean;
}

let versionInfo: VersionInfo | undefined;
let buildVersion = '';

export async function getVersionInfo(): Promise<VersionInfo | undefined> {
  if (versionInfo) return versionInfo;
  try {
    const file = JSON.parse(await QoApi.fileHelper.readString('main/version.json'));
    versionInfo = {
      version: (await QoApi.app.getAppVersion()) as string,
      cleanCache: file.cleanCache || false,
    };
  } catch (error) {
    logger.error('读取版本信息失败 =====>', error);
  }
  return versionInfo;
}

export async function getAppBuildVersionCached(): Promise<string> {
  buildVersion ||= (await QoApi.app.getAppBuildVersion()) as string;
  return buildVersion;
}

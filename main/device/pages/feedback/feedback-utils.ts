/*
 * Gathers the small facts that reports and file names need: versions, dates, the cable address and
 * the kinds of files.
 */
import { uuid } from '@/common/ids';
import { QoApi } from '@/main/services/facade';
import { getAppBuildVersionCached, getVersionInfo } from '@/main/shell/app/local-resources';
import { onlineDeviceManager } from '../../app';
import { fileTypeMap, getFileName, isImageFile, isVideoFile } from './media-files';

const OCTET = /^\d{1,3}$/;

/** Small helpers for reports. */
export const feedbackUtils = {
  async getAppVersions(): Promise<string> {
    const version = (await getVersionInfo())?.version || '0.0.0';
    // A failing build lookup yields '0', as in v1.2.3(0), whereas a failing version lookup
    // rejects.
    const build = (await getAppBuildVersionCached().catch(() => '')) || '0';
    return `v${version}(${build})`;
  },
  getFileName,
  generateUUID: uuid,
  isImageFile,
  isVideoFile,
  fileTypeMap,
  /** In the user's time zone, as YYYY-MM-DD. */
  getCurrentDate(): string {
    const now = new Date();
    // getMonth counts from 0, so January becomes 01.
    const parts = [now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'));
    return [now.getFullYear(), ...parts].join('-');
  },
  getCurrentTimestamp: () => Date.now(),
  isValidIPv4(text = ''): boolean {
    const octets = text.split('.');
    // The pattern also rejects empty parts, which Number would read as 0: "1..2.3" is invalid.
    return octets.length === 4 && octets.every((octet) => OCTET.test(octet) && Number(octet) <= 255);
  },
  getUsbDeviceIp: () => onlineDeviceManager.usbIp,
  isAndroid: () => QoApi.fileHelper.isAndroid,
};

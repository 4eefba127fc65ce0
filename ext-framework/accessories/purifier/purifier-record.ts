import type { DeviceInfo } from '../../contract/device-info';
import type { PurifierRecord } from '../accessory-service';
import { PURIFIER_INFO_KEY } from '../accessory-timing';

// The purifier as pages and native screens know it: one field of the device's information.

interface InformedExt {
  readonly deviceInfo: DeviceInfo;
  updateDeviceInfo(fields: DeviceInfo): void;
}

export function purifierOf({
  deviceInfo,
}: Pick<InformedExt, 'deviceInfo'>): PurifierRecord | null | undefined {
  return deviceInfo[PURIFIER_INFO_KEY];
}

export function mergePurifierInfo(ext: InformedExt, fields: PurifierRecord): PurifierRecord {
  const purifier = { ...purifierOf(ext), ...fields };
  ext.updateDeviceInfo({ [PURIFIER_INFO_KEY]: purifier });
  return purifier;
}

export function clearPurifierInfo(ext: InformedExt): void {
  ext.updateDeviceInfo({ [PURIFIER_INFO_KEY]: null });
}

import type { DeviceInfo } from '../../contract/device-info';
import type { PurifierRecord } from '../accessory-service';

// The field of the device information that holds the purifier's record.

export const PURIFIER_INFO_KEY = 'PURIFIER_INFO_KEY';

/** Fields of the device information that the list of connected accessories fills. */
export const ACCESSORY_INFO_KEYS = [PURIFIER_INFO_KEY];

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

import { isSafePathPart } from '@/common/ids';
import type { DeviceInfo } from '../../contract/device-info';

const UNKNOWN = 'snCode';

/** The folder for the phone's files about one machine, relative to the app data folder. */
export function machineFolder({ id, deviceInfo }: { id: string; deviceInfo: DeviceInfo }): string {
  // The serial number comes from the machine, so it must not lead to another folder.
  const sn = String(deviceInfo.snCode || UNKNOWN);
  return `${id}/${isSafePathPart(sn) ? sn : UNKNOWN}`;
}

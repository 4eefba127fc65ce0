import { isSafePathPart } from '@/common/ids';
import type { DeviceInfo } from '../../contract/device-info';

const UNKNOWN = 'snCode';

/** What the phone keeps for one machine, relative to the app data folder. */
export function machineFolder({ id, deviceInfo }: { id: string; deviceInfo: DeviceInfo }): string {
  // The machine tells its serial number, and it must not lead out of the folder.
  const sn = String(deviceInfo.snCode || UNKNOWN);
  return `${id}/${isSafePathPart(sn) ? sn : UNKNOWN}`;
}

import { canonicalExtId } from '@/common/instance-id';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { wholeVersion } from '@/ext-framework/contract/firmware';

/** What machines answer when they are asked who they are. */
export interface ReportedInfo {
  deviceName?: string;
  mac?: string;
  ip?: Record<string, string>;
  sn?: string;
  machineType?: string;
  machineSubType?: string;
  laserPower?: DeviceInfo['power'];
  firmware?: Record<string, string> | null;
  deviceCode?: string;
}

export const firmwareVersion = ({ firmware }: ReportedInfo) => (firmware ? wholeVersion(firmware) : '');

/** The info record of a machine. `known` holds the fields that the two protocols tell differently. */
export function toDeviceInfo(
  info: ReportedInfo,
  known: Pick<DeviceInfo, 'extId' | 'version' | 'ip' | 'machineType'>,
): DeviceInfo {
  const { deviceCode = '', deviceName = '', sn = '', mac = '', laserPower, machineSubType = '' } = info;
  return {
    ...known,
    extId: canonicalExtId(known.extId),
    deviceCode,
    name: deviceName,
    snCode: sn,
    sn,
    power: laserPower || 0,
    mac,
    machineSubType,
  };
}

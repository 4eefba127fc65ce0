import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceItem } from '../list/device-item';

/** What the list knows of a machine before the machine itself has told anything. */
export function buildInitialDeviceInfo({
  deviceInfo,
  deviceCode,
  deviceName,
  ip,
  sn,
}: DeviceItem): DeviceInfo {
  const info = deviceInfo ?? {};
  return {
    extId: info.extId ?? deviceCode ?? '',
    deviceCode: info.deviceCode ?? deviceCode ?? '',
    name: info.name ?? deviceName ?? '',
    version: info.version ?? '',
    ip: info.ip ?? ip ?? '',
    snCode: info.snCode ?? sn ?? '',
    sn: info.sn ?? sn ?? '',
    power: info.power ?? 0,
    mac: info.mac ?? '',
    machineType: info.machineType ?? '',
    machineSubType: info.machineSubType ?? '',
  };
}

import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import { coverOf } from '../assets/device-assets';
import type { DeviceItem } from './device-item';

/** A JSON list of machines for development: records with an `id`, an `ip` and optional other fields. */
const MOCK_DEVICES_STORAGE_KEY = 'mock_devices';

const logger = createLogger('[MockDevices]');

type MockDevice = Partial<DeviceItem> & { id: string; ip: string };

function readEntries(): MockDevice[] {
  try {
    const entries: unknown = JSON.parse(localStorage.getItem(MOCK_DEVICES_STORAGE_KEY) || '[]');
    return (entries as MockDevice[]).filter(({ id }) => id);
  } catch (error) {
    // A broken entry must not keep the user's own machines from being listed.
    logger.error('[扫描] mock_devices 无法读取', error);
    return [];
  }
}

/** The machines that a developer has entered by hand. */
export function readMockDevices(): DeviceItem[] {
  return readEntries().map((entry) => ({
    domain: entry.ip,
    deviceCode: '',
    deviceName: entry.id,
    sn: '',
    isOnline: false,
    isBind: false,
    deviceImage: coverOf(entry.deviceCode),
    ...entry,
    isMockDevice: true,
  }));
}

/** Asks the machine itself for the data that its entry lacks. */
export async function completeMockDevice(
  row: DeviceItem,
  getDeviceInfo: (address: string) => Promise<DeviceInfo | undefined>,
): Promise<void> {
  if (row.deviceCode || !row.ip) return;
  try {
    const { extId, name, sn } = (await getDeviceInfo(row.ip)) ?? {};
    if (!extId) return;
    row.deviceCode = extId;
    row.deviceImage = coverOf(extId);
    if (name) row.deviceName = name;
    if (sn) row.sn = sn;
    logger.log('[扫描] mock 设备机型码补全', { ip: row.ip, deviceCode: extId });
  } catch (error) {
    logger.error('[扫描] mock 设备机型码补全失败', row.ip, error);
  }
}

import type { Translate } from '../../contract/app-context';
import type { DeviceException } from '../../contract/device-exception';
import type { DeviceInfo } from '../../contract/device-info';
import type { AlarmLevel, DeviceAlarm } from '../../contract/ext-messages';

/** Devices spell the level in several ways; one that is not known counts as an error. */
export function toAlarmLevel(level: unknown): AlarmLevel {
  switch (String(level).toLowerCase()) {
    case 'warnning':
    case 'warning':
      return 'warning';
    case 'fatal':
      return 'fatal';
    default:
      return 'error';
  }
}

/** The payload of "ext:device:alarm" for an error that a device reported. */
export function toDeviceAlarm(
  error: Partial<DeviceException>,
  { extId, deviceInfo, t }: { extId: string; deviceInfo: DeviceInfo; t: Translate },
): DeviceAlarm {
  const translated = (field: 'title' | 'content') => (error.msg ? t(`${error.msg}.${field}`) : '');
  return {
    deviceId: String(deviceInfo.id || deviceInfo.deviceId || ''),
    deviceCode: extId,
    deviceName: String(deviceInfo.name || deviceInfo.deviceName || ''),
    title: error.title || translated('title'),
    message: error.content || translated('content'),
    level: toAlarmLevel(error.level),
    ignore: error.canBeIgnored ?? false,
    code: error.code ?? '',
    cola: error.cola,
    useNativeI18n: error.useNativeI18n ?? false,
    originData: { errorInfo: error },
  };
}

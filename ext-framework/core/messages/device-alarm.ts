import type { Translate } from '../../contract/app-context';
import type { DeviceException } from '../../contract/device-exception';
import type { DeviceInfo } from '../../contract/device-info';
import type { AlarmLevel, DeviceAlarm } from '../../contract/ext-messages';

/** Devices spell the level in several ways. Unknown ones count as errors. */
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

/** The text of an alarm may have several message keys, one on each line. */
export function translateLines(text: string, t: Translate): string {
  return text
    .split('\n')
    .map((line) => line && t(line))
    .join('\n');
}

interface NamedDevice {
  readonly deviceInfo: DeviceInfo;
  readonly shownName?: string;
}

/** The device that a message is about. */
export function nameOf({ deviceInfo, shownName }: NamedDevice): Pick<DeviceAlarm, 'deviceId' | 'deviceName'> {
  return {
    deviceId: String(deviceInfo.id || deviceInfo.deviceId || ''),
    deviceName: String(shownName || deviceInfo.name || deviceInfo.deviceName || ''),
  };
}

/** The payload of "ext:device:alarm" for an error that a device reported. */
export function toDeviceAlarm(
  error: Partial<DeviceException>,
  ext: NamedDevice & { readonly id: string; readonly formatMsg: Translate },
): DeviceAlarm {
  const { formatMsg: t } = ext;
  const { useNativeI18n = false } = error;
  // Native screens with texts of their own need the message keys.
  const textOf = (field: 'title' | 'content') => {
    const own = error[field];
    if (own) return useNativeI18n ? own : translateLines(own, t);
    return error.msg ? t(`${error.msg}.${field}`) : '';
  };
  return {
    ...nameOf(ext),
    deviceCode: ext.id,
    title: textOf('title'),
    message: textOf('content'),
    level: toAlarmLevel(error.level),
    ignore: error.canBeIgnored ?? false,
    code: error.code ?? '',
    cola: error.cola,
    useNativeI18n,
    originData: { errorInfo: error },
  };
}

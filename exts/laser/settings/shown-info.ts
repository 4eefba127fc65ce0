import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** Addresses under which a machine is reached by cable. */
const WIRED = ['172.25.4.1', '201.234.4.1', '127.0.0.1', '172.25.3.1', '201.234.3.1'];

/** The first firmware with a flame alarm. Newer versions are no plain numbers, and a version may be unreadable. */
const FLAME_ALARM_VERSION = 16;

type Laser = Pick<SabloMaxDevice, 'deviceInfo' | 'config'>;

/** The type and power of each laser; undefined if the machine has not recognised them. */
export function modelLine({ deviceInfo, config }: Laser): string | undefined {
  const power = [deviceInfo.power ?? []].flat();
  const types = deviceInfo.laserType;
  if (!Array.isArray(types) || types.length === 0 || power.length === 0) return undefined;
  if (power.some((watts) => typeof watts !== 'number' || !(watts > 0))) return undefined;
  const aliases = config.laserTypeAlias;
  const lasers = power.map((watts, index) => `${aliases[String(types[index])] ?? ''}-${watts}W`);
  if (config.isSecondLaserFirst && lasers.length > 1) lasers.unshift(...lasers.splice(1, 1));
  return lasers.join(' / ');
}

export function ipLine({ ip }: LaserInfo): string {
  return ip && ip !== '0.0.0.0' ? ip : 'device.common.not_configured';
}

export const isWired = ({ connectIdentity = '', usbIp }: LaserInfo) =>
  connectIdentity !== '' && (connectIdentity === usbIp || WIRED.includes(connectIdentity));

export const hasFlameAlarm = ({ version }: LaserInfo) =>
  !(Number(version || Number.NaN) < FLAME_ALARM_VERSION);

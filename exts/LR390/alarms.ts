import type { DeviceException } from '@/ext-framework/contract/device-exception';
import { pictures } from './pictures';

const helpOnly = { canBeIgnored: false, canBeIgnoredHref: true };

/** The alarms of the UV laser, by the flag that a report of the machine sets. Reports and checks raise them. */
export const uvLaserErrors = {
  uvLaserTempHigh: {
    code: 'LASER_HEAD',
    identity: 'LASER_HEAD_HOT',
    title: 't7k_uv_laser_overtemperature',
    content: 't7k_wait_until_device',
    img: pictures.uvLaserTempHighImg,
    ...helpOnly,
  },
  uvLaserAbnormality: {
    code: 'LASER_HEAD',
    title: 't7k_uv_laser_error',
    content: 't7k_please_try_restarting',
    img: pictures.uvLaserErrorImg,
    ...helpOnly,
  },
  boardFanInstall: { code: 'BOARD_FAN_INSTALL', msg: 'device.error.board_fan', ...helpOnly },
} satisfies Record<string, DeviceException>;

export type UvLaserError = keyof typeof uvLaserErrors;

/** Only a hint: the job is sent all the same. */
export const smokingFanMissing: DeviceException = {
  code: 'SMOKING_FAN',
  title: 't7k_exhaust_fan_installation',
  content: 't7k_processing_please_install',
  img: pictures.smokingFanErrorImg,
  canBeIgnored: false,
};

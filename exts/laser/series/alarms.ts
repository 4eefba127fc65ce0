import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** A flame alarm, with the fields that the machine's reports add. */
export interface FireAlarm extends DeviceException {
  cola?: unknown;
  isProcessAutoStopped?: boolean;
}

const helpOnly = { canBeIgnored: false, canBeIgnoredHref: true };

/** Alarms that reports and checks raise. The firmware has the names of the two axes' drivers mixed up. */
export function deviceErrorDescriptors({ res, config }: Pick<SabloMaxDevice, 'res' | 'config'>) {
  return {
    zAxisAbnormality: {
      code: 'MOTOR_DRIVER',
      msg: 'device.error.z_axis_abnormality',
      img: res.zAxisErrorImg,
      ...helpOnly,
    },
    uAxisAbnormality: {
      code: 'MOTOR_ALL',
      msg: 'device.error.u_axis_abnormality',
      img: res.uAxisErrorImg,
      ...helpOnly,
    },
    redLaserOverheated: {
      code: 'LASER_HEAD_OVER_HEATED',
      msg: 'device.error.red_laser_abnormality',
      img: res.redLaserErrorImg,
      ...helpOnly,
    },
    boardFan: { code: 'BOARD_FAN', msg: 'device.error.board_fan', ...helpOnly },
    fire: {
      code: 'FIRE_RECOGNITION',
      msg: 'device.error.err_flame_check',
      img: res.fireErrorImg,
      canBeIgnored: true,
      toMessageCenter: true,
      important: true,
      type: 'fire',
      faqUrl: config.supportUrls.fire,
      // A flame is already counted where its report arrives, with its level.
      receiveHandler() {},
    },
  } satisfies Record<string, DeviceException>;
}

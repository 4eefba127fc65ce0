/*
 * Says how lasers of this series answer the reports of the machine, as a map from level to module
 * to type. A handler updates the device's state and may return an alarm; whoever looked it up
 * decides whether to raise it. Some handlers also set a flag in errorStatus, which lasts beyond
 * the report. The functions for camera values, head height and cancelled measurements stand apart
 * from the map, so that other channels and models can use them as well.
 */
import { AccessoryBoard } from '@/ext-framework/accessories/purifier/purifier-watch';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import type { DeviceReport, ReportHandler, ReportMap } from '@/ext-framework/core/reports/report-map';
import { OTHER_VIEW } from '../camera/camera-lights';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { handleFlameDetected } from '../flames/flame-report';
import { deviceErrorDescriptors } from '../series/alarms';
import { onLongPress, onPressDown, onPressUp, onShortPress } from './button-reports';
import { fieldsOf, numberOf } from './report-fields';

/** Boards by the ids that the firmware gives them. */
const MOTION_BOARDS: readonly unknown[] = ['MOTION_CTRL_XY', 'MOTION_CTRL_ZU'];

/** The camera reports other values, too, which are not needed. */
export function takeCameraValue(ext: SabloMaxDevice, { info }: DeviceReport): undefined {
  // A missing or null offset leaves the known one alone, while 0 is taken as a real offset.
  const globalOffsetZ = numberOf(fieldsOf(info).globalOffsetZ);
  if (globalOffsetZ !== undefined) ext.updateDeviceInfo({ globalOffsetZ });
}

type HeightTold = Pick<SabloMaxDevice, 'config' | 'emitExtMsg' | 'updateDeviceInfo'>;

/** Takes the height of the head, in mm from the zero of the axis, and tells it to the native screens. */
export function takeHeight(ext: HeightTold, z: number, decimals = 1): void {
  const unit = 10 ** decimals;
  // With a PLANE_LOW_LIMIT of 8 and one decimal, a z of 10.26 gives 2.26, then 22.6, rounded 23,
  // and so 2.3. A head below the plane, say at 3, gives 0 instead of -5.
  const thickness = Math.max(0, Math.round((z - ext.config.PLANE_LOW_LIMIT) * unit) / unit);
  ext.updateDeviceInfo({ thickness });
  // The native side gets z as it was reported, next to the rounded thickness.
  ext.emitExtMsg('ext:laserHead:z', { z, thickness });
}

/** The report says nothing about a job or frame that has begun since. */
export function onMeasureCancelled(ext: SabloMaxDevice): undefined {
  if (!ext.isInProcessing) ext.updateDeviceInfo({ currentStatus: 'IDLE' });
}

/**
 * Fatal and error reports share this handler. A level that is no number, such as 'high', counts as
 * 2, the graver one.
 */
const graveFlame: ReportHandler<SabloMaxDevice> = (ext, { info }) =>
  handleFlameDetected(ext, { level: numberOf(fieldsOf(info).level) ?? 2, force: true });

/** What the machines of the series report, beside their work. */
export const laserReports: ReportMap<SabloMaxDevice> = {
  fatal: { FIRE_RECOGNITION: { FIND_EXCEPTION: graveFlame } },

  error: {
    FIRE_RECOGNITION: { FIND_EXCEPTION: graveFlame },
    MOTOR_DRIVER: {
      // The firmware's MOTOR_DRIVER stands for the U axis here and its MOTOR_ALL for the Z axis.
      // The flag is set before the alarm is returned, so it stays even if the caller raises
      // nothing.
      ELEMENT_ABNORMAL(ext) {
        ext.errorStatus.uAxisAbnormality = true;
        return deviceErrorDescriptors(ext).uAxisAbnormality;
      },
    },
    MOTOR_ALL: {
      ELEMENT_ABNORMAL(ext) {
        ext.errorStatus.zAxisAbnormality = true;
        return deviceErrorDescriptors(ext).zAxisAbnormality;
      },
    },
    BOARDS: {
      // Any other board that is not found gives undefined, hence no alarm.
      ELEMENT_NOT_FOUND: (_, { info }) =>
        MOTION_BOARDS.includes(info)
          ? {
              code: 'BOARDS',
              msg: 'device.error.communication_abnormality',
              canBeIgnored: false,
              canBeIgnoredHref: true,
            }
          : undefined,
    },
  },

  warning: {
    CAMERA: { OPERATION_FAILED: cameraAlarm },
    FIRE_RECOGNITION: {
      // A possible flame goes in with level 1 and without force, so the state of the machine can
      // still decide whether it is told. The info is passed on because it may carry more, such as
      // cola.
      FIND_EXCEPTION: (ext, { info }) => handleFlameDetected(ext, { level: 1, info }),
    },
    GYRO_SENSOR: {
      MACHINE_TILTED: ({ config }) => ({
        code: 'GYRO_SENSOR',
        msg: 'device.error.err_moving_check',
        canBeIgnored: false,
        faqUrl: config.supportUrls.moveStop,
      }),
    },
    BOARD_FAN: {
      VALUE_WARNING(ext) {
        ext.errorStatus.boardFan = true;
        return deviceErrorDescriptors(ext).boardFan;
      },
    },
  },

  notice: {
    CAMERA: {
      VALUE_CHANGE: takeCameraValue,
    },
    FILL_LIGHT: {
      VALUE_CHANGE(ext, { info }) {
        // A run has changed the light for a while. Afterwards it is set back to the user's value, which is the one known
        // here.
        if (ext.runs.isUnderWay(OTHER_VIEW) || ext.runs.owes('bedView')) return;
        // With one light the info is the brightness itself, so 138 is shown as 51. With two it is
        // a record with front and back.
        if (ext.config.fillLightNumber === 1) {
          ext.updateDeviceInfo({ fillLight: ext.utils.convertingLight(info, true) || 0 });
          return;
        }
        const { front, back } = fieldsOf(info);
        const [frontLight, backLight] = [front, back].map(numberOf);
        // A light that is not in the report has not changed.
        const changed = {
          ...(frontLight !== undefined && { fillLightBrightFront: frontLight }),
          ...(backLight !== undefined && { fillLightBrightBack: backLight }),
        };
        // The values in changed are still raw; this call turns them into what is shown, for
        // example 255 into 100.
        ext.updateDeviceInfo(ext.utils.convertLightFromeConfig(changed));
      },
    },
    MACHINE_LOCK: (ext, { type }) => {
      // Read before the update, so that it tells whether a job was running when the key was
      // turned.
      const wasWorking = ext.isInProcessing;
      const isLocked = type === 'CLOSE';
      ext.updateDeviceInfo({ UsbKeyLockStatus: isLocked });
      if (!wasWorking) return;
      // For this subtype a turn of the key in either direction cancels the job, and no alarm is
      // returned. The handler can't wait for the cancelling, so a failure is caught here and the
      // user is warned that the machine may not have stopped.
      if (ext.subType === '004') {
        ext.delivery.cancel().catch((error) => {
          ext.logError('cancel at the key switch failed', error);
          warnNotStopped(ext);
        });
        return;
      }
      // Locking in the middle of a job changes only the flag. The alarm is for the opened lock.
      if (isLocked) return;
      return {
        code: 'MACHINE_LOCK',
        msg: 'device.error.err_key_lock',
        canBeIgnored: false,
        faqUrl: ext.config.supportUrls.usb,
      };
    },
    GAP: (ext, { type }) => {
      ext.updateDeviceInfo({ gapClose: type === 'CLOSE' });
    },
    BOARDS: (ext, { type, info }) => {
      // Reports about other boards are ignored. For the purifier, every type but CONNECT means
      // that it is gone.
      if (info === AccessoryBoard.PURIFIER) ext.updateDeviceInfo({ purifierExist: type === 'CONNECT' });
    },
    LASER_HEAD: {
      MODE_CHANGE(ext, { info }) {
        // The plain subtraction 10.1 - 8 gives 2.0999999999999996; three decimals make it 2.1 and
        // still keep a real 2.25.
        const z = numberOf(fieldsOf(info).z);
        // Rounded only to remove the noise of the subtraction.
        if (z !== undefined) takeHeight(ext, z, 3);
        // Sent even if the report has no usable z, since listeners get the whole info.
        ext.emit('LASER_HEAD_MODE_CHANGE', { info });
      },
    },
    BUTTON: {
      SHOERT_PRESS: onShortPress,
      LONG_PRESS: onLongPress,
      PRESS_DOWN: onPressDown,
      PRESS_UP: onPressUp,
    },
  },
};

/**
 * The picture belongs to the resources of the device at hand, so the alarm is built on each call.
 */
export function cameraAlarm({ res }: SabloMaxDevice) {
  return {
    code: 'CAMERA',
    msg: 'device.error.camera_abnormality',
    img: res.cameraWarningImg,
    canBeIgnored: false,
    canBeIgnoredHref: true,
  };
}

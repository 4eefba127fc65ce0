import { isRecord } from '@/common/records';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { pageTextOf, showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import { borrowed } from '@/ext-framework/core/runs/borrowed';
import { waitingMarks } from '@/ext-framework/processing/delivery/waiting-marks';
import type { LaserOffsets } from '../calibration/calibration-record';
import type { BedView } from '../camera/camera-lights';
import type { LaserWith } from '../device/laser-with';
import { isFlameAlarmWanted } from '../flames/flame-alarm';

/** The longest time of a focus or a move of the head, in ms. */
const FOCUS_MS = 120_000;
/** A frame is repeated until somebody stops it. After this time, in ms, its user has surely finished. */
const FRAME_MS = 600_000;

export type BorrowableLaser = LaserWith<
  | 'camera'
  | 'control'
  | 'delivery'
  | 'deviceSettings'
  | 'frame'
  | 'isHeadAtJob'
  | 'isInGrave'
  | 'isVisited'
  | 'utils'
>;

/** Whether the value differs from zero and "off", which also count when the machine tells nothing. */
const isSet = (value: unknown) => Boolean(isRecord(value) ? Object.values(value).some(Boolean) : value);

/**
 * The settings that the runs of a laser change for a while. If the name is that of a machine's setting, it is the same in
 * the machine's table.
 */
export function laserStates(ext: BorrowableLaser) {
  const settings = async () => (await ext.apis!.getConfigs!<LaserInfo | undefined>()) ?? {};
  /** Fails if a setting is missing that was known before: restoring the missing value would delete it. */
  const settingsWith = async (...names: (keyof LaserInfo)[]) => {
    const told = await settings();
    const isLost = (name: keyof LaserInfo) => (told[name] ?? null) === null && isSet(ext.deviceInfo[name]);
    if (names.some(isLost)) raiseCommonError(CommonError.OPERATION_FAIL);
    return told;
  };
  const store = async (kv: LaserInfo) => {
    const isTaken = await ext.deviceSettings.updateDeviceConfigKV(kv, { isBorrowed: true });
    if (!isTaken) raiseCommonError(CommonError.OPERATION_FAIL);
  };
  const status = async (): Promise<LaserInfo> => {
    const { getRunningStatus, deviceInfo } = ext.apis!;
    return (await (getRunningStatus ?? deviceInfo)<LaserInfo | undefined>()) ?? {};
  };
  const offsets = async (): Promise<LaserOffsets> => {
    const isUv = ext.config.laserType.includes('UV');
    const told = await settingsWith(isUv ? 'laserOffsetUv' : 'laserOffsetRed', 'laserOffsetBlue');
    const { laserOffsetUv, laserOffsetRed, laserOffsetBlue } = told;
    const { x: blueX = 0, y: blueY = 0 } = laserOffsetBlue ?? {};
    if (isUv) {
      const { x: redX = 0, y: redY = 0 } = laserOffsetUv ?? {};
      return { redX, redY, blueX, blueY };
    }
    // The machine reports the red laser's x offset with the opposite sign.
    const { x = 0, y: redY = 0 } = laserOffsetRed ?? {};
    return { redX: 0 - x, redY, blueX, blueY };
  };

  /** The native warning is shown only once: the attempt is repeated, and the native screens have no message that stays. */
  let isToldOff = false;
  const sayAlarmIsOff = () => {
    const text = 'device.lr320.flame_alarm_still_off';
    const contentI18nKey = pageTextOf(ext, text);
    ext.showMessage({ key: text, contentI18nKey, type: 'error', options: { uniqueId: text } });
    if (!isToldOff) showNativeWarning(ext, text);
    isToldOff = true;
  };

  const fillLight = ext.config.fillLightNumber === 1 ? 'fillLightBrightness' : 'fillLightBrightBack';

  // Marks of another phone have to show where the lights hit without offsets. This phone's marks, if they still wait for the
  // machine's button, are left from a calibration that was given up. And a waiting job needs its offsets.
  const areOthersMarks = () =>
    !ext.delivery.taskAtWork && !ext.runs.isUnderWay() && !ext.runs.owes('calibrationMarks');
  const isNeeded = () =>
    ext.isInGrave && (ext.deviceInfo.currentStatus !== 'BEFORE_START' || areOthersMarks());
  const offsetTraits = { isNeeded, isFixedInJobs: true, isToldLate: true };

  return {
    /** The marks of a calibration would set off this alarm. At any other time it is on, unless the user doesn't want it. */
    flameAlarm: borrowed<boolean>({
      name: 'flameAlarm',
      isToldLate: true,
      isUrgent: true,
      async former() {
        if (isFlameAlarmWanted(ext)) return true;
        // Another phone may have switched it on meanwhile.
        const { flameAlarm = true } = await settings().catch((): LaserInfo => ({}));
        return Boolean(flameAlarm);
      },
      current: async () => (await settings()).flameAlarm,
      async write(flameAlarm) {
        try {
          await store({ flameAlarm });
          isToldOff = false;
        } catch (error) {
          if (flameAlarm && !ext.isVisited) sayAlarmIsOff();
          throw error;
        }
      },
    }),
    /** The offsets that correct where the lights hit. */
    laserOffsets: borrowed<LaserOffsets>({
      name: 'laserOffsets',
      ...offsetTraits,
      former: offsets,
      current: offsets,
      write: (value) => ext.control.setLaserOffset(value),
    }),
    /** Whether the lights were aligned. If not, every phone that connects asks its user to do it. */
    secondOffsetFlag: borrowed<boolean | undefined>({
      name: 'secondOffsetFlag',
      ...offsetTraits,
      former: async () => (await settingsWith('secondOffsetFlag')).secondOffsetFlag,
      current: async () => (await settings()).secondOffsetFlag,
      write: (secondOffsetFlag) => store({ secondOffsetFlag }),
    }),
    /** The zero of the height. */
    globalOffsetZ: borrowed<number | undefined>({
      name: 'globalOffsetZ',
      ...offsetTraits,
      former: async () => (await settingsWith('globalOffsetZ')).globalOffsetZ,
      current: async () => (await settings()).globalOffsetZ,
      write: (globalOffsetZ) => store({ globalOffsetZ }),
    }),
    /** The machine's mode for focusing, in which it refuses everything else. */
    focusMode: borrowed<string>({
      name: 'focusMode',
      longestMs: FOCUS_MS,
      former: () => 'P_IDLE',
      async current() {
        const { currentStatus } = await status();
        return currentStatus && (currentStatus === 'AUTOFOCUS' ? 'P_AUTOFOCUS' : 'P_IDLE');
      },
      async write(mode) {
        if (mode !== 'P_IDLE' && ext.isHeadAtJob) raiseCommonError(CommonError.BUSY);
        await ext.control.changeMode(mode);
      },
    }),
    /** The frame of a calibration. Its program begins it, so nothing has to be sent here for that. */
    calibrationFrame: borrowed<boolean>({
      name: 'calibrationFrame',
      longestMs: FRAME_MS,
      isNeeded: () => ext.isInGrave,
      former: () => false,
      async current() {
        const { currentStatus } = await status();
        return currentStatus ? currentStatus === 'FRAME_WORKING' : undefined;
      },
      // Only ends the frame: whatever else the machine does goes on.
      write: async (isOn) => isOn || ext.frame.abandon(),
    }),
    calibrationMarks: waitingMarks(ext, async () => {
      const { currentStatus } = await status();
      if (!currentStatus) raiseCommonError(CommonError.OPERATION_FAIL);
      return currentStatus === 'BEFORE_START' && !(await settings()).taskId;
    }),
    /** The light of the blue laser for measuring. With that power it would burn where it stands still. */
    blueLaser: borrowed<number>({
      name: 'blueLaser',
      isDangerous: true,
      former: () => 0,
      write: (power) => ext.control.setBlueLaserHeadPower(power),
    }),
    /** The light for photos of the material, in percent. The machine stores it. */
    fillLight: borrowed<number | undefined>({
      name: fillLight,
      isToldLate: true,
      former: async () => (await settingsWith(fillLight)).fillLight,
      current: async () => (await settings()).fillLight,
      async write(percent) {
        // The machine has told no brightness before.
        if (percent === undefined) return;
        await store({ [fillLight]: ext.utils.convertingLight(percent) });
        await ext.camera.turnLightAction(percent, 'fillLightBrightBack');
      },
    }),
    /** The machine doesn't tell its lights, so they are restored from the user's settings. */
    bedView: borrowed<BedView>({
      name: 'bedView',
      isNeeded: () => ext.isInProcessing || ext.deviceInfo.currentStatus === 'AUTOFOCUS',
      former: () => 'user',
      write: (view) => ext.camera.showBed(view),
    }),
  };
}

export type LaserStates = ReturnType<typeof laserStates>;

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

/** No focus and no move of the head takes longer, in ms. */
const FOCUS_MS = 120_000;
/** A frame goes round until somebody stops it; who sees to his material is back sooner. */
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

/** Neither zero nor off, which an app also takes for granted. */
const isSet = (value: unknown) => Boolean(isRecord(value) ? Object.values(value).some(Boolean) : value);

/** What the runs of a laser change for their own time. Names that are settings of the machine are those of its table. */
export function laserStates(ext: BorrowableLaser) {
  const settings = async () => (await ext.apis!.getConfigs!<LaserInfo | undefined>()) ?? {};
  /** Fails without one that the machine has told before: whatever came back in its place would wipe it out. */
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
    // As it is read, the red one's first axis points the other way.
    const { x = 0, y: redY = 0 } = laserOffsetRed ?? {};
    return { redX: 0 - x, redY, blueX, blueY };
  };

  /** It is tried again and again, and the native screens have no message that only stays. */
  let isToldOff = false;
  const sayAlarmIsOff = () => {
    const text = 'device.lr320.flame_alarm_still_off';
    const contentI18nKey = pageTextOf(ext, text);
    ext.showMessage({ key: text, contentI18nKey, type: 'error', options: { uniqueId: text } });
    if (!isToldOff) showNativeWarning(ext, text);
    isToldOff = true;
  };

  const fillLight = ext.config.fillLightNumber === 1 ? 'fillLightBrightness' : 'fillLightBrightBack';

  // Own marks that only wait for the machine's button belong to a calibration that has been given up. Those of another phone
  // are to show where the lights hit by themselves, while a job that waits needs the offsets.
  const areOthersMarks = () =>
    !ext.delivery.taskAtWork && !ext.runs.isUnderWay() && !ext.runs.owes('calibrationMarks');
  const isNeeded = () =>
    ext.isInGrave && (ext.deviceInfo.currentStatus !== 'BEFORE_START' || areOthersMarks());
  const offsetTraits = { isNeeded, isFixedInJobs: true, isToldLate: true };

  return {
    /** The marks of a calibration would set it off. Nobody burns without it, unless the user wants that. */
    flameAlarm: borrowed<boolean>({
      name: 'flameAlarm',
      isToldLate: true,
      isUrgent: true,
      async former() {
        if (isFlameAlarmWanted(ext)) return true;
        // Another phone may have switched it on since.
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
    /** Where the lights hit. */
    laserOffsets: borrowed<LaserOffsets>({
      name: 'laserOffsets',
      ...offsetTraits,
      former: offsets,
      current: offsets,
      write: (value) => ext.control.setLaserOffset(value),
    }),
    /** Whether they have been aligned: whoever connects meanwhile is asked to do it. */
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
    /** While it focuses, a laser refuses everything else. */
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
    /** The frame of a calibration; its program begins it. */
    calibrationFrame: borrowed<boolean>({
      name: 'calibrationFrame',
      longestMs: FRAME_MS,
      isNeeded: () => ext.isInGrave,
      former: () => false,
      async current() {
        const { currentStatus } = await status();
        return currentStatus ? currentStatus === 'FRAME_WORKING' : undefined;
      },
      // Whatever else the machine is at goes on.
      write: async (isOn) => isOn || ext.frame.abandon(),
    }),
    calibrationMarks: waitingMarks(ext, async () => {
      const { currentStatus } = await status();
      if (!currentStatus) raiseCommonError(CommonError.OPERATION_FAIL);
      return currentStatus === 'BEFORE_START' && !(await settings()).taskId;
    }),
    /** Standing still it would burn at the power by which it measures. */
    blueLaser: borrowed<number>({
      name: 'blueLaser',
      isDangerous: true,
      former: () => 0,
      write: (power) => ext.control.setBlueLaserHeadPower(power),
    }),
    /** By which material is photographed, in percent. The machine keeps it. */
    fillLight: borrowed<number | undefined>({
      name: fillLight,
      isToldLate: true,
      former: async () => (await settingsWith(fillLight)).fillLight,
      current: async () => (await settings()).fillLight,
      async write(percent) {
        // The machine has told none.
        if (percent === undefined) return;
        await store({ [fillLight]: ext.utils.convertingLight(percent) });
        await ext.camera.turnLightAction(percent, 'fillLightBrightBack');
      },
    }),
    /** The machine does not tell its lights: they go back to what the user's settings say. */
    bedView: borrowed<BedView>({
      name: 'bedView',
      isNeeded: () => ext.isInProcessing || ext.deviceInfo.currentStatus === 'AUTOFOCUS',
      former: () => 'user',
      write: (view) => ext.camera.showBed(view),
    }),
  };
}

export type LaserStates = ReturnType<typeof laserStates>;

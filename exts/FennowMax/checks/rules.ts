import { isRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import { STEP_REST_MS } from '@/ext-framework/contract/job-stages';
import type { CheckRule } from '@/ext-framework/core/checks/check-chain';
import { commonCheckRules } from '@/ext-framework/core/checks/common-check-rules';
import { isAtWork, isProcessingState } from '@/ext-framework/core/job/processing-state';
import { refusalOnAllScreens, showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import { pointsText } from '../calibration/offsets';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { HeadSnType, headWattageByCode, laserHeadTable, processHeadTable } from '../heads/head-table';
import { fileSize } from '../job/file-size';
import { type ProcessListEntry, wattsOf } from '../job/process-tasks';
import type { RunningState } from '../states';
import { partRule, supportRules } from './support-rules';

export type Rule = CheckRule<FennowMaxExt>;

/** In other modes the machine accepts no work. */
const FREE_MODES = ['P_IDLE', 'P_SLEEP', 'P_ERROR'];
/** How far outside the work area the head may stand, in mm. */
const MIN_POSITION = -0.2;
const MAX_POSITION = 300;

export const tell = (key: string, args?: Record<string, unknown>): Rule['handler'] => {
  return (ext) => ext.emitError(key, 'info', args && { ...args });
};

const isFlat = ({ processingMode = 'LASER_PLANE' }: FennowMaxExt) => processingMode === 'LASER_PLANE';

const askToUpdate = (options?: { closable: false }): Rule['handler'] => {
  const content = 'device.firmware.force_update_tips';
  return (ext) => {
    showNativeWarning(ext, content);
    ext.appContext.dialog.warning({
      title: 'device.modal.tip',
      content,
      positiveText: 'device.common.confirm',
      ...options,
    });
  };
};

/** For checks of the head, which ask for it first. While the machine doesn't tell its head, no head is the right one. */
const headRule = ({ check, handler }: Rule): Rule => ({
  async check(ext, args) {
    await ext.head.recall();
    return check(ext, args);
  },
  handler: (ext) => (ext.head.isUnknown ? ext.emitError('t7k_app.failed_please_try') : handler?.(ext)),
});

const UNLOCKED = 'device.fennowmini.driving_unlock';
const headIsLoose = headRule({ check: ({ page }) => !page.drivingLock, handler: tell(UNLOCKED) });
const headIsLooseForJob = (handler = tell(UNLOCKED)) =>
  headRule({ check: (ext) => isFlat(ext) && !ext.page.drivingLock, handler });

/** What can keep the machine from an action. */
export const fennowMaxCheckRules: Readonly<Record<string, Rule>> = {
  ...commonCheckRules,
  ...supportRules,
  connect: {
    check: ({ connected, deviceInfo: { localConnected, cloudConnected } }) =>
      !connected && !localConnected && !cloudConnected,
    handler: tell('device.status.please_connect_device'),
  },
  idle: {
    async check(ext) {
      const askIsFree = async () => {
        const { curMode } = await ext.apis!.getStatus!<RunningState>();
        return FREE_MODES.includes(curMode?.mode ?? '');
      };
      let isFree = await askIsFree();
      // The machine may only rest between two steps of a job: a move of the head would spoil the next step.
      if (isFree && isAtWork(ext)) {
        await sleep(STEP_REST_MS);
        isFree = await askIsFree();
      }
      // The machine is free, so the end of its job was missed: the next frame would pass for that job.
      if (isFree && isProcessingState(ext)) {
        ext.delivery.leaveJob();
        await ext.processing.onActive();
      }
      return !isFree || ext.isJobAtRest;
    },
    handler: tell('device.measure.busy_tip'),
  },
  gap: partRule({
    check: ({ deviceInfo }) => deviceInfo.gapCover !== true,
    handler: tell('device.fennowmini.first_close_gap'),
  }),
  gapByMode: {
    check: ({ processingMode, deviceInfo }) =>
      processingMode === 'PRESS_PRINT' && deviceInfo.gapCover !== true,
    handler: tell('device.fennowmini.first_close_gap'),
  },
  usbKey: partRule({
    check: ({ deviceInfo }) => deviceInfo.usbKeyIsLock !== true,
    handler(ext) {
      ext.updateDeviceInfo({});
      return ext.emitError('device.fennowmini.use_usb_key');
    },
  }),
  isNeedSmokingFan: partRule({
    check(ext) {
      if (!isFlat(ext)) return false;
      const isMissing = ext.deviceInfo.smokingFan !== true;
      ext.updateDeviceInfo({ showSmokeTip: isMissing });
      return isMissing;
    },
    handler: tell('device.fennowmini.smoking_no_install'),
  }),
  homing: {
    isIndependent: true,
    check: (ext) => ext.moves.homingStatus(),
    handler: tell('device.fennowmini.reset_homing'),
  },
  needResetHoming: { isIndependent: true, check: (ext) => ext.moves.checkResetInterrupt() },

  // The head.
  drivingLock: headIsLooseForJob(),
  drivingLockProcess: headIsLooseForJob(),
  drivingLockTip: headIsLooseForJob(refusalOnAllScreens(UNLOCKED)),
  drivingLockUnMode: headIsLoose,
  calibDrivingLock: headIsLoose,
  canMeasure: headRule({
    check({ page, processingMode = 'LASER_PLANE' }) {
      const head = laserHeadTable[page.driving];
      if (page.calibModalVisible && page.calibType) return head?.calibType !== page.calibType;
      return !head?.canMeasure || !head.supportMode.includes(processingMode);
    },
    handler: tell('device.fennowmini.head_is_not_correct'),
  }),
  taskMeasure: headRule({
    check({ steps, page }) {
      const heads = steps.currentProcesses.map(({ processHead }) => processHeadTable[processHead]);
      const last = heads.findLast((head) => head?.canMeasure);
      return !last?.checkHead.includes(page.driving);
    },
    handler: tell('device.fennowmini.head_is_not_correct'),
  }),
  checkMeasureRange: {
    async check({ apis }) {
      const { X = 0, Y = 0 } = await apis!.getHeadPosition!<{ X?: number; Y?: number }>();
      return [X, Y].some((value) => {
        const place = Number(Number(value).toFixed(1));
        return place < MIN_POSITION || place > MAX_POSITION;
      });
    },
    handler: tell('device.fennowmini.red_range_work_area'),
  },
  checkHeadProcess: headRule({
    check: ({ againProcess, programs: { design }, steps: { currentProcesses }, page }) => {
      // The steps belong to the design that was read last.
      if (againProcess && design && isDesignFor(design, page)) return false;
      const heads = currentProcesses.length > 0 ? currentProcesses : [undefined];
      return heads.some((process) => !canProcess(process, page));
    },
    handler(ext) {
      const { steps, page } = ext;
      const { currentProcesses } = steps;
      const wrong = currentProcesses.find(({ processHead }) => !fitsSlot(processHead, page));
      // Only the power is wrong, and the phone has its own dialog for that.
      if (currentProcesses.length > 0 && !wrong) return undefined;
      const { headName } = processHeadTable[wrong?.processHead ?? 'LASER'] ?? processHeadTable.LASER!;
      return ext.emitError('device.fennowmini.not_valid_head', 'info', { head: ext.formatMsg(headName) });
    },
  }),
  /** Refuses a job of the native side that was made for another power. */
  programHead: headRule({
    check: async ({ steps, head }) => !steps.currentProcesses.length && (await head.isProgramForAnother()),
  }),
  /** Refuses a job that is older than the last calibration, as it would be burnt beside its place. */
  calibration: {
    async check({ programs: { design }, calibration }) {
      if (design?.calibration === undefined) return false;
      return design.calibration !== pointsText(await calibration.getLaserCalibPoints());
    },
    handler: refusalOnAllScreens('device.process.calibrated_since'),
  },
  materialHeight: {
    check: ({ focus, programs: { design } }) => focus.isWrongFor(design),
    handler(ext) {
      ext.focus.noteTold();
      refusalOnAllScreens('device.fennowmax.measured_since')(ext);
    },
  },
  /** Refuses to go on with the machine's job if that was made for another head. */
  jobHead: headRule({
    check: async ({ processor }) => (await processor.findOtherParts()).missingHead !== undefined,
    handler: async (ext) =>
      ext.emitError('device.fennowmini.not_valid_head', 'info', {
        head: (await ext.processor.findOtherParts()).missingHead,
      }),
  }),
  /** No head of this machine belongs to one mode alone. */
  checkHeadByMode: {
    async check(ext) {
      await ext.head.getHeadType({ checkHeadError: false });
      return true;
    },
  },
  calibCheckHead: headRule({
    check: ({ page: { driving, drived, calibType } }) =>
      ![driving, drived].some((code) => code && laserHeadTable[code]?.calibType === calibType),
    handler: tell('device.fennowmini.no_install_header', {
      header: 'device.fennowmini.active_laser_head',
    }),
  }),
  calibSnCode: {
    async check(ext) {
      const needsHead = ext.steps.currentProcesses.some(
        ({ processHead }) => processHeadTable[processHead]?.isActive,
      );
      return needsHead && !(await ext.serial.checkHeadSnCode());
    },
  },
  calibCheckSnCode: {
    async check(ext) {
      if (ext.page.calibType !== 'LASER') return false;
      try {
        const serial = await ext.serial.read(HeadSnType.LASER);
        return !serial && !laserHeadTable[ext.page.driving]?.isLaserHead;
      } catch (error) {
        ext.logError('calibCheckSnCode', error);
        return true;
      }
    },
    handler: tell('device.fennowmini.no_sn_code'),
  },

  // Firmware and files.
  checkForceUpdate: {
    check: ({ deviceInfo }) => deviceInfo.deviceFirmware?.forceUpdate === true,
    handler: askToUpdate({ closable: false }),
  },
  forceUpdate: {
    check({ checkFirmwareUpdateResult: { mainForceUpdate, forceUpdate = false } }) {
      return mainForceUpdate ?? forceUpdate;
    },
    handler: askToUpdate(),
  },
  gCodeFileOverSize: {
    async check(ext, [options]) {
      const { gCodeMaxSize } = ext.config;
      if (isRecord(options) && options.isFullPath === true) {
        return (await fileSize(ext, String(options.gcode))) >= gCodeMaxSize;
      }
      return ext.gcodeBuilder.gCodeFileSize > gCodeMaxSize;
    },
    handler: tell('v2_4.file_large_adjust'),
  },
};

type Slots = Pick<FennowMaxExt['page'], 'driving' | 'drived' | 'processing'>;

function fitsSlot(processHead: string, { driving, drived }: Slots): boolean {
  const head = processHeadTable[processHead];
  return Boolean(head?.checkHead.includes(head.isActive ? driving : drived));
}

/**
 * Without a job any laser will do. A job needs the power for which it was made, and so does each single part of it:
 * otherwise it would burn too much or too little.
 */
function canProcess(process: ProcessListEntry | undefined, slots: Slots): boolean {
  if (!process) return fitsSlot('LASER', slots);
  const { processHead, LaserPower, groupKey } = process;
  if (!fitsSlot(processHead, slots)) return false;
  if (!processHeadTable[processHead]!.isLaser) return true;
  const parts = slots.processing.processListData[groupKey] ?? [];
  return LaserPower === headWattageByCode[slots.driving] && areForMounted(parts, slots);
}

function areForMounted(parts: readonly { laser?: unknown }[], { driving }: Slots): boolean {
  const mounted = headWattageByCode[driving];
  return parts.every((part) => (wattsOf(part) ?? mounted) === mounted);
}

function isDesignFor({ elementsData }: JobDesign, slots: Slots): boolean {
  const parts = elementsData.map(({ processingParams: { laser } }) => ({ laser }));
  return fitsSlot('LASER', slots) && areForMounted(parts, slots);
}

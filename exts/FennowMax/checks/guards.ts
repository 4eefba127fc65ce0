import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { CheckGuard } from '@/ext-framework/core/checks/check-chain';
import {
  checkBeforeAction,
  checkBeforeActionSoft,
  createCheckWithExecute,
} from '@/ext-framework/core/checks/guarded-action';
import { preProcessChecks } from '@/ext-framework/core/checks/pre-process-checks';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { MAX_THICKNESS } from '../heads/head-table';
import { fennowMaxCheckRules, type Rule, tell } from './rules';

type Keys = readonly string[] | ((ext: FennowMaxExt) => readonly string[]);

/** The user's answers to the checks, for a single action. */
export interface CheckAnswers {
  /** Checks to skip. */
  ignoreKeys?: readonly string[];
}

interface GuardOptions {
  rules?: Readonly<Record<string, Rule>>;
  /** Runs before the checks. */
  prepare?(ext: FennowMaxExt): unknown;
  /** Checks whose refusal the phone shows in its own words. */
  silentKeys?: readonly string[];
}

/** Makes the checks for one action. Each of the functions is for another kind of caller. */
function guardBy(keys: Keys, { rules = fennowMaxCheckRules, prepare, silentKeys = [] }: GuardOptions = {}) {
  async function begin(
    base: DeviceExtBase,
    args: readonly unknown[],
  ): Promise<[FennowMaxExt, CheckGuard<FennowMaxExt>]> {
    const ext = base as FennowMaxExt;
    await prepare?.(ext);
    const ignored = args.flatMap((arg) => (arg as CheckAnswers | undefined)?.ignoreKeys ?? []);
    const list = (typeof keys === 'function' ? keys(ext) : keys).filter((key) => !ignored.includes(key));
    const silent = list.filter((key) => silentKeys.includes(key));
    const overrides = Object.fromEntries(silent.map((key) => [key, { noNeedNativeToast: true }]));
    return [ext, { keys: list, rules, overrides }];
  }
  return {
    /** Fails with the check that refuses. */
    async run<A extends unknown[], R>(
      ext: DeviceExtBase,
      action: (...args: A) => R,
      ...args: A
    ): Promise<Awaited<R>> {
      return checkBeforeAction(...(await begin(ext, args)), action, ...args);
    },
    /** Hands the allowed action to `onPass`, and the name of the check that refuses to `onFail`. */
    async runSoft<A extends unknown[], R>(
      ext: DeviceExtBase,
      action: (...args: A) => R,
      onPass: (action: () => R) => unknown,
      onFail: (key: string) => unknown,
      ...args: A
    ) {
      return checkBeforeActionSoft(...(await begin(ext, args)), action, onPass, onFail, ...args);
    },
    /** Answers the empty text and the result, or false and the check that refuses. */
    async runPaired<A extends unknown[], R>(ext: DeviceExtBase, action: (...args: A) => R, ...args: A) {
      return createCheckWithExecute(...(await begin(ext, args)), action, ...args);
    },
  };
}

const refreshHead = (ext: FennowMaxExt) => ext.head.getHeadType({ checkHeadError: false });

const noNativeToastKeys = [
  'connect',
  'gCodeFileOverSize',
  'idle',
  'flammability',
  'homing',
  'usbKey',
  'gap',
  'isNeedHeightenOrDrawer',
  'checkHeadProcess',
  'programHead',
  'drivingLockProcess',
  'isNeedSmokingFan',
];

const uploadKeys = ({ deviceInfo }: FennowMaxExt) => [
  'connect',
  'forceUpdate',
  'gCodeFileOverSize',
  'idle',
  'flammability',
  'needResetHoming',
  'homing',
  'usbKey',
  'gap',
  'isNeedHeightenOrDrawer',
  'checkHeadProcess',
  'drivingLockProcess',
  'isNeedSmokingFan',
  ...(deviceInfo.needMeasureStep ? [] : ['calibSnCode']),
];
/** Checks of the prepared job. They don't belong to mere checks, after which the job may still be prepared again. */
const jobKeys = ['support', 'programHead', 'calibration', 'materialHeight'];
const uploadOptions = { prepare: refreshHead, silentKeys: noNativeToastKeys };

const headKeys = ['connect', 'idle', 'needResetHoming', 'usbKey', 'gap', 'heightenOrDrawerCheck'];

/** What is checked before each action, in the order of checking. */
export const actionGuards = {
  updateFireWare: guardBy(['connect']),
  firmwareUpdate: guardBy(['connect', 'idle']),
  checkHeightMove: guardBy(['connect', 'idle', 'usbKey', 'heightenOrDrawerCheck', 'needResetHoming']),
  moveHead: guardBy(
    ({ page }) => [
      ...['connect', 'idle', 'usbKey', 'gap', 'needResetHoming', 'checkHeadProcess', 'drivingLock'],
      ...(page.calibModalVisible ? ['drawer'] : []),
    ],
    { prepare: refreshHead },
  ),
  lid: guardBy(['gap']),
  measure: guardBy([...headKeys, 'drivingLock', 'canMeasure']),
  checkOverRange: guardBy(['connect', 'checkMeasureRange']),
  autoMeasure: guardBy(
    [
      'connect',
      'idle',
      'needResetHoming',
      'usbKey',
      'gap',
      'checkHeadProcess',
      'isNeedHeightenOrDrawer',
      'isNeedSmokingFan',
      'drivingLockProcess',
      'calibSnCode',
    ],
    {
      prepare(ext) {
        ext.updateDeviceInfo({ showScreenTip: false });
      },
    },
  ),
  processMeasure: guardBy(['needResetHoming', 'taskMeasure']),
  heightSetting: guardBy(['connect', 'idle', 'usbKey', 'gapByMode', 'drivingLock', 'checkHeadByMode']),
  autoMeasureHeight: guardBy(['connect', 'idle', 'usbKey', 'gap', 'drivingLockUnMode', 'checkMeasureRange']),
  uploadGCode: guardBy(uploadKeys, uploadOptions),
  uploadGCodeProcess: guardBy((ext) => [...uploadKeys(ext), ...jobKeys], uploadOptions),
  /**
   * Checked again right before the transfer: that may have waited long for another preparation, and the head or the riser
   * have been changed.
   */
  transferJob: guardBy(['checkHeadProcess', 'programHead', 'support'], { silentKeys: noNativeToastKeys }),
  resetHome: guardBy(['connect', 'idle', 'usbKey', 'heightenOrDrawerCheck', 'gap']),
  processTaskParam: guardBy(['flammability']),
  calibProcess: guardBy(
    [
      'connect',
      'idle',
      'usbKey',
      'checkForceUpdate',
      'gap',
      'drawer',
      'isNeedSmokingFan',
      'needResetHoming',
      'calibDrivingLock',
      'calibCheckHead',
      'calibCheckSnCode',
    ],
    { prepare: refreshHead },
  ),
  getProcessingHead: guardBy(headKeys),
  pauseProcessing: guardBy(['connect']),
  continueProcess: guardBy([
    'connect',
    'drivingLockTip',
    'jobHead',
    'jobSupport',
    'isNeedHeightenOrDrawer',
    'isNeedSmokingFan',
  ]),
  walkBorder: guardBy(headKeys),
};

const MAX_TASKS = 15;

/** The checks of a design. */
const designRules: Readonly<Record<string, Rule>> = {
  ...preProcessChecks,
  focalLen: {
    check({ processingMode = '', dataSource }) {
      const needsIt = ['LASER_PLANE', 'LASER_CYLINDER', 'SCREEN_PRINT'].includes(processingMode);
      return needsIt && (dataSource?.currentModeData.focalLen ?? '') === '';
    },
    handler: (ext) => ext.updateReactiveData('formErrorMsgData.thicknessVisible', true),
  },
  /** A project for another machine may have thicker material. The probe may measure slightly more than the limit. */
  thickness: {
    check: ({ dataSource }) => Number(dataSource?.currentModeData.focalLen) > MAX_THICKNESS + 1,
    handler: tell('device.fennowmini.out_of_max_range'),
  },
  maxTask: {
    check: ({ deviceInfo }) => (deviceInfo.taskList?.length ?? 0) > MAX_TASKS,
    handler: tell('device.fennowmini.task_max_tips'),
  },
};

export const processGuards = {
  process: guardBy(({ util }) => util.addCommonToProcessCheckKeys(['focalLen', 'thickness', 'maxTask']), {
    rules: designRules,
  }),
  walkBorder: guardBy(({ util }) => util.addCommonToWalkBorderCheckKeys([]), { rules: designRules }),
};
export const frameDesignChecks = processGuards.walkBorder;

/** The codes by which the phone knows a refusal or a failed measurement. All other checks have the framework's codes. */
export const fennowCheckCodes: Readonly<Record<string, string>> = {
  idle: 'COMMON_BUSY',
  usbKey: 'COMMON_NO_KEY_LOCK',
  gCodeFileOverSize: 'COMMON_FILE_TOO_LARGE',
  gap: 'FENNOWM_GAP_OPEN',
  gapByMode: 'FENNOWM_GAP_OPEN',
  drawer: 'FENNOWM_DRAWER_REQUIRED',
  isNeedHeightenOrDrawer: 'FENNOWM_HEIGHTEN_OR_DRAWER',
  heightenOrDrawerCheck: 'FENNOWM_HEIGHTEN_OR_DRAWER',
  needResetHoming: 'FENNOWM_NEED_RESET',
  homing: 'FENNOWM_HOMING',
  isNeedSmokingFan: 'FENNOWM_SMOKING_FAN',
  drivingLock: 'FENNOWM_DRIVING_UNLOCK',
  drivingLockProcess: 'FENNOWM_DRIVING_UNLOCK',
  calibDrivingLock: 'FENNOWM_DRIVING_UNLOCK',
  drivingLockUnMode: 'FENNOWM_DRIVING_UNLOCK',
  checkHeadProcess: 'FENNOWM_HEAD_INCORRECT',
  programHead: 'FENNOWM_HEAD_INCORRECT',
  jobHead: 'FENNOWM_HEAD_INCORRECT',
  checkHeadByMode: 'FENNOWM_HEAD_INCORRECT',
  calibCheckHead: 'FENNOWM_CALIB_HEAD',
  calibCheckSnCode: 'FENNOWM_CALIB_SN',
  calibSnCode: 'FENNOWM_CALIB_SN',
  canMeasure: 'FENNOWM_HEAD_NO_MEASURE',
  taskMeasure: 'FENNOWM_HEAD_NO_MEASURE',
  checkMeasureRange: 'FENNOWM_MEASURE_OUT_OF_RANGE',
  'device.fennowmini.first_close_gap': 'FENNOWM_GAP_OPEN',
  'device.fennowmini.out_of_max_range': 'FENNOWM_MEASURE_OUT_OF_MAX_RANGE',
  'device.fennowmini.out_of_min_range': 'FENNOWM_MEASURE_OUT_OF_MIN_RANGE',
  'device.fennowmini.break_operation': 'FENNOWM_MEASURE_INTERRUPTED',
};

import { reactive } from 'vue';
import { failureText } from '@/common/failure-text';
import type { ValueOf } from '@/common/value-set';
import { jobStages } from '@/ext-framework/contract/job-stages';
import { isOrderWithdrawn } from '@/ext-framework/contract/orders';
import { assertInLan } from '@/ext-framework/core/checks/common-check-rules';
import { isNotTaken } from '@/ext-framework/core/errors/order-failures';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { rounded } from '../focus/focus';
import { HeadSnType, laserHeadTable, MAX_THICKNESS } from '../heads/head-table';
import { track } from '../track';
import { CALIB_ORIGIN } from './calib-cross';
import { calibrationExit, isAtTask } from './calibration-exit';
import { isOverlap, LEAST_RISE } from './offsets';

export const CalibLaserStep = {
  INTRO: 'intro',
  PREPARE: 'prepare',
  TESTING: 'testing',
  SUCCESS: 'success',
  FAIL: 'fail',
} as const;
export type CalibLaserStep = ValueOf<typeof CalibLaserStep>;

export const CalibMeasureStatus = {
  DEFAULT: 'default',
  MEASURING: 'measuring',
  SUCCESS: 'success',
  FAIL: 'fail',
} as const;
export type CalibMeasureStatus = ValueOf<typeof CalibMeasureStatus>;

const WORKING = 'device.task.working';

const initialState = () => ({
  step: CalibLaserStep.INTRO as CalibLaserStep,
  /** 1 is burnt into paper, 2 into basswood. */
  current: 1 as 1 | 2,
  loading: false,
  /** A cross was burnt, and the user has to move the red one over it. */
  overlayReady: false,
  processingTip: false,
  measure: { visible: false, status: CalibMeasureStatus.DEFAULT as CalibMeasureStatus },
  points: { first: { x: 0, y: 0, z: 0 }, second: { x: 0, y: 0, z: 0 } },
  /** The machine has a program, and has not reported its end. */
  mayBurn: false,
  /** The user wants to leave, but the machine has not confirmed the stop. */
  isStopOpen: false,
  /** The sheet closes once the machine has answered the stop, so nothing new may begin until then. */
  isLeaving: false,
});

export type CalibLaserState = ReturnType<typeof initialState>;
export type CalibLaserFlow = ReturnType<typeof calibLaserFlow>;

/** Finds out how far the laser burns beside its red cross, at two heights. */
export function calibLaserFlow(ext: FennowMaxExt) {
  const state = reactive(initialState());
  /** By its last report, the machine was working on the cross. */
  let isAtCross = false;
  const currentPoint = () => (state.current === 1 ? state.points.first : state.points.second);
  function reset(): void {
    noteOpened();
    Object.assign(state, initialState());
  }
  const hideMeasure = () => {
    state.measure.visible = false;
  };

  function showWorking(isWorking: boolean): void {
    if (state.processingTip === isWorking) return;
    state.processingTip = isWorking;
    ext.setKeepAliveMsg(isWorking ? { content: WORKING } : '');
  }

  const { noteOpened, dropQuestion, hasOwnWork, ...waysOut } = calibrationExit(ext, state, showWorking);

  function end(step: 'success' | 'fail'): void {
    dropQuestion();
    state.step = step;
    track('completeCalibration', { type: 'Laser', result: step === 'success' ? 'succ' : 'fail' });
  }

  async function measureAtOrigin(): Promise<number | undefined> {
    Object.assign(state.measure, { visible: true, status: CalibMeasureStatus.MEASURING });
    try {
      const height = await ext.measure(CALIB_ORIGIN);
      if (typeof height === 'number') return height;
    } catch (error) {
      ext.logError('calibration: measure', failureText(error));
    }
    state.measure.status = CalibMeasureStatus.FAIL;
    return undefined;
  }

  /** Burns a cross at the measured height, or at the one that the user has entered. */
  async function process(z?: number): Promise<boolean> {
    if (state.loading || state.isLeaving) return false;
    // A cancel during the checks or the measurement must also prevent the steps after them.
    const ordered = ext.orders.begin('job');
    const isLeft = ext.runs.watchCancel('marks');
    const assertWanted = () => {
      ext.orders.assertAwake('job');
      ordered.throwIfAborted();
      if (isLeft()) throw new Error('the machine was left');
    };
    state.loading = true;
    let isSent = false;
    try {
      isSent = await burnCross(assertWanted, z);
    } catch (error) {
      ext.logError('calibration: process', failureText(error));
      if (isNotTaken(error)) state.mayBurn = false;
      if (!isOrderWithdrawn(error)) ext.emitError('t7k_app.failed_please_try', 'error');
    }
    // If the cross was sent, this stays until the machine reports the end of the cross.
    if (!isSent) {
      if (state.measure.status === CalibMeasureStatus.MEASURING) hideMeasure();
      state.loading = false;
    }
    return isSent;
  }

  /** Answers false if the user was already told what stands in the way. */
  async function burnCross(assertWanted: () => void, z?: number): Promise<boolean> {
    const [result] = await ext.calibCheck();
    assertWanted();
    if (result === false) return false;
    // A cross can't be sent through the cloud, so the head would go down for nothing.
    assertInLan(ext);
    const height = typeof z === 'number' && z >= 0 ? z : await measureAtOrigin();
    assertWanted();
    if (height === undefined) return false;
    if (state.current === 2 && Math.abs(height - state.points.first.z) < LEAST_RISE) {
      // With two crosses at the same height, nobody could tell how the offset changes with the height.
      ext.emitError('device.fennowmax.calibration_same_height', 'warning');
      return false;
    }
    currentPoint().z = height;
    state.overlayReady = false;
    state.mayBurn = true;
    await ext.calibration.uploadCalibLaserGcode(height);
    Object.assign(state.measure, { visible: true, status: CalibMeasureStatus.SUCCESS });
    return true;
  }

  const validateManualMeasure = (z: unknown): z is number =>
    typeof z === 'number' && z >= 0 && z <= MAX_THICKNESS;

  async function remeasure(): Promise<number | undefined> {
    try {
      return rounded(await ext.measure(CALIB_ORIGIN));
    } catch (error) {
      ext.logError('calibration: remeasure', failureText(error));
      return undefined;
    }
  }

  /** For when the red cross covers the burnt one. */
  async function confirmOverlap(): Promise<void> {
    if (state.loading || state.isLeaving) return;
    const ordered = ext.orders.begin('job');
    state.loading = true;
    try {
      const { X, Y } = await ext.apis!.getHeadPosition!<{ X: number; Y: number }>();
      ordered.throwIfAborted();
      const x = rounded(X - CALIB_ORIGIN.x);
      const y = rounded(Y - CALIB_ORIGIN.y);
      if (!isOverlap({ X: x, Y: y })) return end('fail');
      Object.assign(currentPoint(), { x, y });
      if (state.current === 2) await uploadCalibValue();
      else Object.assign(state, { current: 2, overlayReady: false });
    } catch (error) {
      ext.logError('calibration: confirmOverlap', failureText(error));
      if (!isOrderWithdrawn(error)) ext.emitError('t7k_app.failed_please_try', 'error');
    } finally {
      state.loading = false;
    }
  }

  async function uploadCalibValue(): Promise<void> {
    const head = laserHeadTable[ext.page.driving];
    const { first, second } = state.points;
    try {
      if (!(await ext.calibration.storePoints([first, second]))) return end('fail');
      // A laser head also works without its serial number.
      const isKnown = await ext.serial.writeSnCode(HeadSnType.LASER, head?.snType);
      if (!isKnown && !head?.isLaserHead) return end('fail');
      await ext.calibration
        .getRedCrossCalibData()
        .catch((error) => ext.logError('calibration: red cross', failureText(error)));
      end('success');
    } catch (error) {
      ext.logError('calibration: uploadCalibValue', failureText(error));
      end('fail');
    }
  }

  /** To be called with every change of the machine's state. */
  function handleProcessingEvent(status?: string): void {
    if (!status || status === 'DISCONNECT') return;
    const hasMissedEnd = isAtCross && status === 'IDLE';
    isAtCross = state.loading && jobStages.includes(status);
    if (hasMissedEnd) {
      // The end of the cross was missed, so nobody knows whether it is complete: the user can burn it again.
      hideMeasure();
      state.loading = false;
      showWorking(false);
      return;
    }
    if (status === 'START_PROCESS') {
      hideMeasure();
      showWorking(true);
      return;
    }
    if (status === 'PAUSE_PROCESS' && state.mayBurn) {
      // After the lid was opened, only the machine's button continues the cross.
      Object.assign(state.measure, { visible: true, status: CalibMeasureStatus.SUCCESS });
      showWorking(false);
      return;
    }
    const isFinished = status === 'FINISH_PROCESS';
    if (!isFinished && status !== 'CANCEL_PROCESS') return;
    if (isFinished || state.measure.status !== CalibMeasureStatus.FAIL) hideMeasure();
    // The end of another phone's job leaves no cross.
    if (isFinished && state.mayBurn) state.overlayReady = true;
    state.loading = false;
    state.mayBurn = false;
    showWorking(false);
    if (state.isStopOpen) waysOut.close();
  }

  /** The machine works on another phone's job or cross, or on a cross from before the sheet was opened. */
  const isAtOtherWork = () =>
    (ext.isJobAtRest || jobStages.includes(ext.deviceInfo.currentStatus ?? '')) && !hasOwnWork();

  return {
    ...waysOut,
    state,
    reset,
    isAtOtherWork,
    confirmIntro() {
      state.step = CalibLaserStep.PREPARE;
    },
    confirmPrepare() {
      state.step = CalibLaserStep.TESTING;
    },
    retry() {
      reset();
      state.step = CalibLaserStep.PREPARE;
    },
    process,
    validateManualMeasure,
    submitManualMeasure: async (z: unknown) => validateManualMeasure(z) && process(z),
    remeasure,
    closeMeasure: hideMeasure,
    confirmOverlap,
    uploadCalibValue,
    handleProcessingEvent,
  };
}

/**
 * Refused during a job, as the first pages tell the user to put things below the laser. A cross has no task, so it doesn't
 * count: it can be stopped there.
 */
export function openLaserCalibration(ext: FennowMaxExt): void {
  if (isAtTask(ext)) {
    ext.emitError('device.measure.busy_tip');
    // The report of the job's end may have got lost, so the state is read again for the next tap.
    void ext.processing.onActive();
  } else ext.serial.openCalibration('LASER', 'DeviceSettings');
}

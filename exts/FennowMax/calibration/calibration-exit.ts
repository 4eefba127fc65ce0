import { failureText } from '@/common/failure-text';
import { withTimeout } from '@/common/timing';
import { askUser } from '@/ext-framework/core/checks/ask-user';
import { isRefusal } from '@/ext-framework/core/errors/order-failures';
import {
  LONG_ENOUGH,
  pageTextOf,
  showNativeWarning,
  warnNotStopped,
} from '@/ext-framework/core/messages/native-warning';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { track } from '../track';
import type { CalibLaserState } from './flow';

/** After which a stop that is not confirmed is told. */
const STOP_MS = 5000;

export const isAtTask = (ext: FennowMaxExt) => ext.isInProcessing && ext.work.reportedTaskId !== '';

/** The ways out of a calibration. Each sees to the cross that may still burn. */
export function calibrationExit(
  ext: FennowMaxExt,
  state: CalibLaserState,
  showWorking: (isWorking: boolean) => void,
) {
  /** Whether to leave. It goes with what it is about: its "cancel" would end what comes next. */
  let question = new AbortController();
  /** By one of these ways, not by the native side. */
  let isClosed = true;

  function close(): void {
    isClosed = true;
    question.abort();
    showWorking(false);
    ext.updateReactiveData('calibModalVisible', false);
  }

  const hasOwnWork = () => state.mayBurn || state.loading;

  async function stop(): Promise<void> {
    // A cross belongs to no task: the machine is at another phone's job by now, or between two steps of it.
    const isAtJob = isAtTask(ext) || ext.isJobAtRest;
    if (state.mayBurn || !isAtJob) return void (await ext.job.cancel());
    if (state.loading) ext.job.abandon();
    ext.focus.breakOff();
  }

  /** The page is left with the sheet on it, and with them the button that stops the machine. */
  async function leave(): Promise<void> {
    const { mayBurn, loading } = state;
    close();
    if (!ext.connected) {
      if (!mayBurn) return;
      const text = 'device.fennowmax.calibration_may_go_on';
      ext.emitError(pageTextOf(ext, text), 'error', {}, { options: { duration: LONG_ENOUGH } });
      showNativeWarning(ext, text);
      return;
    }
    if (!mayBurn && !loading) return ext.focus.breakOff();
    const stopping = stop().catch((error) => {
      // It may only be busy for a moment, and nobody is there to tap once more.
      if (mayBurn && isRefusal(error)) ext.delivery.stopWhenSeen('');
      throw error;
    });
    try {
      await withTimeout(stopping, STOP_MS);
    } catch (error) {
      ext.logError('calibration: leave', failureText(error));
      if (mayBurn) warnNotStopped(ext);
    }
  }

  /** The native side can close the sheet, too, and with it the button that stops the machine. */
  function handleClosing(): void {
    if (isClosed) return;
    if (hasOwnWork() || ext.focus.isInMeasuring) void leave();
    else close();
  }

  async function requestCancel(): Promise<void> {
    const text = (name: string) => `device.fennowmini.exit_calibration_modal.${name}`;
    question.abort();
    question = new AbortController();
    const answer = await askUser(ext, {
      title: text('determination_cancellation_calibration'),
      message: text('advice_completion_calibration'),
      confirm: text('keep_calibration'),
      cancel: text('insist_cancel'),
      signal: question.signal,
    });
    if (answer === 'cancel') await cancel();
  }

  /** While the laser may burn on, the sheet stays: it has the button that stops it. */
  async function cancel(): Promise<void> {
    track('exitCalibration', { type: 'Laser', lastPage: state.step });
    try {
      await stop();
    } catch (error) {
      ext.logError('calibration: cancel', failureText(error));
      if (state.mayBurn) {
        state.isStopOpen = true;
        warnNotStopped(ext);
        return;
      }
    }
    close();
  }

  return {
    noteOpened() {
      isClosed = false;
    },
    dropQuestion: () => question.abort(),
    hasOwnWork,
    handleClosing,
    requestCancel,
    cancel,
    close,
    leave,
  };
}

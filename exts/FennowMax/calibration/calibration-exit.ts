import { failureText } from '@/common/failure-text';
import { withTimeout } from '@/common/timing';
import { askUser } from '@/ext-framework/core/checks/ask-user';
import { isRefusal } from '@/ext-framework/core/errors/order-failures';
import { LONG_ENOUGH, showNativeWarning, warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { track } from '../track';
import type { CalibLaserState } from './flow';

/** If the machine doesn't confirm a stop within this time, in ms, the user is told. */
const STOP_MS = 5000;

export const isAtTask = (ext: FennowMaxExt) => ext.isInProcessing && ext.work.reportedTaskId !== '';

/** The ways to leave a calibration. Each of them also stops a cross that may still be burning. */
export function calibrationExit(
  ext: FennowMaxExt,
  state: CalibLaserState,
  showWorking: (isWorking: boolean) => void,
) {
  /**
   * Closes the question whether to leave when the calibration ends: its "cancel" would otherwise end whatever comes next.
   */
  let question = new AbortController();
  /** Whether the sheet was closed by this code, and not by the native side. */
  let isClosed = true;

  function close(): void {
    isClosed = true;
    question.abort();
    showWorking(false);
    ext.updateReactiveData('calibModalVisible', false);
  }

  const hasOwnWork = () => state.mayBurn || state.loading;

  async function stop(): Promise<void> {
    // A cross has no task. So a machine with a task already works on another phone's job, or rests between two of its steps.
    const isAtJob = isAtTask(ext) || ext.isJobAtRest;
    if (state.mayBurn || !isAtJob) return void (await ext.job.cancel());
    if (state.loading) ext.job.abandon();
    ext.focus.breakOff();
  }

  function warnOfLostLink(): void {
    const text = 'device.fennowmax.calibration_may_go_on';
    ext.emitError(text, 'error', {}, { options: { duration: LONG_ENOUGH } });
    showNativeWarning(ext, text);
  }

  /** For when the page is left while the sheet is open: then the button that stops the machine is gone, too. */
  async function leave(): Promise<void> {
    const { mayBurn, loading } = state;
    close();
    if (!ext.connected) {
      if (mayBurn) warnOfLostLink();
      return;
    }
    if (!mayBurn && !loading) return ext.focus.breakOff();
    const stopping = stop().catch((error) => {
      // The machine may only be busy for a moment. As nobody is there to tap again, it is stopped later.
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

  /** The native side can also close the sheet, and the button that stops the machine is gone with it. */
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

  /**
   * If the machine doesn't confirm the stop, the sheet stays open, as it has the button to try again. That would be of no use
   * without a connection, which a machine that was switched off doesn't get back.
   */
  async function cancel(): Promise<void> {
    track('exitCalibration', { type: 'Laser', lastPage: state.step });
    state.isLeaving = true;
    try {
      await stop();
    } catch (error) {
      ext.logError('calibration: cancel', failureText(error));
      if (state.mayBurn && ext.connected) {
        state.isStopOpen = true;
        warnNotStopped(ext);
        return;
      }
      if (state.mayBurn) warnOfLostLink();
    } finally {
      state.isLeaving = false;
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

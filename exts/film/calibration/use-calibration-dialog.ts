/*
 * Keeps the state behind the calibration dialog. Buttons and body are computed from `step`, so a
 * change of step replaces both. The way leads from FIRST through PREPARE to CALIBRATING, or starts
 * at PREPARE for a printer that is already marked; the calibration itself then reports the step in
 * which the run ends. Progress rows and failure texts follow the printer's reactive data, apart
 * from the action remembered in `failedAction`.
 */
import { showDialog } from '@ovd/ui';
import { computed, ref, watch } from 'vue';
import { openLink } from '@/ext-framework/widgets/open-link';
import { translate } from '@/ext-framework/widgets/translate';
import { watchLateTaps } from '@/ui/foundation/late-taps';
import { copyToClipboard } from '../../printer-core/setting-rows';
import { printerHelp, SUPPORT_EMAIL } from '../installation';
import type { CalibratedPrinter } from './calibrated-printer';
import { CalibAction, CalibModalStep, CalibSubStatus } from './calibration-terms';
import { failureTexts, progressRows } from './dialog-texts';
import { isMarked, markCalibrated } from './first-calibration';

interface DialogButton {
  text: string;
  isPrimary?: boolean;
  isDisabled?: boolean;
  press(): unknown;
}

const { FIRST, PREPARE, CALIBRATING, SUCCESS, FAIL } = CalibModalStep;

/** The steps of the calibration dialog, and what its buttons do. */
export function useCalibrationDialog(ext: CalibratedPrinter) {
  const { calibration } = ext;
  // Read once at setup. A later mark doesn't move the step, so `prepare` has to do both.
  const step = ref<CalibModalStep>(isMarked(ext) ? PREPARE : FIRST);
  const failedAction = ref<string>(CalibAction.CAMERA);
  const isStopping = ref(false);
  // For the id PV210, 'calib.skip' becomes 't7k_app.pv210.calib.skip'. The result is a key, which
  // `translate` turns into words.
  const modelText = (name: string) => `t7k_app.${ext.id.toLowerCase()}.${name}`;
  // A field without a value reads as NONE, not as the text 'undefined'.
  const statusOf = (field: string) => String(ext.reactiveData[field] ?? CalibSubStatus.NONE);

  const failure = computed(() => failureTexts(failedAction.value, ext.reactiveData.calibErrorCode));
  const rows = computed(() =>
    progressRows.map(({ title, field, busy }) => {
      const status = statusOf(field);
      return { title, status, isBusy: busy.includes(status), isDone: status === CalibSubStatus.FINISHED };
    }),
  );
  const isCleaning = computed(() =>
    ['camSubStatus', 'nozzSubStatus'].some((field) => statusOf(field) === CalibSubStatus.CLEANING),
  );

  // When the printer is lost, the dialog closes before the user can read why the calibration failed. So the reason is shown
  // as a message.
  watch(
    () => ext.reactiveData.calibrationModalVisible,
    (isShown) => {
      // Compared with `false` itself, so a connection state that is still unknown doesn't count as
      // lost. The sync flush runs this check during the very change that hides the dialog, before
      // later code can move `step` away from FAIL.
      const isLost = ext.deviceInfo.connected === false;
      if (!isShown && isLost && step.value === FAIL) ext.message.error(failure.value.text);
    },
    { flush: 'sync' },
  );

  // The dialog's own buttons all close it here, after a failure or a cancelled run as well. The
  // mark therefore tells that the user has been through the dialog, not that a calibration
  // succeeded.
  function close() {
    markCalibrated(ext);
    calibration.toggleCalibrationModal(false);
  }

  function skip() {
    ext.ui.showOvdToast({ icon: 'info', message: modelText('skip_calibration') });
    close();
  }

  const taps = watchLateTaps();
  // The watch is renewed together with the step, because `start`, the primary button of the step
  // that now appears, asks it whether a tap is late.
  function prepare() {
    markCalibrated(ext);
    step.value = PREPARE;
    taps.renew();
  }

  /** The second tap of a double tap must not start: the user can't have read yet what the printer needs. */
  async function start() {
    // A refused tap changes nothing: the dialog stays at PREPARE and the button can be tapped
    // again.
    if (taps.isLate() || !ext.isDeviceAvailable({ action: 'calibration' })) return;
    // Set before the wait begins. The callback below accepts a result only in this step, and the
    // button that starts a run disappears with PREPARE.
    step.value = CALIBRATING;
    try {
      await calibration.startAutoCalibration((result, action) => {
        // The action is stored before the step changes, so the failure text already fits when FAIL
        // appears. A result that comes after the step has left CALIBRATING no longer moves the
        // dialog.
        failedAction.value = action;
        if (step.value === CALIBRATING) step.value = result;
      });
    } catch (error) {
      ext.logError('==>校准失败', error);
      // An error brings no action with it, so the text is that of the last action reported, or of
      // CAMERA if there was none.
      step.value = FAIL;
    }
  }

  async function cancel() {
    // PREPARE and CALIBRATING share this method. The step is remembered because it may change
    // while the question is open.
    const asked = step.value;
    // If the calibration ends while the question is open, the question closes, and the result can be read.
    const answered = new AbortController();
    // Watching begins before the question opens, so no change of step is missed, and the sync
    // flush withdraws the question at once.
    const stopWatching = watch(step, () => answered.abort(), { flush: 'sync' });
    const isKept = await showDialog({
      icon: 'msg-warning-colorful',
      title: translate(modelText('cancel_calibration_hint')),
      message: translate('device.pv210.failure_complete_calibration'),
      confirmButtonText: translate(modelText('calib.continue')),
      cancelButtonText: translate(modelText('calib.cancel')),
      showCancelButton: true,
      buttonDirection: 'horizontal',
      buttonTheme: 'round-button',
      gauss: true,
      signal: answered.signal,
    }).then(
      () => true,
      // Going back closes the question without an answer, so the calibration goes on.
      (way) => way !== 'cancel',
    );
    stopWatching();
    ext.logInfo(isKept ? '==>cancelCalibration 继续校准' : '==>cancelCalibration 取消校准');
    // If the run reached SUCCESS while the user was deciding, `step` differs from `asked`, and
    // even a clear "cancel" leaves the dialog open with its result. From PREPARE no run has to be
    // stopped, so the code goes straight to `close`.
    if (isKept || step.value !== asked) return;
    if (asked === CALIBRATING) {
      // The dialog stays open until the printer has stopped, or the user is told that it hasn't.
      isStopping.value = true;
      calibration.completePrintCalib('failed');
      await calibration.stopped;
    }
    close();
  }

  const buttons = computed((): DialogButton[] => {
    switch (step.value) {
      case FIRST:
        return [
          { text: modelText('calib.skip'), press: skip },
          { text: 'device.pv210.start_2', isPrimary: true, press: prepare },
        ];
      case PREPARE:
        return [
          { text: 'device.common.cancel', press: cancel },
          { text: 'device.pv210.next', isPrimary: true, press: start },
        ];
      case CALIBRATING:
        // Cancelling is blocked while the camera or the nozzle is being cleaned, and after a stop
        // has been requested, so that the request isn't made twice.
        return [
          { text: 'device.common.cancel', isDisabled: isCleaning.value || isStopping.value, press: cancel },
        ];
      case SUCCESS:
        return [{ text: 't7k_app.confirm_1', isPrimary: true, press: close }];
      case FAIL:
        return [
          { text: 'device.common.cancel', press: close },
          {
            text: 't7k_app.common.support',
            isPrimary: true,
            // The link is built at the tap and so leads to the help for the failure shown at that
            // moment.
            press: () => openLink(printerHelp(failure.value.help)),
          },
        ];
      default:
        return [];
    }
  });

  // Builds the contents of all steps and picks one by the current step. SETTING has none, so users
  // of `body` must be ready for undefined.
  const body = computed(() => {
    const pictures = ext.getRes();
    const { picture, title, text, code } = failure.value;
    return {
      [FIRST]: { picture: pictures.calibrationStartTips, text: 'device.pv210.please_perform_calibration' },
      [PREPARE]: {
        picture: pictures.calibrationPrepareTips,
        text: 'device.pv210.disconnect_during_calibration',
      },
      [CALIBRATING]: {
        picture: pictures.calibrationProcessingImg,
        text: modelText('calib_not_open_lid'),
      },
      [SUCCESS]: { picture: pictures.success, text: 'device.pv210.calibration_succeeded' },
      [FAIL]: { picture: pictures[picture], title, text, code },
      [CalibModalStep.SETTING]: undefined,
    }[step.value] as { picture: string; title?: string; text: string; code?: string } | undefined;
  });

  return { step, body, rows, buttons, copyEmail: () => copyToClipboard(ext, SUPPORT_EMAIL) };
}

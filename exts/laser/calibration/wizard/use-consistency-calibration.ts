import { computed, onBeforeUnmount, ref, shallowRef } from 'vue';
import { IntervalTimer, sleep, withTimeout } from '@/common/timing';
import { translate } from '@/ext-framework/widgets/translate';
import { userConfirms, userConfirmsAtRest } from '@/ext-framework/widgets/user-confirms';
import type { SabloMaxDevice } from '../../device/sablo-max-device';
import { loadPhoto } from './load-photo';

const TICK_MS = 300;
/** The highest progress during the photo, and while the phone computes, in percent. */
const PHOTO_SHARE = 50;
const COMPUTING_SHARE = 99;
const FULL_MS = 200;
/** After this time, in ms, the upload goes on in the background. */
const SAVE_MS = 30_000;

/** What the user is told when the photo fails, by the code of the failure. */
const photoFailures: Readonly<Partial<Record<string, string>>> = {
  COMMON_DISCONNECTED: 'device.message.device_disconnect_content',
  COMMON_BUSY: 'device.process.device_is_working',
  LR_GAP_OPEN: 't7k_close_lid_start',
  LR_TAKE_PHOTO_FAIL: 'device.lr320.take_photo_fail',
};
const HOLES_NOT_FOUND = 't7k_please_remove_foreign';

export const consistencySteps = [
  't7k_preparation',
  't7k_confirm_calibration_result',
  'caibration_feedback_guidance',
];

/** The correction of the camera: a photo, its result for the user to judge, and the end. */
export function useConsistencyCalibration(ext: SabloMaxDevice) {
  const { consistencyCalibration: service } = ext;
  const currentStep = ref(0);
  const progress = ref(0);
  const isZReset = ref(false);
  const alignedLoading = ref(false);
  const consistencyResultUrl = shallowRef('');
  /** The run in progress. */
  const run = shallowRef<AbortController>();
  const isRunning = computed(() => run.value !== undefined);
  /** Closes the question together with the page: otherwise nobody could cancel another try. */
  const leaving = new AbortController();

  let highest = 0;
  const ticker = new IntervalTimer(TICK_MS, () => {
    progress.value = Math.min(highest, progress.value + 1);
  });
  const rise = (to: number) => {
    highest = to;
    ticker.start();
  };

  function showResult(address = '') {
    URL.revokeObjectURL(consistencyResultUrl.value);
    consistencyResultUrl.value = address;
  }

  async function showFull() {
    ticker.stop();
    progress.value = 100;
    await sleep(FULL_MS);
  }

  async function startCalibration(): Promise<void> {
    if (isRunning.value) return;
    if (ext.isInProcessing) {
      ext.message.info('device.process.device_is_working');
      return;
    }
    const mine = new AbortController();
    run.value = mine;
    progress.value = 0;
    const go = async <T>(step: () => Promise<T>): Promise<T> => {
      const result = await step();
      mine.signal.throwIfAborted();
      return result;
    };
    let isSearching = false;
    try {
      rise(PHOTO_SHARE);
      await go(() => service.capture());
      progress.value = PHOTO_SHARE;
      rise(COMPUTING_SHARE);
      await go(() => service.ensureModel());
      isSearching = true;
      const { previewPath } = await go(() => service.runAlgo());
      // If the picture can't be loaded, a placeholder is shown.
      const preview = await go(() => loadPhoto(ext, previewPath).catch(() => ''));
      showResult(preview);
      await go(showFull);
      currentStep.value = 1;
      run.value = undefined;
    } catch (error) {
      if (mine.signal.aborted) return;
      ext.logError('[consistencyCali] 校准失败', error);
      await showFull();
      if (mine.signal.aborted) return;
      run.value = undefined;
      const code = (error as { code?: string } | undefined)?.code ?? '';
      const reason = isSearching ? HOLES_NOT_FOUND : (photoFailures[code] ?? 't7k_app.failed_please_try');
      if (await wantsAnotherTry(reason)) return startCalibration();
    }
  }

  function wantsAnotherTry(reason: string): Promise<boolean> {
    const question = {
      message: translate(reason),
      confirmButtonText: translate('t7k_retry'),
      cancelButtonText: translate('device.common.cancel'),
      signal: leaving.signal,
    };
    // The other questions don't ask the user to reach into the machine, and may be about the lost link itself.
    return reason === HOLES_NOT_FOUND ? userConfirmsAtRest(ext, question) : userConfirms(question);
  }

  /** After a cancel, nobody knows where the head stands. */
  function cancelProgress() {
    if (!run.value) return;
    run.value.abort();
    run.value = undefined;
    ticker.stop();
    progress.value = 0;
    isZReset.value = false;
    service.cancel();
  }

  async function handleZReset() {
    isZReset.value = await service.zReset().catch(() => false);
  }

  async function handleMisaligned() {
    showResult();
    currentStep.value = 0;
    isZReset.value = false;
    await service.discardTmp();
  }

  async function handleAligned() {
    if (alignedLoading.value) return;
    alignedLoading.value = true;
    const patience = {};
    try {
      await withTimeout(service.syncToCloud(), SAVE_MS, patience).catch((error) => {
        if (error !== patience) throw error;
      });
      currentStep.value = 2;
    } catch (error) {
      ext.logError('[consistencyCali] 已对齐保存失败', error);
      ext.message.error('device.lr320.focus_calibration.step2_error');
    } finally {
      alignedLoading.value = false;
    }
  }

  onBeforeUnmount(() => {
    leaving.abort();
    if (isRunning.value) cancelProgress();
    // The head may still be on its way to its zero.
    else if (currentStep.value === 0) service.cancel();
    ticker.stop();
    showResult();
  });

  return {
    ...{ currentStep, progress, isRunning, isZReset, alignedLoading, consistencyResultUrl },
    ...{ startCalibration, cancelProgress, handleZReset, handleMisaligned, handleAligned },
  };
}

import { watch, watchEffect } from 'vue';
import { isKnownPallet } from '../checks/plates';
import { UvDeviceState } from '../model/device-states';
import type { UvInfo } from '../uv-info';
import type { UvPrinter } from '../uv-printer';

/** An opened lid may have it pause ahead of a print, too. */
const begunModes: readonly unknown[] = [UvDeviceState.WORK_PLAY, UvDeviceState.WORK_DRYING];

/** Notes whether something else may have come to lie in the printer: the lid is or was open, or the plate is another one. */
export function watchPlate(ext: Pick<UvPrinter, 'deviceInfo'>, isTouched = false) {
  const { pallet: before } = ext.deviceInfo;
  const plate = { isTouched, end: () => {} };
  const isOther = () => {
    const { lid, pallet = before } = ext.deviceInfo;
    return lid === true || (before !== undefined && pallet !== before);
  };
  plate.end = watch(
    isOther,
    (isNow) => {
      plate.isTouched ||= isNow;
    },
    { immediate: true, flush: 'sync' },
  );
  return plate;
}

/**
 * Until the printer has begun with what it was sent, which it may long make ready, or the link is lost. Calls back with
 * true when the lid is opened before.
 */
export function watchAhead(ext: Pick<UvPrinter, 'deviceInfo'>, onOver: (isOpened: boolean) => void): void {
  const findEnd = () => {
    const { lid, currentDeviceMode, localConnected } = ext.deviceInfo;
    if (begunModes.includes(currentDeviceMode) || localConnected === false) return 'begun';
    return lid === true ? 'opened' : undefined;
  };
  const end = findEnd();
  if (end) {
    onOver(end === 'opened');
    return;
  }
  const stop = watch(
    findEnd,
    (now) => {
      stop();
      onOver(now === 'opened');
    },
    { flush: 'sync' },
  );
}

/** Answers whether another plate lies there than when a print was last at work: its heads would strike a higher one. */
export function watchPrintedPlate(ext: Pick<UvPrinter, 'deviceInfo'>): (taskId: string) => boolean {
  let printed: Pick<UvInfo, 'taskId' | 'pallet'> = {};
  watchEffect(
    () => {
      const { currentDeviceMode, taskId, pallet } = ext.deviceInfo;
      if (currentDeviceMode === UvDeviceState.WORK_PLAY && isKnownPallet(pallet))
        printed = { taskId, pallet };
    },
    { flush: 'sync' },
  );
  return (taskId) => {
    const { pallet } = ext.deviceInfo;
    return taskId === printed.taskId && isKnownPallet(pallet) && pallet !== printed.pallet;
  };
}

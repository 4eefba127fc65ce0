import { watch } from 'vue';
import { UvDeviceState } from '../model/device-states';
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

/** Calls back when the lid is opened before the printer has begun with what it was sent: it may long make that ready. */
export function whenOpenedAhead(ext: Pick<UvPrinter, 'deviceInfo'>, onOpened: () => void): void {
  const findEnd = () => {
    const { lid, currentDeviceMode, localConnected } = ext.deviceInfo;
    if (begunModes.includes(currentDeviceMode) || localConnected === false) return 'begun';
    return lid === true ? 'opened' : undefined;
  };
  if (findEnd()) return;
  const stop = watch(
    findEnd,
    (end) => {
      stop();
      if (end === 'opened') onOpened();
    },
    { flush: 'sync' },
  );
}

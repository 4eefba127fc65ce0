import { watch } from 'vue';
import type { UvPrinter } from '../uv-printer';

/** Notes whether something else may have come to lie in the printer: the lid is or was open, or the plate is another one. */
export function watchPlate(ext: Pick<UvPrinter, 'deviceInfo'>) {
  const { pallet: before } = ext.deviceInfo;
  const plate = { isTouched: false, end: () => {} };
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

import { watch } from 'vue';
import { CheckCode, type CommonErrorEntry, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { LaserWith } from '../device/laser-with';

export const lidOpened: CommonErrorEntry = { code: 'LR_GAP_OPEN', msg: 'the lid was opened' };
export const linkLost: CommonErrorEntry = { code: CheckCode.connect!, msg: 'device not connected' };

// Old firmware may send this setting as a number.
export const isLidOpen = ({ deviceInfo }: Pick<LaserWith, 'deviceInfo'>) =>
  Boolean(deviceInfo.gapCheck) && deviceInfo.gapClose === false;

/**
 * To be called after a wait, right before something moves or shines: somebody may have opened the lid since the checks. Only
 * for machines that work with a closed lid.
 */
export function assertStillClosed(ext: Pick<LaserWith<'subType'>, 'deviceInfo' | 'subType'>): void {
  if (ext.subType === '001' && isLidOpen(ext)) raiseCommonError(lidOpened);
}

/** Calls back when the lid is opened while its check is on, or when the link is lost. */
export function whenOpenedOrLost(
  ext: Pick<LaserWith, 'deviceInfo'>,
  onEnd: (reason: CommonErrorEntry) => void,
): () => void {
  const stops = [
    watch(
      () => isLidOpen(ext),
      (isOpenNow) => isOpenNow && onEnd(lidOpened),
      { flush: 'sync' },
    ),
    watch(
      () => ext.deviceInfo.connected === false,
      (isLost) => isLost && onEnd(linkLost),
      { flush: 'sync' },
    ),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

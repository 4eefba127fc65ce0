import { watch } from 'vue';
import { CheckCode, type CommonErrorEntry, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { LaserWith } from '../device/laser-with';

export const lidOpened: CommonErrorEntry = { code: 'LR_GAP_OPEN', msg: 'the lid was opened' };
export const linkLost: CommonErrorEntry = { code: CheckCode.connect!, msg: 'device not connected' };

// Old firmware may tell the check as a number.
export const isLidOpen = ({ deviceInfo }: Pick<LaserWith, 'deviceInfo'>) =>
  Boolean(deviceInfo.gapCheck) && deviceInfo.gapClose === false;

/**
 * Belongs between a wait and what moves or shines behind it, on the machines with a closed lid: somebody may have opened
 * it since the checks.
 */
export function assertStillClosed(ext: Pick<LaserWith<'subType'>, 'deviceInfo' | 'subType'>): void {
  if (ext.subType === '001' && isLidOpen(ext)) raiseCommonError(lidOpened);
}

/** Calls back once the lid is opened, where the machine has it closed for its work, or the link is lost. */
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

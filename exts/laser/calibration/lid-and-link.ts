import { watch } from 'vue';
import { CheckCode, type CommonErrorEntry } from '@/ext-framework/core/checks/common-error';
import type { LaserWith } from '../device/laser-with';

const lidOpened: CommonErrorEntry = { code: 'LR_GAP_OPEN', msg: 'the lid was opened' };
export const linkLost: CommonErrorEntry = { code: CheckCode.connect!, msg: 'device not connected' };

/** Calls back once the lid is opened, where the machine has it closed for its work, or the link is lost. */
export function whenOpenedOrLost(
  { deviceInfo }: Pick<LaserWith, 'deviceInfo'>,
  onEnd: (reason: CommonErrorEntry) => void,
): () => void {
  // Old firmware may tell the check as a number.
  const isOpen = () => Boolean(deviceInfo.gapCheck) && deviceInfo.gapClose === false;
  const stops = [
    watch(isOpen, (isOpenNow) => isOpenNow && onEnd(lidOpened), { flush: 'sync' }),
    watch(
      () => deviceInfo.connected === false,
      (isLost) => isLost && onEnd(linkLost),
      { flush: 'sync' },
    ),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

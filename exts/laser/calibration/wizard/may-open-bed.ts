import type { SabloMaxDevice } from '../../device/sablo-max-device';
import type { Engraving } from '../engraving';

const WORKING = 'device.process.device_is_working';

/** On the first pages the user clears the bed, so the machine must not be working. Its own marks can be stopped there. */
export function mayOpenBed(ext: SabloMaxDevice, engraving?: Engraving): boolean {
  engraving?.takeUp();
  if (!ext.isInUse || engraving?.isUnderWay) return true;
  ext.message.info(WORKING);
  // The report of the job's end may have got lost, so the state is read again for the next tap.
  void ext.delivery.hearState();
  return false;
}

/** Replaces the instructions if another phone's job or focus has begun while the page is open. */
export const bedTexts = (ext: SabloMaxDevice, texts: readonly string[], isOwnWork = false) =>
  (ext.isInUse || ext.isMoving) && !isOwnWork ? [WORKING] : texts;

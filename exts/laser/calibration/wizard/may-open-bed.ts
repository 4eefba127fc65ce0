import type { SabloMaxDevice } from '../../device/sablo-max-device';
import type { Engraving } from '../engraving';

const WORKING = 'device.process.device_is_working';

/** The first pages have the user clear the bed. Marks that the machine has gone on with are stopped there. */
export function mayOpenBed(ext: SabloMaxDevice, engraving?: Engraving): boolean {
  engraving?.takeUp();
  if (!ext.isInUse || engraving?.isUnderWay) return true;
  ext.message.info(WORKING);
  // The report of its end may be lost: by the next tap it has told again.
  void ext.delivery.hearState();
  return false;
}

/** A page may be open already when another phone's job begins, or its focusing. */
export const bedTexts = (ext: SabloMaxDevice, texts: readonly string[], isOwnWork = false) =>
  (ext.isInUse || ext.isMoving) && !isOwnWork ? [WORKING] : texts;

import type { FennowHeads } from '../device/fennow-heads';
import { isLaserHeadCode, laserPowerOfHead } from './head-table';

interface UsedHead {
  headCode?: number;
  power?: number;
}

/** What was mounted last is known beyond the connection. */
export function recordUsedHead(ext: FennowHeads, head: UsedHead, persist = true): void {
  const { headCode, power } = head;
  if (!persist || !(headCode || power)) return;
  ext.updateUsedDevice({
    ...head,
    ...(headCode && { historyHeadCode: headCode }),
    ...(power && { historyLaserPower: power }),
  });
}

/** Whether the user has to hear of the head: his design may be made for a laser of another power. */
export function checkLaserChange(headCode: number | undefined, ext: FennowHeads, persist = true): boolean {
  if (!headCode) return false;
  const { historyHeadCode, historyLaserPower } = ext.deviceInfo;
  const power = ext.getLaserPowerCache();
  const own = isLaserHeadCode(headCode) ? laserPowerOfHead(headCode) : undefined;
  const isOther = historyHeadCode !== headCode;
  if (own === undefined) {
    if (isOther) recordUsedHead(ext, { headCode }, persist);
    return false;
  }
  const isChange = !historyHeadCode || (isOther && power !== own);
  ext.logInfo('=> checkLaserChange', headCode, power, own, isChange);
  const isNewPower = historyLaserPower !== own || power !== own;
  recordUsedHead(ext, { headCode, ...(isNewPower && { power: own }) }, persist);
  return isChange;
}

import { timeLeft } from '@/common/timing';
import { waitForMode } from '../checks/settle';
import { UvDeviceState } from '../model/device-states';
import { haltHead, leavesOff, notLeftOff } from '../motion/halt-head';
import type { UvPrinter } from '../uv-printer';
import { ABANDONED_MS, type OpenMode, openMode } from './borrowed-states';

const isScanning = (mode: string) => mode === UvDeviceState.SCAN;

/**
 * Ends what another phone has begun. That phone may not notice, and go on with its next step until one of its scans fails,
 * so its scans are stopped for a while. Its moves look like the printer's own way home, which must not be stopped.
 */
export async function endOthersMode(ext: UvPrinter, mode: OpenMode): Promise<void> {
  await openMode(ext, mode).write(false);
  const { count } = ext.turns;
  const start = Date.now();
  const left = () => timeLeft(ABANDONED_MS, start);
  // A scan that this phone has ordered since goes on, and so does one that is first reported after a sleep of the phone.
  const isMeant = () => ext.turns.count === count && left() > 0;
  while ((await waitForMode(ext, isScanning, left())) && isMeant()) {
    await haltHead(ext, 'stopScan');
    if (!(await leavesOff(ext, (now) => !isScanning(now)))) throw notLeftOff(ext, 'another phone scans on');
  }
}

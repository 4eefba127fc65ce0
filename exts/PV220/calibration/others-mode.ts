import { timeLeft } from '@/common/timing';
import { waitForMode } from '../checks/settle';
import { UvDeviceState } from '../model/device-states';
import { haltHead, leavesOff, notLeftOff } from '../motion/halt-head';
import type { UvPrinter } from '../uv-printer';
import { ABANDONED_MS, type OpenMode, openMode } from './borrowed-states';

const isScanning = (mode: string) => mode === UvDeviceState.SCAN;

/**
 * Ends what another phone has begun. That one may not hear of it and go on with its next step, until a scan of it fails: so
 * scans are stopped for a while. Its moves can't be told from the printer's own way home, which nobody may stop.
 */
export async function endOthersMode(ext: UvPrinter, mode: OpenMode): Promise<void> {
  await openMode(ext, mode).write(false);
  const { count } = ext.turns;
  const start = Date.now();
  const left = () => timeLeft(ABANDONED_MS, start);
  // What this phone has ordered since goes on, as does what is only heard of behind a sleep.
  const isMeant = () => ext.turns.count === count && left() > 0;
  while ((await waitForMode(ext, isScanning, left())) && isMeant()) {
    await haltHead(ext, 'stopScan');
    if (!(await leavesOff(ext, (now) => !isScanning(now)))) throw notLeftOff(ext, 'another phone scans on');
  }
}

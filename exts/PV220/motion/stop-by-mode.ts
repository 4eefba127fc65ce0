import type { UvPrinter } from '../uv-printer';
import { type Halt, haltHead } from './halt-head';

/** By what the printer is at, how its head is stopped. A print ends in other ways. */
const stops: Readonly<Partial<Record<string, Halt>>> = {
  Scan: 'stopScan',
  Motion: 'stopMotion',
  Measure: 'cancelMeasure',
};

/** Never fails: who cancels has more to do. */
export async function stopByMode(ext: UvPrinter, tag: string): Promise<void> {
  const { [ext.deviceInfo.currentDeviceMode ?? '']: stop } = stops;
  if (!stop) return;
  await haltHead(ext, stop).catch((error) =>
    ext.logError(`${tag} stop command during cancel failed (ignored)`, error),
  );
}

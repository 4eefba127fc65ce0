import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';
import { type Halt, haltHead } from './halt-head';

/** By what the printer is at, how its head is stopped. A print ends in other ways. */
const stops: Readonly<Partial<Record<string, readonly Halt[]>>> = {
  Scan: ['stopScan'],
  Motion: ['stopMotion'],
  Measure: ['cancelMeasure'],
};

/** Never fails: who cancels has more to do. `atRest` stops what was ordered and doesn't show in its state yet. */
export async function stopByMode(ext: UvPrinter, tag: string, atRest: readonly Halt[] = []): Promise<void> {
  const { currentDeviceMode = UvDeviceState.IDLE } = ext.deviceInfo;
  const { [currentDeviceMode]: halts = currentDeviceMode === UvDeviceState.IDLE ? atRest : [] } = stops;
  for (const halt of halts) {
    await haltHead(ext, halt).catch((error) =>
      ext.logError(`${tag} stop command during cancel failed (ignored)`, error),
    );
  }
}

import { askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { UvPrinter } from '../uv-printer';

export type Halt = 'stopMotion' | 'stopScan' | 'cancelMeasure' | 'cancelCalibration';

/** Also through the cloud while the LAN keeps silent: until that shows, the head would go on. */
export async function haltHead(ext: UvPrinter, request: Halt): Promise<void> {
  await askByEveryRoad(ext, request, {});
}

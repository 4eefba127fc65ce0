import { withTimeout } from '@/common/timing';
import { UnansweredError } from '@/ext-framework/processing/delivery/job-requests';
import { askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { UvPrinter } from '../uv-printer';

export type Halt = 'stopMotion' | 'stopScan' | 'cancelMeasure' | 'cancelCalibration';

/** Who has pressed "stop" stands beside the printer and has to know soon that it hasn't heard. */
const ANSWER_MS = 8000;

/** Also through the cloud while the LAN keeps silent: until that shows, the head would go on. */
export async function haltHead(ext: UvPrinter, request: Halt): Promise<void> {
  await withTimeout(
    askByEveryRoad(ext, request, {}),
    ANSWER_MS,
    new UnansweredError(`${request}: no answer`),
  );
}

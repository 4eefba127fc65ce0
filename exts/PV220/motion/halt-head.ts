import { failureText } from '@/common/failure-text';
import { withTimeout } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { UnansweredError } from '@/ext-framework/processing/delivery/job-requests';
import { askByEveryRoad, type Road } from '@/ext-framework/processing/delivery/roads';
import { waitForMode } from '../checks/settle';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter } from '../uv-printer';

export type Halt = 'stopMotion' | 'stopScan' | 'cancelMeasure' | 'cancelCalibration' | 'whiteInkCycle';

/** Who has pressed "stop" stands beside the printer and has to know soon that it hasn't heard. */
const ANSWER_MS = 8000;
const REST_MS = 5000;
/** What the printer is no longer at behind its answer. The other stops end what may take its time. */
const ended: Readonly<Partial<Record<Halt, readonly string[]>>> = {
  stopMotion: [UvDeviceState.MOTION, UvDeviceState.SCAN],
  whiteInkCycle: [UvDeviceState.CLEAN],
};

/** Also through the cloud while the LAN keeps silent: until that shows, the head would go on. */
export async function haltHead(ext: UvPrinter, request: Halt, order: DeviceRequest = {}): Promise<Road> {
  const road = await withTimeout(
    askByEveryRoad(ext, request, order),
    ANSWER_MS,
    new UnansweredError(`${request}: no answer`),
  );
  // While it measured, a rest did not count.
  ext.modeWatch.isRanging = false;
  // Its own report comes by the silent one.
  if (road === 'own') await assertEnded(ext, request);
  return road;
}

/** It may have answered and go on all the same. */
async function assertEnded(ext: UvPrinter, request: Halt): Promise<void> {
  const isOver = (mode = '') => !ended[request]?.includes(mode);
  if (isOver(ext.deviceInfo.currentDeviceMode)) return;
  askForMode(ext);
  if (!(await waitForMode(ext, isOver, REST_MS))) throw new UnansweredError(`${request}: it goes on`);
}

/** The report that the printer has made by itself may be lost. */
export function askForMode(ext: UvPrinter): void {
  ext.apis!.syncDeviceState().catch((error) => ext.logWarn('syncDeviceState', failureText(error)));
}

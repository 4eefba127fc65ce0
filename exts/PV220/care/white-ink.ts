import { sleep } from '@/common/timing';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { leaveCalibrationMode, sayNotStopped } from '../calibration/calibration-mode';
import { CleanKind, type HeadSelector, UvSku } from '../model/hardware';
import { setInkStackHeadCover } from '../motion/absolute-move';
import { unlessAborted } from '../motion/cancellation';
import { haltHead, RestUnseenError } from '../motion/halt-head';
import type { UvPrinter } from '../uv-printer';
import { guideHeadsOf, selectorOf } from './guide-heads';
import { cleanForGuide, type GuideTask } from './guided-printer';

const TAG = '[pv220][ink-guide]';
export const WHITE_INK_CYCLE_MS = 90_000;
/** With the cleaning that a garment head needs first. */
const GARMENT_BUDGET_MS = 230_000;

/** Where white ink runs; 0 stands for both roads. */
const whiteInkRoads: Readonly<Record<UvSku, number>> = {
  [UvSku.SINGLE_UV]: 1,
  [UvSku.DOUBLE_UV]: 0,
  [UvSku.DOUBLE_UV_DTG]: 0,
};

/** White ink settles in its road until it is pumped around. */
export async function circulateWhiteInk(task: GuideTask<'moisturizing' | 'cycling'>): Promise<void> {
  const { ext, signal, onPhase } = task;
  const { sku = UvSku.SINGLE_UV } = ext.deviceInfo;
  await setInkStackHeadCover(ext);
  signal.throwIfAborted();
  const isGarment = sku === UvSku.DOUBLE_UV_DTG;
  const budget = isGarment ? sleep(GARMENT_BUDGET_MS) : undefined;
  if (isGarment) {
    onPhase('moisturizing');
    await moisturize(task, selectorOf(guideHeadsOf(sku)));
  }
  onPhase('cycling');
  const inkRoad = whiteInkRoads[sku];
  const data = { action: 'on', time: WHITE_INK_CYCLE_MS, inkRoad };
  const orders = new StoppableOrders();
  try {
    // The printer may answer at once or when the pump has stopped.
    const begun = orders.send(() => ext.apis!.whiteInkCycle({ data }));
    const cycle = [begun, sleep(WHITE_INK_CYCLE_MS), budget];
    await unlessAborted(Promise.all(cycle), signal);
  } catch (error) {
    await orders.cancel(() => stopPump(ext, inkRoad));
    throw error;
  }
}

/** The order that ends a calibration also ends a cleaning. */
async function moisturize(task: GuideTask<never>, head: HeadSelector): Promise<void> {
  const { ext, signal } = task;
  const stop = () => void leaveCalibrationMode(ext);
  signal.addEventListener('abort', stop);
  try {
    await cleanForGuide(task, { action: CleanKind.INITIALIZATION, head });
  } finally {
    signal.removeEventListener('abort', stop);
  }
}

async function stopPump(ext: UvPrinter, inkRoad: number): Promise<void> {
  const wasLost = ext.isDeviceDisconnected();
  try {
    await haltHead(ext, 'whiteInkCycle', { data: { action: 'off', inkRoad } });
  } catch (error) {
    ext.logError(`${TAG} the pump goes on until its time is over`, error);
    if (!wasLost && !(error instanceof RestUnseenError)) sayNotStopped(ext);
  }
}

import { sleep } from '@/common/timing';
import { LateWork } from '@/ext-framework/core/runs/late-work';
import { StoppableOrders } from '@/ext-framework/core/runs/stoppable-orders';
import { endForUser, leaveCalibrationMode } from '../calibration/calibration-mode';
import { UvDeviceState } from '../model/device-states';
import { CleanKind, type HeadSelector, UvSku } from '../model/hardware';
import { setInkStackHeadCover } from '../motion/absolute-move';
import { unlessAborted } from '../motion/cancellation';
import { haltHead } from '../motion/halt-head';
import { guideHeadsOf, selectorOf } from './guide-heads';
import { cleanForGuide, type GuideTask } from './guided-printer';

export const WHITE_INK_CYCLE_MS = 90_000;
/** Includes the cleaning that a garment head needs first. */
const GARMENT_BUDGET_MS = 230_000;

/** The ink road that holds white ink; 0 stands for both. */
const whiteInkRoads: Readonly<Record<UvSku, number>> = {
  [UvSku.SINGLE_UV]: 1,
  [UvSku.DOUBLE_UV]: 0,
  [UvSku.DOUBLE_UV_DTG]: 0,
};

/** Pumps the white ink around, as it settles in its road. */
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
  const isPumping = () => ext.deviceInfo.currentDeviceMode === UvDeviceState.CLEAN;
  const late = new LateWork(isPumping, { countOrders: () => ext.turns.count, hasSteps: true });
  const orders = new StoppableOrders(late);
  try {
    // The printer may answer at once, or only when the pump has stopped.
    const begun = orders.send(() => ext.apis!.whiteInkCycle({ data }));
    const cycle = [begun, sleep(WHITE_INK_CYCLE_MS), budget];
    await unlessAborted(Promise.all(cycle), signal);
  } catch (error) {
    const stopPump = () => haltHead(ext, 'whiteInkCycle', { data: { action: 'off', inkRoad } });
    // Otherwise the pump would run for the rest of its time, and nothing else could stop it.
    await orders.cancel(() => endForUser(ext, stopPump));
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

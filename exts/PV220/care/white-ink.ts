import { sleep } from '@/common/timing';
import { CleanKind, UvSku } from '../model/hardware';
import { setInkStackHeadCover } from '../motion/absolute-move';
import { unlessAborted } from '../motion/cancellation';
import { guideHeadsOf, selectorOf } from './guide-heads';
import { cleanForGuide, type GuideTask } from './guided-printer';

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
  const end = Date.now() + (isGarment ? GARMENT_BUDGET_MS : WHITE_INK_CYCLE_MS);
  if (isGarment) {
    onPhase('moisturizing');
    const head = selectorOf(guideHeadsOf(sku));
    await cleanForGuide(task, { action: CleanKind.INITIALIZATION, head });
  }
  onPhase('cycling');
  const order = { action: 'on', time: WHITE_INK_CYCLE_MS, inkRoad: whiteInkRoads[sku] };
  const rest = Math.max(end - Date.now(), WHITE_INK_CYCLE_MS);
  // The printer may answer at once or when the pump has stopped.
  const cycled = Promise.all([ext.apis!.whiteInkCycle({ data: order }), sleep(rest)]);
  await unlessAborted(cycled, signal);
}

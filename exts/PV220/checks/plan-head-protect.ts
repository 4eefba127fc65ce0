import { HeadState, UvSku } from '../model/hardware';
import type { PrintHead } from '../uv-info';
import { inkRoadsForMode } from './ink-slots';
import type { HeadProtectPlan } from './precheck-notes';

const HEAD_SWITCH_SECONDS = 180;

/** What is known of a print before it begins. */
export interface PlannedPrint {
  mode: string;
  sku: unknown;
  /** 0 for both heads, else the number of the head. */
  headType: number;
  /** 0 while it isn't known. */
  estimatedSeconds: number;
  /** A head that stands still for longer dries out. */
  thresholdSeconds: number;
}

/** The ink road that prints. */
function targetRoadOf({ mode, sku, headType }: PlannedPrint): number | undefined {
  if (sku !== UvSku.DOUBLE_UV) return inkRoadsForMode(mode, sku)[0];
  return headType === 1 || headType === 2 ? headType : undefined;
}

/** Which heads have to be woken or put to sleep before the print; nothing when all is well. */
export function planHeadProtect(
  heads: readonly PrintHead[],
  print: PlannedPrint,
): HeadProtectPlan | undefined {
  const { sku, estimatedSeconds, thresholdSeconds } = print;
  const target = targetRoadOf(print);
  if (!target) return undefined;
  const isIn = (road: number, state: number) =>
    heads.some((head) => head.ink_road === road && head.exit_state === true && head.work_state === state);
  const hasGarmentHead = sku === UvSku.DOUBLE_UV_DTG;
  const other = target === 1 ? 2 : 1;
  const wake = isIn(target, HeadState.ASLEEP) ? [target] : [];
  const sleep: number[] = [];
  if ((hasGarmentHead || sku === UvSku.DOUBLE_UV) && isIn(other, HeadState.AWAKE)) {
    const isLong = estimatedSeconds > 0 && estimatedSeconds > thresholdSeconds;
    if (isLong || (hasGarmentHead && other === 2)) sleep.push(other);
    else if (!hasGarmentHead) return undefined;
  }
  // The UV head wakes by itself when the one for garments goes to sleep.
  if (hasGarmentHead && target === 1 && sleep.includes(2)) wake.length = 0;
  if (!wake.length && !sleep.length) return undefined;
  const etaSec = HEAD_SWITCH_SECONDS * (wake.length + sleep.length);
  return { wake, sleep, etaSec, sku: typeof sku === 'number' ? sku : -1, target };
}

import type { PlainRecord } from '@/common/records';
import type { HeadNumber } from './guide-heads';

const LOW = 1;
const EMPTY = 2;

/** The texts of the printer's own alarms. */
const keys: Readonly<Record<HeadNumber, { low: string; missing: string }>> = {
  1: { low: 'device.pv220.5124.content', missing: 'device.pv220.5128.content' },
  2: { low: 'device.pv220.5125.content', missing: 'device.pv220.5129.content' },
};

/** Each head has a cartridge of its own. Answers what is wrong with the first one that keeps its head from working. */
export function moisturizingFault(
  tanks: readonly (PlainRecord | undefined)[] | undefined,
  heads: readonly HeadNumber[],
): string | undefined {
  for (const head of heads) {
    const { exist, level } = tanks?.[head - 1] ?? {};
    if (exist !== true || level === EMPTY) return keys[head].missing;
    if (level === LOW) return keys[head].low;
  }
  return undefined;
}

/**
 * As `moisturizingFault`, for heads that are to sleep in the liquid. A low level is enough for that, and an unknown one is
 * accepted.
 */
export function missingLiquid(
  tanks: readonly (PlainRecord | undefined)[] | undefined,
  heads: readonly HeadNumber[],
): string | undefined {
  const dry = heads.find((head) => {
    const { exist, level } = tanks?.[head - 1] ?? {};
    return exist === false || level === EMPTY;
  });
  return dry && keys[dry].missing;
}

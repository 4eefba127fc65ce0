import { askTwice } from '@/common/timing';

/**
 * Whether something is in the machine's way, such as an open lid or a missing plate. Asked twice, so that a lost answer
 * doesn't let a job begin. Without an answer the last report counts. If there was none either, something may be in the way.
 */
export async function isInTheWay(
  ask: () => Promise<boolean | undefined>,
  lastReport: () => boolean | undefined,
): Promise<boolean> {
  const answer = await askTwice(ask).catch(() => undefined);
  return answer ?? lastReport() ?? true;
}

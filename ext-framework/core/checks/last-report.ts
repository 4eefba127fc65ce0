import { askTwice } from '@/common/timing';

/**
 * Whether something stands in the way of the machine: an open lid, a missing plate. One lost answer must not let a job past
 * it. Without any its last report counts, and what it has never told of may be in the way.
 */
export async function isInTheWay(
  ask: () => Promise<boolean | undefined>,
  lastReport: () => boolean | undefined,
): Promise<boolean> {
  const answer = await askTwice(ask).catch(() => undefined);
  return answer ?? lastReport() ?? true;
}

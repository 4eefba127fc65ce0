/**
 * Whether something stands in the way of the machine: an open lid, a missing plate. Without an answer its last report
 * counts, and what it has never told of may be in the way.
 */
export async function isInTheWay(
  ask: () => Promise<boolean | undefined>,
  lastReport: () => boolean | undefined,
): Promise<boolean> {
  const answer = await ask().catch(() => undefined);
  return answer ?? lastReport() ?? true;
}

/** The head file counts as the first pass. */
export const HEAD_PASS = 1;
const PASS_MARK = 'passdata';

/** The number before ".pd"; 0 if there is none. */
export const passIndexOfFile = (name: string): number => Number(/(\d+)\.pd$/.exec(name)?.[1] ?? 0);

/** The passes that are still to be sent, in the order in which they are printed. */
export function newPasses(names: readonly string[], sent: ReadonlySet<string>): string[] {
  return names
    .filter((name) => name.includes(PASS_MARK) && !sent.has(name))
    .sort((one, other) => passIndexOfFile(one) - passIndexOfFile(other));
}

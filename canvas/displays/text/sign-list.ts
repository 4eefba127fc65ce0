import type { TextPart } from './text-part';

/**
 * Finds or makes a display for each sign. Those before and after a change are kept, so that typing makes only one new
 * display.
 */
export function reuseSigns(
  old: readonly TextPart[],
  signs: readonly string[],
  make: (sign: string) => TextPart,
): { parts: TextPart[]; unused: TextPart[] } {
  const shorter = Math.min(old.length, signs.length);
  let before = 0;
  while (before < shorter && old[before]!.sign === signs[before]) before++;
  let after = 0;
  while (after < shorter - before && old.at(-1 - after)!.sign === signs.at(-1 - after)) after++;

  const pool = new Map<string, TextPart[]>();
  for (const part of old.slice(before, old.length - after)) {
    const same = pool.get(part.sign);
    if (same) same.push(part);
    else pool.set(part.sign, [part]);
  }
  const changed = signs
    .slice(before, signs.length - after)
    .map((sign) => pool.get(sign)?.shift() ?? make(sign));
  return {
    parts: [...old.slice(0, before), ...changed, ...old.slice(old.length - after)],
    unused: [...pool.values()].flat(),
  };
}

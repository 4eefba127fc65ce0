/** A printer has fewer of everything, and a wrong number must not fill the memory. */
const LAST_SLOT = 31;

/** A whole number of a slot, also as a text. */
export function slotOf(value: unknown): number | undefined {
  const isText = typeof value === 'string' && value.trim() !== '';
  const slot = isText ? Number(value) : value;
  return typeof slot === 'number' && Number.isInteger(slot) && slot >= 0 && slot <= LAST_SLOT
    ? slot
    : undefined;
}

/** A copy with the fields merged over those of one slot. Slots before it that nobody has told of are empty. */
export function mergeIntoSlot<T extends object>(list: readonly T[], slot: number, fields: T): T[] {
  const merged = [...list];
  while (merged.length <= slot) merged.push({} as T);
  merged[slot] = { ...merged[slot], ...fields };
  return merged;
}

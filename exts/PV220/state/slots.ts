/** No printer has more slots, and a wrong number must not fill the memory. */
const LAST_SLOT = 31;

/** The number of a slot, which may also come as text. */
export function slotOf(value: unknown): number | undefined {
  const isText = typeof value === 'string' && value.trim() !== '';
  const slot = isText ? Number(value) : value;
  return typeof slot === 'number' && Number.isInteger(slot) && slot >= 0 && slot <= LAST_SLOT
    ? slot
    : undefined;
}

/** A copy of the list with the fields merged into one slot. Slots before it that are still missing become empty ones. */
export function mergeIntoSlot<T extends object>(list: readonly T[], slot: number, fields: T): T[] {
  const merged = [...list];
  while (merged.length <= slot) merged.push({} as T);
  merged[slot] = { ...merged[slot], ...fields };
  return merged;
}

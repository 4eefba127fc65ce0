import { isRecord, type PlainRecord } from '@/common/records';

const isNothing = (value: unknown) => value === '' || value === 0 || value === null || value === undefined;

/**
 * Merges the patch into the record, member by member. Printers report missing values in many ways, so an empty value never
 * clears a known one.
 */
export function mergeTask<T extends object>(record: T, patch: object): T {
  const target = record as PlainRecord;
  for (const [key, value] of Object.entries(patch)) {
    if (key === '__proto__') continue;
    const known = Object.hasOwn(target, key) ? target[key] : undefined;
    const isNested = isRecord(known) && isRecord(value);
    if (isNested || (Array.isArray(known) && Array.isArray(value))) mergeTask(known as object, value);
    else if (!isNothing(value) || known === undefined || known === null) target[key] = value;
  }
  return record;
}

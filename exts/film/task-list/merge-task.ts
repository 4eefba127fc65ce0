import { isRecord, type PlainRecord } from '@/common/records';

const isNothing = (value: unknown) => value === '' || value === 0 || value === null || value === undefined;

/**
 * Takes the patch over into the record, member by member. A printer reports nothing in many ways, so what counts as
 * nothing never clears a known value.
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

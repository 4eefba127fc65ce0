export type PlainRecord = Record<string, unknown>;

/** True for a plain object: no list, no file, no instance of a class. */
export function isRecord(value: unknown): value is PlainRecord {
  if (value === null || typeof value !== 'object') return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** False for an empty record, too: a machine that has lost a document may tell one. */
export const isFilled = (value: unknown): boolean =>
  typeof value === 'object' ? Object.keys(value ?? {}).length > 0 : Boolean(value);

/** A copy in which what is null is missing: so servers write what they don't know. */
export function withoutNulls<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null)) as T;
}

/** For names from outside, which may also be those of an object's own methods. */
export function ownEntry<T>(record: Readonly<Record<string, T>> | undefined, name: string): T | undefined {
  return record && Object.hasOwn(record, name) ? record[name] : undefined;
}

/** A new record in which the later ones win, member record by member record; what is not a record is skipped. */
export function mergeRecords(...records: unknown[]): PlainRecord {
  const merged: PlainRecord = {};
  for (const record of records) {
    if (!isRecord(record)) continue;
    for (const [key, value] of Object.entries(record)) {
      if (value !== undefined) merged[key] = isRecord(value) ? mergeRecords(merged[key], value) : value;
    }
  }
  return merged;
}

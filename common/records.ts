export type PlainRecord = Record<string, unknown>;

/** True for plain objects, but not for lists, files or class instances. */
export function isRecord(value: unknown): value is PlainRecord {
  if (value === null || typeof value !== 'object') return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** Also false for an empty record, as a machine that has lost a document may send that. */
export const isFilled = (value: unknown): boolean =>
  typeof value === 'object' ? Object.keys(value ?? {}).length > 0 : Boolean(value);

/** A copy without members that are null. Servers send null for unknown values. */
export function withoutNulls<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null)) as T;
}

/** The own entry for a name from outside. Such a name may be that of an inherited method. */
export function ownEntry<T>(record: Readonly<Record<string, T>> | undefined, name: string): T | undefined {
  return record && Object.hasOwn(record, name) ? record[name] : undefined;
}

/**
 * Merges records into a new one, including nested records. Later values replace earlier ones. Anything that isn't a record
 * is skipped.
 */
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

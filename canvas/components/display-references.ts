import { isRecord } from '@/common/records';

/** What a user writes is no reference, whatever it begins with. */
const PLAIN_TEXT = 'text';

/** Puts the display in the place of each "$1", counted from 1, and null where there is none. */
export function processDisplayReferences<P extends Record<string, unknown>>(
  params: P,
  displays: readonly unknown[],
): P {
  const resolve = (value: unknown): unknown => {
    if (typeof value === 'string' && value.startsWith('$')) {
      return displays[Number.parseInt(value.slice(1), 10) - 1] ?? null;
    }
    if (Array.isArray(value)) return value.map(resolve);
    return isRecord(value) ? processDisplayReferences(value, displays) : value;
  };
  for (const name of Object.keys(params)) {
    if (name !== PLAIN_TEXT) (params as Record<string, unknown>)[name] = resolve(params[name]);
  }
  return params;
}

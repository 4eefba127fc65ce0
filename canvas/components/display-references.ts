import { isRecord } from '@/common/records';

/** The key of texts that the user has written. They are no references, even if they begin with "$". */
const PLAIN_TEXT = 'text';

/** Replaces each "$1" by the display with that number, counted from 1, or by null if there is none. */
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

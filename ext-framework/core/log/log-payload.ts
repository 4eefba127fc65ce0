const MAX_ITEMS = 10;

const tagOf = (value: unknown) => Object.prototype.toString.call(value).slice(8, -1);

/** True for records, lists and plain values, but not for maps, dates, buffers or functions. */
export function isLoggableValue(value: unknown): boolean {
  if (value === null || (typeof value !== 'object' && typeof value !== 'function')) return true;
  return ['Object', 'Array'].includes(tagOf(value));
}

/** A shortened copy that the log file can take. Throws for a value that contains itself. */
export function sanitizeLogPayload(value: unknown): unknown {
  return trim(value, []);
}

function trim(value: unknown, owners: readonly object[]): unknown {
  if (value === null || typeof value !== 'object') return value;
  if (owners.includes(value)) throw new TypeError('the value refers back to itself');
  const inside = [...owners, value];
  if (Array.isArray(value)) {
    const kept = value.slice(0, MAX_ITEMS).map((item) => trim(item, inside));
    if (value.length > MAX_ITEMS) kept.push(`... ${value.length - MAX_ITEMS} more data.`);
    return kept.filter(isLoggableValue);
  }
  if (value instanceof Error || tagOf(value) === 'Error') {
    const { message, stack } = value as Error;
    return { message, stack };
  }
  if (!isLoggableValue(value)) return value;
  const entries = Object.entries(value);
  const kept = entries.slice(0, MAX_ITEMS).map(([key, item]) => [key, trim(item, inside)] as const);
  const more = entries.slice(MAX_ITEMS).map(([key]) => key);
  return {
    ...Object.fromEntries(kept.filter(([, item]) => isLoggableValue(item))),
    ...(more.length > 0 && { '... more': more }),
  };
}

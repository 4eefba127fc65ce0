/** Turns what an extension answered into the type that the response declares. */
export type Shape<T = unknown> = (value: unknown) => T;

export const text: Shape<string> = (value) => (typeof value === 'string' ? value : '');
export const textOrNull: Shape<string | null> = (value) => text(value) || null;
/** Any value as text; nothing is the empty text. */
export const asText: Shape<string> = (value) => String(value ?? '');
export const number: Shape<number> = (value) => numberOrNull(value) ?? 0;
export const numberOrNull: Shape<number | null> = (value) =>
  Number.isFinite(value) ? (value as number) : null;
export const flag: Shape<boolean> = Boolean;

// Fields that are left out of the answer unless they are of their type.
export const optionalText: Shape<string | undefined> = (value) =>
  typeof value === 'string' ? value : undefined;
export const optionalNumber: Shape<number | undefined> = (value) => numberOrNull(value) ?? undefined;
export const optionalFlag: Shape<boolean | undefined> = (value) =>
  typeof value === 'boolean' ? value : undefined;

/** An estimate in seconds, rounded up. */
export const wholeSeconds: Shape<number | null> = (value) => {
  const seconds = numberOrNull(value);
  return seconds === null ? null : Math.ceil(seconds);
};

export function numberOr(fallback: number): Shape<number> {
  return (value) => numberOrNull(value) ?? fallback;
}

export function list<T>(item: Shape<T>): Shape<T[]> {
  return (value) => (Array.isArray(value) ? value.map(item) : []);
}

/** A record of exactly these fields; a field whose shape gives undefined stays out of the answer. */
export function record<T extends Record<string, unknown>>(fields: { [K in keyof T]: Shape<T[K]> }): Shape<T> {
  const shapes = Object.entries(fields);
  return (value) => {
    const source = (value ?? {}) as Record<string, unknown>;
    const result: Record<string, unknown> = {};
    for (const [name, shape] of shapes) result[name] = shape(source[name]);
    return result as T;
  };
}

/** The whole answer as the one field of a record. */
export function wrapped<N extends string, T>(name: N, shape: Shape<T>): Shape<Record<N, T>> {
  return (value) => ({ [name]: shape(value) }) as Record<N, T>;
}

/** Converts an extension's result to the type that the response declares. */
export type Shape<T = unknown> = (value: unknown) => T;

export const text: Shape<string> = (value) => (typeof value === 'string' ? value : '');
export const textOrNull: Shape<string | null> = (value) => text(value) || null;
/** Any value as text; null and undefined as the empty text. */
export const asText: Shape<string> = (value) => String(value ?? '');
export const number: Shape<number> = (value) => numberOrNull(value) ?? 0;
export const numberOrNull: Shape<number | null> = (value) =>
  Number.isFinite(value) ? (value as number) : null;
export const flag: Shape<boolean> = Boolean;

// These fields are left out of the answer if they don't have the right type.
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

/** A record with exactly these fields. A field whose shape returns undefined is left out. */
export function record<T extends Record<string, unknown>>(fields: { [K in keyof T]: Shape<T[K]> }): Shape<T> {
  const shapes = Object.entries(fields);
  return (value) => {
    const source = (value ?? {}) as Record<string, unknown>;
    const result: Record<string, unknown> = {};
    for (const [name, shape] of shapes) result[name] = shape(source[name]);
    return result as T;
  };
}

/** A record whose only field is the whole answer. */
export function wrapped<N extends string, T>(name: N, shape: Shape<T>): Shape<Record<N, T>> {
  return (value) => ({ [name]: shape(value) }) as Record<N, T>;
}

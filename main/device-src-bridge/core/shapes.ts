/** Turns what an extension answered into the type that the response declares. */
export type Shape<T = unknown> = (value: unknown) => T;

export const text: Shape<string> = (value) => (typeof value === 'string' ? value : '');
export const textOrNull: Shape<string | null> = (value) => text(value) || null;
export const number: Shape<number> = (value) => numberOrNull(value) ?? 0;
export const numberOrNull: Shape<number | null> = (value) =>
  Number.isFinite(value) ? (value as number) : null;
export const flag: Shape<boolean> = Boolean;

export function list<T>(item: Shape<T>): Shape<T[]> {
  return (value) => (Array.isArray(value) ? value.map(item) : []);
}

/** A record of exactly these fields; a field whose shape gives undefined stays out of the answer. */
export function record<T extends Record<string, unknown>>(fields: { [K in keyof T]: Shape<T[K]> }): Shape<T> {
  return (value) => {
    const source = (value ?? {}) as Record<string, unknown>;
    return Object.fromEntries(
      Object.entries(fields).map(([name, shape]) => [name, shape(source[name])]),
    ) as T;
  };
}

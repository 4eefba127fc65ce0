/** The values of an `as const` set. */
export type ValueOf<T> = T[keyof T];

/** A set of texts in which every value equals its name. */
export function nameSet<const N extends string>(...names: N[]): { readonly [K in N]: K } {
  return Object.fromEntries(names.map((name) => [name, name])) as { [K in N]: K };
}

/** Whether a value from outside belongs to the set. Upper and lower case matter. */
export function isValueOf<T extends object>(set: T, value: unknown): value is T[keyof T] {
  return Object.values(set).includes(value);
}

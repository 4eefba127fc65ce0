/** The values of a control as a list. Null, undefined and an empty list all mean that nothing is chosen. */
export function chosenValues<T>(value: readonly T[] | T | null | undefined): T[] {
  if (value === null || value === undefined) return [];
  return Array.isArray(value) ? [...value] : [value as T];
}

/** The values of a control as a list. Nothing chosen may come as null, as undefined or as an empty list. */
export function chosenValues<T>(value: readonly T[] | T | null | undefined): T[] {
  if (value === null || value === undefined) return [];
  return Array.isArray(value) ? [...value] : [value as T];
}

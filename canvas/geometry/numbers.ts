/** `precision` counts significant digits for values below 1, and decimals for others. */
export function toPrecisionNumber(value: number, precision?: number): number {
  if (!Number.isFinite(value) || precision === undefined || !Number.isFinite(precision)) return Number(value);
  // With precision 3, 0.012345 becomes 0.0123 and 12.345678 becomes 12.346. Precision 0 must use
  // `toFixed`, as `toPrecision(0)` throws.
  const isSmall = Math.abs(value) < 1 && precision > 0;
  return Number(isSmall ? value.toPrecision(precision) : value.toFixed(precision));
}

export function roundTo(value: number, decimals?: number): number {
  // Zero decimals means no rounding here: 2.6 stays 2.6.
  const isRounded = decimals !== undefined && Number.isFinite(decimals) && decimals > 0;
  return isRounded ? Number(value.toFixed(decimals)) : value;
}

export function approxEqual(a: number, b: number, tolerance = 0.000001): boolean {
  return Math.abs(a - b) < tolerance;
}

export function hasAnyKey(object: object, keys: string[]): boolean {
  // `in` also finds inherited keys and keys whose value is undefined.
  return keys.some((key) => key in object);
}

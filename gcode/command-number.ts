/**
 * A value for a numeric place of a machine command; a missing one counts as 0. Stored values may be texts, and those of a
 * shared project could contain commands of their own.
 */
export function commandNumber(value: unknown, name: string): number {
  const isReadable = value == null || typeof value === 'number' || typeof value === 'string';
  const number = isReadable ? Number(value ?? 0) : Number.NaN;
  if (!Number.isFinite(number)) throw new Error(`${name} is not a number.`);
  // As text this would be "1e-7", of which a machine would only read the 1.
  return Math.abs(number) < 1e-6 ? 0 : number;
}

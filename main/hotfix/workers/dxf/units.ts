/**
 * The size of a drawing unit in millimetres, by the header's $INSUNITS. Drawings in other units, such as yards, are imported
 * unscaled.
 */
const MILLIMETRES: Record<number, number> = {
  1: 25.4,
  2: 304.8,
  5: 10,
  6: 1000,
  13: 0.001,
  14: 100,
};

export function millimetresPerUnit(code: unknown): number {
  return MILLIMETRES[Number(code)] ?? 1;
}

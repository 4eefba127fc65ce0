/** Millimetres of a drawing unit, by the code that the header's $INSUNITS has; any other code is 1. */
const MILLIMETRES: Record<number, number> = {
  1: 25.4,
  2: 304.8,
  5: 10,
  6: 1000,
  9: 0.0254,
  10: 914.4,
  13: 0.001,
  14: 100,
};

export function millimetresPerUnit(code: unknown): number {
  return MILLIMETRES[Number(code)] ?? 1;
}

/** The share of each ink, from 0 to 1, without a printer's profile. */
export function simpleCmyk(r: number, g: number, b: number): [c: number, m: number, y: number, k: number] {
  const c = 1 - r / 255;
  const m = 1 - g / 255;
  const y = 1 - b / 255;
  const k = Math.min(c, m, y);
  if (k === 1) return [0, 0, 0, 1];
  return [(c - k) / (1 - k), (m - k) / (1 - k), (y - k) / (1 - k), k];
}

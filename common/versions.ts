/**
 * Compares versions part by part, by the whole number at the start of each part. An empty text, and a part without a number,
 * equal anything.
 */
export function compareVersion(a = '', b = ''): 1 | -1 | 0 {
  if (!a || !b) return 0;
  const left = a.split('.');
  const right = b.split('.');
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const x = Number.parseInt(left[i] ?? '0', 10);
    const y = Number.parseInt(right[i] ?? '0', 10);
    if (x > y) return 1;
    if (x < y) return -1;
  }
  return 0;
}

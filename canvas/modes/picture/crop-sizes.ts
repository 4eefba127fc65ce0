import type { Size } from '../../geometry/types';

/**
 * The largest size with this ratio that fits into the box. "free" and "primary" return the whole box. Undefined if the text
 * is no ratio.
 */
export function cropSize(ratio: string, { width, height }: Size): Size | undefined {
  if (ratio === 'free' || ratio === 'primary') return { width, height };
  const [a = 0, b = 0, ...more] = ratio.split(':').map(Number);
  if (more.length > 0 || !(a > 0 && b > 0)) return undefined;
  const scale = Math.min(width / a, height / b);
  return { width: a * scale, height: b * scale };
}

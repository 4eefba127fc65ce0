import { parsePathString } from '@/canvas/geometry/path-data';
import { simplifyPath as simplify } from '@/canvas/geometry/simplify-path';
import { transformPath } from '@/canvas/geometry/svg-path';

/**
 * Path data with fewer commands that stays within the tolerance of the original. Leaves out contours that are smaller than
 * `smallest`. Null if the text is no path.
 */
export function simplifyPath(
  dPath: string,
  tolerance: number,
  smallest: number,
  decimals: number,
): string | null {
  try {
    if (!(tolerance >= 0)) throw new Error(`No tolerance: ${tolerance}`);
    const path = parsePathString(dPath);
    if (path.commands.length === 0) throw new Error('No path to simplify');
    const simple = [...simplify(path, { tolerance, smallest })];
    return transformPath(simple, undefined, { fractionPrecision: decimals }).toString();
  } catch (error) {
    console.error('The path could not be simplified:', error);
    return null;
  }
}

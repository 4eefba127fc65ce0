import { groupNestedAreas } from '@/canvas/geometry/nested-areas';
import { parsePathString } from '@/canvas/geometry/path-data';

const PATH_DATA = /<path d="([^"]*)"/;

/**
 * Joins outlines, one SVG text each, into compound paths: an area with its holes becomes one path data text. What
 * encloses nothing comes back as it was, after the others.
 */
export function combinedPath(svgs: string[]): string[] {
  try {
    const pathData = svgs.map((svg) => PATH_DATA.exec(svg)?.[1] ?? '');
    const groups = groupNestedAreas(pathData.map((data) => parsePathString(data)));
    const used = new Set(groups.flat());
    return [
      ...groups.map((group) => group.map((at) => ` ${pathData[at]}`).join('')),
      ...svgs.filter((_, at) => !used.has(at)),
    ];
  } catch (error) {
    console.error('The outlines could not be combined:', error);
    return svgs;
  }
}

import { groupNestedAreas } from '@/canvas/geometry/nested-areas';
import { parsePathString } from '@/canvas/geometry/path-data';

const PATH_DATA = /<path d="([^"]*)"/;

/**
 * Joins outlines, each in its own SVG text, into compound paths: an area and its holes become one path data text. Outlines
 * that enclose nothing are returned unchanged, after the others.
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

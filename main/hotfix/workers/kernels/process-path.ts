import { reverseContour } from '@/canvas/geometry/contour-direction';
import { joinContours } from '@/canvas/geometry/join-contours';
import { appendParsedPath, PathData } from '@/canvas/geometry/path-data';
import { writePath } from '@/canvas/geometry/path-text';
import { transformPath } from '@/canvas/geometry/svg-path';
import { readSvgShapes } from '@/canvas/geometry/svg-shapes';

/** All outlines of one colour, filled or not. */
export interface ProcessedPath {
  /** In units of the document, with all transforms applied. May contain arcs. */
  dPath: string;
  color: string;
  isFilled: boolean;
}

const SMALLEST_GAP = 0.001;
const DECIMALS = 4;

interface Group {
  color: string;
  isFilled: boolean;
  /** Stored as text, which needs a tenth of the memory of parsed commands. */
  closed: string[];
  open: PathData;
  /** The keys of all of them. */
  known: Set<string>;
}

/**
 * The outlines of an SVG document. Open lines are joined if the gap between them is no larger than `precision`. Drawings
 * often contain a shape twice. It would be burnt twice, and loose lines that are doubled would form no closed outline.
 */
export function processPath(svg: string, precision: number): ProcessedPath[] {
  const groups = new Map<string, Group>();
  for (const { dPath, matrix, isFilled, color = 'black' } of readSvgShapes(svg)) {
    const look = `${isFilled} ${color}`;
    let group = groups.get(look);
    if (!group) {
      group = { color, isFilled, closed: [], open: newPath(), known: new Set() };
      groups.set(look, group);
    }
    const parsed = transformPath(dPath, matrix, { fractionPrecision: DECIMALS });
    const path = appendParsedPath(parsed, newPath());
    const key = keyOf(path);
    if (group.known.has(key)) continue;
    group.known.add(key);
    if (/z\s*$/i.test(dPath)) group.closed.push(path.toString());
    else for (const command of path.commands) group.open.addCommand(command);
  }
  return Array.from(groups.values(), ({ color, isFilled, closed, open }) => {
    const joined = joinContours(open, Math.max(precision, SMALLEST_GAP));
    return { dPath: closed.join('') + writePath(joined), color, isFilled };
  }).filter(({ dPath }) => dPath !== '');
}

/** The same for a path that is drawn in the opposite direction. */
function keyOf(path: PathData): string {
  const contours = [...path.iterateContours()];
  return [contours, contours.map(reverseContour)].map((list) => writePath(list.flat())).sort()[0]!;
}

/** Keeps arcs, which are much shorter than the equivalent curves. */
const newPath = () => new PathData({ unArc: false });

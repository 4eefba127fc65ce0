import { reverseContour } from '@/canvas/geometry/contour-direction';
import { joinContours } from '@/canvas/geometry/join-contours';
import { PathData, parsePathString } from '@/canvas/geometry/path-data';
import { writePath } from '@/canvas/geometry/path-text';
import { readSvgShapes } from '@/canvas/geometry/svg-shapes';

/** All outlines of one colour, filled or not. */
export interface ProcessedPath {
  /** In units of the document, with all transforms applied. */
  dPath: string;
  color: string;
  isFilled: boolean;
}

/** Ends that are so near to each other are meant to be one point. */
const SAME_END = 0.001;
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
      group = { color, isFilled, closed: [], open: new PathData(), known: new Set() };
      groups.set(look, group);
    }
    // Arcs become curves before they are rounded: with rounded ends, half a circle would be visibly flatter.
    const path = parsePathString(dPath).transform(matrix, { fractionPrecision: DECIMALS });
    const contours = [...path.iterateContours()];
    const text = writePath(contours.flat());
    // The same for a path that is drawn in the opposite direction.
    const key = [text, writePath(contours.flatMap(reverseContour))].sort()[0]!;
    if (group.known.has(key)) continue;
    group.known.add(key);
    if (/z\s*$/i.test(dPath)) group.closed.push(text);
    else for (const command of path.commands) group.open.addCommand(command);
  }
  return Array.from(groups.values(), ({ color, isFilled, closed, open }) => {
    // What meets is joined first, as a wide gap may be longer than the lines of a small outline.
    const met = joinContours(open, SAME_END);
    const joined = precision > SAME_END ? joinContours(PathData.fromCommands(met), precision) : met;
    return { dPath: closed.join('') + writePath(joined), color, isFilled };
  }).filter(({ dPath }) => dPath !== '');
}

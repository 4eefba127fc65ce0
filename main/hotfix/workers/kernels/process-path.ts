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
  /** Stored as text, which needs a tenth of the memory of parsed commands. An outline that is drawn twice counts once. */
  closed: Set<string>;
  open: PathData;
}

/** The outlines of an SVG document. Open lines are joined if the gap between them is no larger than `precision`. */
export function processPath(svg: string, precision: number): ProcessedPath[] {
  const groups = new Map<string, Group>();
  for (const { dPath, matrix, isFilled, color = 'black' } of readSvgShapes(svg)) {
    const key = `${isFilled} ${color}`;
    let group = groups.get(key);
    if (!group) {
      group = { color, isFilled, closed: new Set(), open: newPath() };
      groups.set(key, group);
    }
    const parsed = transformPath(dPath, matrix, { fractionPrecision: DECIMALS });
    const isClosed = /z\s*$/i.test(dPath);
    const path = appendParsedPath(parsed, isClosed ? newPath() : group.open);
    if (isClosed) group.closed.add(path.toString());
  }
  return Array.from(groups.values(), ({ color, isFilled, closed, open }) => {
    const joined = joinContours(open, Math.max(precision, SMALLEST_GAP));
    return { dPath: [...closed].join('') + writePath(joined), color, isFilled };
  }).filter(({ dPath }) => dPath !== '');
}

/** Keeps arcs, which are much shorter than the equivalent curves. */
const newPath = () => new PathData({ unArc: false });

import { createTaggedLogger } from '@/common/log';
import { FillRule } from '../../geometry/fill-rule';
import { kitPathText } from '../../geometry/kit-path-text';
import { toFillRule, toKitPath } from '../../geometry/kit-paths';
import { invertMatrix } from '../../geometry/matrix';
import { PathData, parsePathString } from '../../geometry/path-data';
import { nearestOnPolylines } from '../../geometry/polylines';
import { rectsOverlap, transformRectBounds } from '../../geometry/rects';
import { polygonArea } from '../../geometry/segments';
import type { Matrix, Point, Rect } from '../../geometry/types';
import { computed, withKitPaths } from '../../kit/path-kit';
import { areBareLines, type Contour, contoursContain, outlineOf } from '../../path/outline';

const log = createTaggedLogger('[svg]');

/** A filled path. */
export interface Area {
  data: PathData;
  fillRule: FillRule;
}

/** In units of the drawing. */
const TOLERANCE = 0.01;

export function rectArea({ x, y, width, height }: Rect): Area {
  const data = new PathData();
  data.rect(x, y, width, height);
  return { data, fillRule: FillRule.NONZERO };
}

type Operation = 'UNION' | 'INTERSECT' | 'DIFFERENCE';

export function combineAreas(one: Area, other: Area, operation: Operation): Area {
  try {
    return combine(one, other, operation);
  } catch {
    // The kit fails for some curves that cross themselves, so they are replaced by lines.
    return combine(straightened(one), straightened(other), operation);
  }
}

/** Unites neighbours first, then their results. Adding one area after the other would make each step slower. */
export function uniteAreas(areas: readonly Area[]): Area {
  const united = [...areas];
  for (let gap = 1; gap < united.length; gap *= 2) {
    for (let at = 0; at + gap < united.length; at += 2 * gap) {
      united[at] = combineAreas(united[at]!, united[at + gap]!, 'UNION');
    }
  }
  return united[0]!;
}

function combine(one: Area, other: Area, operation: Operation): Area {
  return withKitPaths((keep, kit) => {
    const path = keep(toKitPath({ path: one }));
    computed(path.op(keep(toKitPath({ path: other })), kit.PathOp[operation]), 'clip path');
    return { data: parsePathString(kitPathText(path)), fillRule: toFillRule(path) };
  });
}

function straightened({ data, fillRule }: Area): Area {
  const lines = outlineOf(data, TOLERANCE).contours.map((contour) => `M${contour.join(' ')}Z`);
  return { data: parsePathString(lines.join('')), fillRule };
}

const movedArea = ({ data, fillRule }: Area, matrix: Matrix): Area => ({
  data: data.clone().transform(matrix),
  fillRule,
});

export function hidesBox({ data }: Area, box: Rect, toDrawing: Matrix): boolean {
  const { bounds } = outlineOf(data, TOLERANCE);
  const { x, y, width, height } = transformRectBounds(box, toDrawing);
  return !rectsOverlap(x, y, width, height, bounds.x, bounds.y, bounds.width, bounds.height);
}

/** Whether the clip path is a rectangle around everything. Most clip paths are just the frame of the whole drawing. */
function isFrameAround(clip: Area, { x, y, width, height }: Rect): boolean {
  const { contours, bounds } = outlineOf(clip.data, TOLERANCE);
  const isCorner = (value: number, low: number, size: number) =>
    Math.min(Math.abs(value - low), Math.abs(value - low - size)) < TOLERANCE;
  const isRect =
    contours.length === 1 &&
    contours[0]!.every((value, at) =>
      at % 2 === 0 ? isCorner(value, bounds.x, bounds.width) : isCorner(value, bounds.y, bounds.height),
    ) &&
    // The corners of half a frame, a triangle, would pass the test above, too.
    polygonArea(contours[0]!) > 0.9 * bounds.width * bounds.height;
  return (
    isRect &&
    x > bounds.x - TOLERANCE &&
    y > bounds.y - TOLERANCE &&
    x + width < bounds.x + bounds.width + TOLERANCE &&
    y + height < bounds.y + bounds.height + TOLERANCE
  );
}

/**
 * The part of an element's outline, or of its lines, that a clip path leaves visible. `toDrawing` leads from the element's
 * coordinates to the drawing's. Undefined if everything is visible.
 */
export function clipOutline(
  outline: Area,
  { clip, toDrawing, isFilled }: { clip: Area; toDrawing: Matrix; isFilled: boolean },
): Area | undefined {
  try {
    const whole = movedArea(outline, toDrawing);
    const { contours, bounds } = outlineOf(whole.data, TOLERANCE);
    if (isFrameAround(clip, bounds)) return undefined;
    // Without a fill in the drawing, SVG fills lines with black. They are treated as lines anyway.
    const isArea = isFilled && !areBareLines(contours);
    const left = isArea ? combineAreas(whole, clip, 'INTERSECT') : linesWithin(contours, clip);
    return left && movedArea(left, invertMatrix(toDrawing));
  } catch (error) {
    log.warn('A clip path could not be applied:', error);
    return undefined;
  }
}

/**
 * A line along the edge of its clip path counts as visible. This is how a stroke on one side of a shape is drawn: half of it
 * can be seen.
 */
const isOnEdge = (point: Point, area: readonly Contour[]) =>
  (nearestOnPolylines(point, area)?.distance ?? Number.POSITIVE_INFINITY) < 2 * TOLERANCE;

/** The parts of the lines that lie in the area. Undefined if all of them do. */
function linesWithin(lines: readonly Contour[], { data, fillRule }: Area): Area | undefined {
  const area = outlineOf(data, TOLERANCE).contours;
  const parts: string[] = [];
  let isWhole = true;
  for (const line of lines) {
    let isOpen = false;
    for (let at = 2; at < line.length; at += 2) {
      const [x, y, toX, toY] = line.slice(at - 2, at + 2) as [number, number, number, number];
      const point = (share: number) => ({ x: x + share * (toX - x), y: y + share * (toY - y) });
      const cuts = [0, ...crossings([x, y, toX, toY], area).sort((a, b) => a - b), 1];
      for (let cut = 1; cut < cuts.length; cut++) {
        const [from, to] = [cuts[cut - 1]!, cuts[cut]!];
        if (to === from) continue;
        const middle = point((from + to) / 2);
        const isSeen = contoursContain(area, fillRule, middle) || isOnEdge(middle, area);
        const [start, end] = [point(from), point(to)];
        if (isSeen && !isOpen) parts.push(`M${start.x} ${start.y}`);
        if (isSeen) parts.push(`L${end.x} ${end.y}`);
        isOpen = isSeen;
        isWhole &&= isSeen;
      }
    }
  }
  return isWhole ? undefined : { data: parsePathString(parts.join('')), fillRule: FillRule.NONZERO };
}

/** The places where the edges of the area cross the line. 0 is its start and 1 its end. */
function crossings([x, y, toX, toY]: [number, number, number, number], area: readonly Contour[]): number[] {
  const [dx, dy] = [toX - x, toY - y];
  const found: number[] = [];
  for (const edge of area) {
    let [fromX, fromY] = [edge.at(-2)!, edge.at(-1)!];
    for (let at = 0; at < edge.length; at += 2) {
      const [endX, endY] = [edge[at]!, edge[at + 1]!];
      const [ex, ey] = [endX - fromX, endY - fromY];
      const cross = dx * ey - dy * ex;
      const onLine = ((fromX - x) * ey - (fromY - y) * ex) / cross;
      const onEdge = ((fromX - x) * dy - (fromY - y) * dx) / cross;
      if (onLine > 0 && onLine < 1 && onEdge >= 0 && onEdge <= 1) found.push(onLine);
      [fromX, fromY] = [endX, endY];
    }
  }
  return found;
}

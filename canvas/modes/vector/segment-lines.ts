import { type AnchorData, type AnchorList, type AnchorLists, anchorBefore } from '../../geometry/anchors';
import { segmentCommand } from '../../geometry/path-contours';
import { PathData } from '../../geometry/path-data';
import { nearestOnPolylines } from '../../geometry/polylines';
import type { Point, Rect } from '../../geometry/types';
import { type Contour, CURVE_TOLERANCE, outlineOf } from '../../path/outline';

export interface SegmentLine {
  points: Contour;
  bounds: Rect;
}

/** The lines of each segment, by its later anchor. Anchors never change, so a segment is cut into lines only once. */
const known = new WeakMap<AnchorData, { from: AnchorData; line: SegmentLine }>();

export function segmentLine(from: AnchorData, to: AnchorData): SegmentLine {
  const found = known.get(to);
  if (found?.from === from) return found.line;
  const { x, y } = from.position;
  const path = PathData.fromCommands([{ type: 'M', values: [x, y] }, segmentCommand(from, to)]);
  const { contours, bounds } = outlineOf(path, CURVE_TOLERANCE);
  const line = { points: contours[0] ?? [x, y, x, y], bounds };
  known.set(to, { from, line });
  return line;
}

/** The lines of all segments, each with the anchor at its end. */
function* segmentLines(list: AnchorList): Generator<{ later: AnchorData; line: SegmentLine }> {
  for (const [index, later] of list.anchors.entries()) {
    const earlier = anchorBefore(list, index);
    if (earlier) yield { later, line: segmentLine(earlier, later) };
  }
}

export interface SegmentHit {
  /** The anchor at the segment's end. */
  later: AnchorData;
  line: SegmentLine;
  point: Point;
}

/** The segment nearest to the point, if it is within reach. */
export function segmentAt(lists: AnchorLists, point: Point, reach: number): SegmentHit | undefined {
  let best: (SegmentHit & { distance: number }) | undefined;
  for (const list of lists) {
    for (const { later, line } of segmentLines(list)) {
      if (!isNear(line.bounds, point, reach)) continue;
      const { distance, nearest } = nearestOnPolylines(point, [line.points])!;
      if (distance <= (best?.distance ?? reach)) best = { later, line, point: nearest, distance };
    }
  }
  return best;
}

const isNear = ({ x, y, width, height }: Rect, point: Point, reach: number) =>
  point.x >= x - reach &&
  point.x <= x + width + reach &&
  point.y >= y - reach &&
  point.y <= y + height + reach;

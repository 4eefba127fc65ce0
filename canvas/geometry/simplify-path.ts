import { commandEndPoint, type PathCommand } from './path-command';
import type { PathData } from './path-data';
import { pointDistance } from './points';
import { pointToSegmentDistance } from './segments';
import type { Point } from './types';

export interface SimplifyOptions {
  /** How far the new path may lie from the old one. */
  tolerance: number;
  /** Contours that are smaller than this in both directions are left out. */
  smallest?: number;
}

/** Reduces the commands of a path. Nearly straight curves become lines, all others stay. */
export function* simplifyPath(
  path: PathData,
  { tolerance, smallest = 0 }: SimplifyOptions,
): Generator<PathCommand> {
  for (const contour of path.iterateContours({ unArc: true })) {
    if (smallest > 0 && extentOf(contour) <= smallest) continue;
    const isClosed = contour.at(-1)!.type === 'Z';
    const drawn = isClosed ? contour.slice(0, -1) : contour;
    yield drawn[0]!;
    /** The points of the lines since the last curve. */
    let run = [commandEndPoint(drawn[0]!)!];
    for (const command of drawn.slice(1)) {
      const end = commandEndPoint(command)!;
      if (command.type === 'L' || isNearlyStraight(run.at(-1)!, command, tolerance)) {
        run.push(end);
        continue;
      }
      yield* linesThrough(run, tolerance);
      yield command;
      run = [end];
    }
    yield* linesThrough(run, tolerance);
    if (isClosed) yield contour.at(-1)!;
  }
}

function extentOf(contour: PathCommand[]): number {
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { values } of contour) {
    for (let at = 0; at < values.length; at += 2) {
      minX = Math.min(minX, values[at]!);
      maxX = Math.max(maxX, values[at]!);
      minY = Math.min(minY, values[at + 1]!);
      maxY = Math.max(maxY, values[at + 1]!);
    }
  }
  return Math.max(maxX - minX, maxY - minY);
}

/** A curve never leaves the hull of its control points, so only these are checked. */
function isNearlyStraight(from: Point, { values }: PathCommand, tolerance: number): boolean {
  const to = { x: values.at(-2)!, y: values.at(-1)! };
  for (let at = 0; at < values.length - 2; at += 2) {
    if (pointToSegmentDistance({ x: values[at]!, y: values[at + 1]! }, from, to) > tolerance) return false;
  }
  return true;
}

function* linesThrough(points: Point[], tolerance: number): Generator<PathCommand> {
  const kept = keptPoints(points, tolerance);
  for (let at = 1; at < points.length; at++) {
    const { x, y } = points[at]!;
    if (kept[at]) yield { type: 'L', values: [x, y] };
  }
}

/**
 * The points that the Douglas-Peucker algorithm keeps. It is written without recursion, as outlines may have a million
 * points.
 */
function keptPoints(points: Point[], tolerance: number): Uint8Array {
  const kept = new Uint8Array(points.length);
  kept[0] = 1;
  kept[points.length - 1] = 1;
  const open: [number, number][] = [[0, points.length - 1]];
  for (let range = open.pop(); range; range = open.pop()) {
    const [first, last] = range;
    const [from, to] = [points[first]!, points[last]!];
    const isLoop = pointDistance(from, to) === 0;
    let [farthest, distance] = [0, tolerance];
    for (let at = first + 1; at < last; at++) {
      const point = points[at]!;
      const away = isLoop ? pointDistance(point, from) : pointToSegmentDistance(point, from, to);
      if (away > distance) [farthest, distance] = [at, away];
    }
    if (farthest === 0) continue;
    kept[farthest] = 1;
    open.push([first, farthest], [farthest, last]);
  }
  return kept;
}

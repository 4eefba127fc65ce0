import type { Container } from 'pixi.js';
import type { Display } from '../displays/display';
import { getDisplaysBounds } from '../displays/display-bounds';
import type { OutlinedDisplay } from '../displays/display-paths';
import { combinePoints } from '../displays/real-points';
import { matrixIn } from '../displays/transforms';
import { BezierNodeFitter } from '../geometry/bezier-node-fitter';
import { commandControlPoint, commandEndPoint, type PathCommand } from '../geometry/path-command';
import type { PathData } from '../geometry/path-data';
import { lerpPoint, pointDistance } from '../geometry/points';
import { nearestOnPolylines } from '../geometry/polylines';
import { pointToRectDistance } from '../geometry/rects';
import type { Point } from '../geometry/types';

/** In screen pixels. Segments this near to a node count as meeting there. */
const TIGHT = 0.1;

/** The control points of a segment: two for a line, four for a curve. */
export interface SegmentCpInfo {
  cps: Point[];
  curveType: 'straight' | 'curve';
}

export interface DisplayHitInfo {
  /** The nearest segment, cut into lines. */
  points: number[][];
  curveIdx: number;
  displayId: string;
  hitConnectPoint: false;
  /** Whether the middle of a segment of the same contour is near, and where. */
  hitCenterPoint: boolean;
  hitCenterPointP: Point | undefined;
  curveCpInfos: SegmentCpInfo[];
}

export interface NodeHit {
  displayId: string;
  position: Point;
  preCommand: PathCommand | undefined;
  curCommand: PathCommand;
}

export interface DisplayPath {
  pathData: PathData;
  display: Pick<Display, 'id'>;
}

interface Reach {
  /** `radius` is the largest distance of the nearest segment, `tight` that of all others. */
  radius: number;
  tight: number;
  /** The distance from the pointer within which the middle of a segment is found. */
  tolerance: number;
  pointer: Point;
}

/** The node nearest to the point. */
export function findNearestCommandEndpoint(
  paths: readonly DisplayPath[],
  point: Point,
  radius: number,
): NodeHit | undefined {
  let nearest = radius;
  let hit: NodeHit | undefined;
  for (const { pathData, display } of paths) {
    let preCommand: PathCommand | undefined;
    for (const curCommand of pathData.iterateCommands()) {
      const position = commandEndPoint(curCommand);
      const distance = position ? pointDistance(position, point) : nearest;
      if (position && distance < nearest) {
        nearest = distance;
        hit = { displayId: display.id, position, preCommand, curCommand };
      }
      preCommand = curCommand;
    }
  }
  return hit;
}

/** The control points of a segment, and the point in its middle. */
function describeSegment(command: PathCommand, before: PathCommand, start: Point, points: number[]) {
  const samples = combinePoints(points);
  if (samples.length === 2) {
    const [from, to] = samples as [Point, Point];
    const info: SegmentCpInfo = { cps: [from, to], curveType: 'straight' };
    return { center: lerpPoint(from, to, 0.5), info };
  }
  const from = commandEndPoint(before) ?? start;
  const to = commandEndPoint(command) ?? start;
  const handles = [
    commandControlPoint(command, 1, from) ?? from,
    commandControlPoint(command, 2, from) ?? to,
  ];
  const info: SegmentCpInfo = { cps: [from, ...handles, to].map((cp) => ({ ...cp })), curveType: 'curve' };
  return { center: BezierNodeFitter.centerPOnCubicBezier(samples), info };
}

interface MeasuredHit {
  info: DisplayHitInfo;
  distance: number;
  nearest: Point;
}

/** The parts of one display's outline near the point. */
export function computeDisplayHitInfo(
  { pathData, display }: DisplayPath,
  point: Point,
  { radius, tight, tolerance, pointer }: Reach,
): MeasuredHit | undefined {
  let best: { distance: number; nearest: Point; points: number[]; curveIdx: number } | undefined;
  let middle: { position: Point; curveIdx: number } | undefined;
  const curveCpInfos: SegmentCpInfo[] = [];
  let curveIdx = 0;
  for (const contour of pathData.iterateContoursAsPathData()) {
    let before: PathCommand | undefined;
    const start = commandEndPoint(contour.commands[0]!)!;
    for (const { cmd, points } of contour.getCommandInfos()) {
      const found = nearestOnPolylines(point, [points]);
      const isNearest = !!found && found.distance <= radius && !(best && found.distance >= best.distance);
      if (found && isNearest) best = { ...found, points, curveIdx };
      if (before && found && (isNearest || found.distance < tight)) {
        const { center, info } = describeSegment(cmd, before, start, points);
        curveCpInfos.push(info);
        if (center && pointDistance(center, pointer) <= tolerance) middle = { position: center, curveIdx };
      }
      before = cmd;
    }
    curveIdx++;
  }
  if (!best) return undefined;
  const center = middle?.curveIdx === best.curveIdx ? middle.position : undefined;
  const info: DisplayHitInfo = {
    points: [best.points],
    curveIdx: best.curveIdx,
    displayId: display.id,
    hitConnectPoint: false,
    hitCenterPoint: !!center,
    hitCenterPointP: center,
    curveCpInfos,
  };
  return { info, distance: best.distance, nearest: best.nearest };
}

/** The segments that run through the point. If there are none, only the nearest one. */
export function findNearestSegments(
  paths: readonly PathData[],
  point: Point,
  { radius, tight }: Pick<Reach, 'radius' | 'tight'>,
): { segments: number[][]; nearest: Point | undefined } {
  const hits = paths
    .flatMap((path) => [...path.getCommandInfos()])
    .flatMap(({ points }) => {
      const found = nearestOnPolylines(point, [points]);
      return found && found.distance <= radius ? [{ ...found, points }] : [];
    });
  const best = hits.reduce<(typeof hits)[number] | undefined>(
    (least, hit) => (least && least.distance <= hit.distance ? least : hit),
    undefined,
  );
  const meeting = hits.filter(({ distance }) => distance < tight);
  return {
    segments: (meeting.length > 0 || !best ? meeting : [best]).map(({ points }) => points),
    nearest: best?.nearest,
  };
}

export interface PathHitOptions {
  /** Receives the nearest point of the outline. */
  pointInLine?: Point;
  closestOnly?: boolean;
}

function pathsNear(
  displays: readonly Display[],
  point: Point,
  reach: number,
  space: Container,
): DisplayPath[] {
  return displays.flatMap((display) => {
    if (!('toPathData' in display)) return [];
    const { minX, minY, maxX, maxY } = getDisplaysBounds([display], space);
    if (pointToRectDistance(point.x, point.y, minX, minY, maxX, maxY) > reach) return [];
    const pathData = (display as OutlinedDisplay).toPathData().transform(matrixIn(display, space));
    return [{ pathData, display }];
  });
}

export function findNearestPathHit(
  displays: readonly Display[],
  point: Point,
  pixels: number,
  space: Container,
  options?: PathHitOptions & { detailed?: false },
): number[][];
export function findNearestPathHit(
  displays: readonly Display[],
  point: Point,
  pixels: number,
  space: Container,
  options: PathHitOptions & { detailed: true },
): DisplayHitInfo[] | undefined;
/**
 * The segments nearest to a point, as lines or with all details for editing paths. Near a node, the point snaps to it, and
 * all segments that meet there are found.
 */
export function findNearestPathHit(
  displays: readonly Display[],
  point: Point,
  pixels: number,
  space: Container,
  { pointInLine, closestOnly = false, detailed = false }: PathHitOptions & { detailed?: boolean } = {},
): number[][] | DisplayHitInfo[] | undefined {
  const tolerance = pixels / space.scale.x;
  const tight = TIGHT / space.scale.x;
  const paths = pathsNear(displays, point, tolerance, space);
  const node = findNearestCommandEndpoint(paths, point, tolerance)?.position;
  const target = node ?? point;
  const radius = node ? tight : tolerance;
  if (!detailed) {
    const data = paths.map(({ pathData }) => pathData);
    const { segments, nearest } = findNearestSegments(data, target, { radius, tight });
    if (pointInLine && nearest) Object.assign(pointInLine, nearest);
    return segments;
  }
  const reach = { radius, tight, tolerance, pointer: point };
  const hits = paths.flatMap((path) => computeDisplayHitInfo(path, target, reach) ?? []);
  if (hits.length === 0) return undefined;
  const closest = hits.reduce((least, hit) => (hit.distance < least.distance ? hit : least));
  if (pointInLine) Object.assign(pointInLine, closest.nearest);
  return (closestOnly ? [closest] : hits).map(({ info }) => info);
}

/*
 * Turns a walked path into a flat list of points, the number of these points, or plain line
 * commands. A walker passes in the commands one at a time, together with the position where a
 * curve begins or a contour started, since the commands themselves don't hold these. Curves go to
 * a `CurveSampler` that each recorder builds from its own options, so a count fits a collected
 * list only if both got the same ones.
 */
import { CurveSampler } from './curve-sampler';
import type { CurveOptions } from './curve-settings';
import type { PathCommand } from './path-command';
import type { PathCommandWalker, PathRecorder } from './path-walker';

/** All contours as one flat list of coordinates. For a closed contour, its start is repeated at the end. */
export class PointCollector implements PathRecorder {
  /**
   * Grows in drawing order, x before y. Nothing in it marks where a new contour begins.
   */
  readonly points: number[] = [];
  private readonly sampler: CurveSampler;

  constructor(options?: CurveOptions) {
    this.sampler = new CurveSampler(options);
  }

  moveTo(x: number, y: number): void {
    this.points.push(x, y);
  }

  lineTo(x: number, y: number): void {
    this.points.push(x, y);
  }

  quadraticCurveTo(cx: number, cy: number, x: number, y: number, { fromX, fromY }: PathCommandWalker): void {
    // The sampler appends to the list directly and leaves out the curve's start, which the command
    // before it has already added: two segments add two points, not three.
    this.sampler.getQuadraticBezierPoints(fromX, fromY, cx, cy, x, y, this.points);
  }

  bezierCurveTo(
    c1x: number,
    c1y: number,
    c2x: number,
    c2y: number,
    x: number,
    y: number,
    { fromX, fromY }: PathCommandWalker,
  ): void {
    this.sampler.getCubicBezierPoints(fromX, fromY, c1x, c1y, c2x, c2y, x, y, this.points);
  }

  closePath({ startX, startY }: PathCommandWalker): void {
    // Added even if the last point already lies on the start, in which case the two are equal.
    this.points.push(startX, startY);
  }
}

/** Counts the points that a `PointCollector` would collect. */
export class PointCounter implements PathRecorder {
  /**
   * Counts pairs of coordinates, so it is half the length of the collector's list.
   */
  pointsNum = 0;
  private readonly sampler: CurveSampler;

  constructor(options?: CurveOptions) {
    this.sampler = new CurveSampler(options);
  }

  moveTo(): void {
    this.pointsNum++;
  }

  lineTo(): void {
    this.pointsNum++;
  }

  quadraticCurveTo(cx: number, cy: number, x: number, y: number, { fromX, fromY }: PathCommandWalker): void {
    this.pointsNum += this.sampler.countQuadraticBezierPoints(fromX, fromY, cx, cy, x, y);
  }

  bezierCurveTo(
    c1x: number,
    c1y: number,
    c2x: number,
    c2y: number,
    x: number,
    y: number,
    { fromX, fromY }: PathCommandWalker,
  ): void {
    this.pointsNum += this.sampler.countCubicBezierPoints(fromX, fromY, c1x, c1y, c2x, c2y, x, y);
  }

  closePath(): void {
    // Stands for the repeated start that `PointCollector` adds here; without it, each closed
    // contour would come out one short.
    this.pointsNum++;
  }
}

/** The path with its curves cut into lines. */
export class LineRecorder implements PathRecorder {
  readonly cmds: PathCommand[] = [];
  private readonly sampler: CurveSampler;

  constructor(options?: CurveOptions) {
    this.sampler = new CurveSampler(options);
  }

  moveTo(x: number, y: number): void {
    this.cmds.push({ type: 'M', values: [x, y] });
  }

  lineTo(x: number, y: number): void {
    this.cmds.push({ type: 'L', values: [x, y] });
  }

  quadraticCurveTo(cx: number, cy: number, x: number, y: number, { fromX, fromY }: PathCommandWalker): void {
    this.addLines(this.sampler.getQuadraticBezierPoints(fromX, fromY, cx, cy, x, y));
  }

  bezierCurveTo(
    c1x: number,
    c1y: number,
    c2x: number,
    c2y: number,
    x: number,
    y: number,
    { fromX, fromY }: PathCommandWalker,
  ): void {
    this.addLines(this.sampler.getCubicBezierPoints(fromX, fromY, c1x, c1y, c2x, c2y, x, y));
  }

  closePath(): void {
    // The closing stays a command here, so the start isn't repeated as a line.
    this.cmds.push({ type: 'Z', values: [] });
  }

  /**
   * The points come without the curve's start, so every pair can become a line; the last one ends
   * where the curve ended.
   */
  private addLines(points: number[]): void {
    for (let at = 0; at < points.length; at += 2) this.lineTo(points[at]!, points[at + 1]!);
  }
}

import { CurveSampler } from '../geometry/curve-sampler';
import { FillRule } from '../geometry/fill-rule';
import { CurveBounds } from '../geometry/measuring-recorders';
import type { PathData } from '../geometry/path-data';
import type { PathCommandWalker, PathRecorder } from '../geometry/path-walker';
import { boundsToRect } from '../geometry/rects';
import { polygonArea } from '../geometry/segments';
import type { Matrix, Point, Rect, Size } from '../geometry/types';

/** The points as x0, y0, x1, y1, ... The last point of a closed contour is the same as its first. */
export type Contour = number[];

export interface Outline {
  contours: Contour[];
  /** The exact box of the curves, however roughly they are cut into lines. All values are 0 without contours. */
  bounds: Rect;
}

/** How far lines may deviate from their curves, in millimetres. At the largest zoom this is half a pixel. */
export const CURVE_TOLERANCE = 0.02;

/** Ends that are this near to each other count as the same point. */
export const SAME_POINT = 0.0001;
const CLOSED_ENOUGH = 0.05;
/**
 * The tolerance is also limited to this fraction of the drawing. In a drawing with small units that is shown enlarged, the
 * fixed one could be half of it.
 */
const CLOSED_ENOUGH_SHARE = 0.01;
const NO_AREA = 0.000001;

/** Cuts curves just finely enough for the tolerance, so that small shapes have few points. */
class ToleranceSampler extends CurveSampler {
  constructor(private readonly tolerance: number) {
    super();
  }

  override countQuadraticBezierPoints(
    x0: number,
    y0: number,
    cx: number,
    cy: number,
    x: number,
    y: number,
  ): number {
    return this.countFor(Math.hypot(x0 - 2 * cx + x, y0 - 2 * cy + y) / 4);
  }

  override countCubicBezierPoints(
    x0: number,
    y0: number,
    c1x: number,
    c1y: number,
    c2x: number,
    c2y: number,
    x: number,
    y: number,
  ): number {
    const atStart = Math.hypot(x0 - 2 * c1x + c2x, y0 - 2 * c1y + c2y);
    const atEnd = Math.hypot(c1x - 2 * c2x + x, c1y - 2 * c2y + y);
    return this.countFor(0.75 * Math.max(atStart, atEnd));
  }

  /** The deviation shrinks with the square of the number of lines. */
  private countFor(bend: number): number {
    return Math.min(this.settings.maxSegments, Math.max(1, Math.ceil(Math.sqrt(bend / this.tolerance))));
  }
}

class OutlineRecorder implements PathRecorder {
  readonly contours: Contour[] = [];
  readonly box = new CurveBounds();
  private contour: Contour | undefined;

  constructor(private readonly sampler: CurveSampler) {}

  moveTo(): void {
    this.contour = undefined;
  }

  lineTo(x: number, y: number, walker: PathCommandWalker): void {
    this.contourAt(walker).push(x, y);
    this.box.lineTo(x, y);
  }

  quadraticCurveTo(cx: number, cy: number, x: number, y: number, walker: PathCommandWalker): void {
    const contour = this.contourAt(walker);
    this.sampler.getQuadraticBezierPoints(walker.fromX, walker.fromY, cx, cy, x, y, contour);
    this.box.quadraticCurveTo(cx, cy, x, y, walker);
  }

  bezierCurveTo(
    c1x: number,
    c1y: number,
    c2x: number,
    c2y: number,
    x: number,
    y: number,
    walker: PathCommandWalker,
  ): void {
    const contour = this.contourAt(walker);
    this.sampler.getCubicBezierPoints(walker.fromX, walker.fromY, c1x, c1y, c2x, c2y, x, y, contour);
    this.box.bezierCurveTo(c1x, c1y, c2x, c2y, x, y, walker);
  }

  closePath({ startX, startY }: PathCommandWalker): void {
    if (this.contour && !isClosedPointList(this.contour)) this.contour.push(startX, startY);
    this.contour = undefined;
  }

  /** A contour begins with its first line or curve, as a move without any of them is none. */
  private contourAt({ fromX, fromY }: PathCommandWalker): Contour {
    if (!this.contour) {
      this.contour = [fromX, fromY];
      this.contours.push(this.contour);
      this.box.moveTo(fromX, fromY);
    }
    return this.contour;
  }
}

/** The path as lines. They stay within the tolerance, or are cut by the given sampler. */
export function outlineOf(path: PathData, precision: number | CurveSampler): Outline {
  const recorder = new OutlineRecorder(
    typeof precision === 'number' ? new ToleranceSampler(precision) : precision,
  );
  path.runOn({ path: recorder });
  const { contours, box } = recorder;
  const bounds = contours.length > 0 ? boundsToRect(box.bounds) : { x: 0, y: 0, width: 0, height: 0 };
  return { contours, bounds };
}

export function transformContours(contours: Contour[], { a, b, c, d, tx, ty }: Matrix): Contour[] {
  return contours.map((contour) => {
    const moved: Contour = new Array(contour.length);
    for (let at = 0; at < contour.length; at += 2) {
      const x = contour[at]!;
      const y = contour[at + 1]!;
      moved[at] = a * x + c * y + tx;
      moved[at + 1] = b * x + d * y + ty;
    }
    return moved;
  });
}

/** Whether there are at least three points, and the first and last are the same. */
export function isClosedPointList(contour: Contour, tolerance = SAME_POINT): boolean {
  return (
    contour.length >= 6 &&
    Math.abs(contour[0]! - contour.at(-2)!) < tolerance &&
    Math.abs(contour[1]! - contour.at(-1)!) < tolerance
  );
}

export function areContoursClosed(contours: Contour[], { width, height }: Size): boolean {
  const tolerance = Math.min(CLOSED_ENOUGH, CLOSED_ENOUGH_SHARE * Math.max(width, height));
  return contours.every((contour) => isClosedPointList(contour, tolerance));
}

/** Whether the contour has no area that could be filled: a line, or lines that run back over themselves. */
const isBareLine = (contour: Contour) => contour.length <= 8 && polygonArea(contour) < NO_AREA;

export const areBareLines = (contours: readonly Contour[]): boolean => contours.every(isBareLine);

export const isOutlineWithoutArea = (contours: readonly Contour[]): boolean =>
  contours.length === 1 && areBareLines(contours);

/** Whether the point lies in the filled area. Open contours count as closed. */
export function contoursContain(contours: Contour[], fillRule: FillRule, { x, y }: Point): boolean {
  let crossings = 0;
  let winding = 0;
  for (const contour of contours) {
    let fromX = contour.at(-2)!;
    let fromY = contour.at(-1)!;
    for (let at = 0; at < contour.length; at += 2) {
      const toX = contour[at]!;
      const toY = contour[at + 1]!;
      if (fromY > y !== toY > y && x < ((toX - fromX) * (y - fromY)) / (toY - fromY) + fromX) {
        crossings++;
        winding += toY > fromY ? 1 : -1;
      }
      fromX = toX;
      fromY = toY;
    }
  }
  return fillRule === FillRule.EVENODD ? crossings % 2 === 1 : winding !== 0;
}

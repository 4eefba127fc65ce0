import { CurveSampler } from '../geometry/curve-sampler';
import { FillRule } from '../geometry/fill-rule';
import { CurveBounds } from '../geometry/measuring-recorders';
import type { PathData } from '../geometry/path-data';
import type { PathCommandWalker, PathRecorder } from '../geometry/path-walker';
import { boundsToRect } from '../geometry/rects';
import { polygonArea } from '../geometry/segments';
import type { Matrix, Point, Rect, Size } from '../geometry/types';

/** Points as x0, y0, x1, y1, ...; a closed contour ends with its first point. */
export type Contour = number[];

export interface Outline {
  contours: Contour[];
  /** The box of the curves themselves, however coarsely they are cut. 0 in all for an outline without contours. */
  bounds: Rect;
}

/** How far lines may stray from the curves that they stand for, in millimetres: half a pixel at the largest zoom. */
export const CURVE_TOLERANCE = 0.02;

/** Ends that lie this near to each other are one point. */
export const SAME_POINT = 0.0001;
const CLOSED_ENOUGH = 0.05;
/** Of a drawing in small units, which is shown much larger, that could be half of it. */
const CLOSED_ENOUGH_SHARE = 0.01;
const NO_AREA = 0.000001;

/** Cuts curves so finely that no line strays further than the tolerance: small shapes get few points. */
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

  /** The distance between curve and lines falls with the square of their number. */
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

  /** A lone move makes no contour, so one begins with its first line or curve. */
  private contourAt({ fromX, fromY }: PathCommandWalker): Contour {
    if (!this.contour) {
      this.contour = [fromX, fromY];
      this.contours.push(this.contour);
      this.box.moveTo(fromX, fromY);
    }
    return this.contour;
  }
}

/** The path as lines that stay within the tolerance, or cut by a sampler of the caller's. */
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

/** True for at least three points of which the first and the last one are the same. */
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

/** One that a fill could not show: a line, or lines that run back over themselves. */
const isBareLine = (contour: Contour) => contour.length <= 8 && polygonArea(contour) < NO_AREA;

export const areBareLines = (contours: readonly Contour[]): boolean => contours.every(isBareLine);

export const isOutlineWithoutArea = (contours: readonly Contour[]): boolean =>
  contours.length === 1 && areBareLines(contours);

/** Whether the filled contours hold the point; open ones count as closed. */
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

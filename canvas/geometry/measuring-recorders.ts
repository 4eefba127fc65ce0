import { PathCommandWalker, type PathRecorder } from './path-walker';
import { addPointToBounds, emptyBounds } from './rects';
import type { Bounds } from './types';

export class CommandCounter implements PathRecorder {
  commands = 0;
  lCurves = 0;
  cCurves = 0;
  contours = 0;

  clear(): void {
    this.commands = 0;
    this.lCurves = 0;
    this.cCurves = 0;
  }

  run(path: { runOn(walker: PathCommandWalker): PathCommandWalker }): void {
    this.contours = path.runOn(new PathCommandWalker({ path: this })).contourIndex;
  }

  moveTo(): void {
    this.commands++;
  }

  lineTo(): void {
    this.commands++;
    this.lCurves++;
  }

  quadraticCurveTo(): void {
    this.commands++;
    this.cCurves++;
  }

  bezierCurveTo(): void {
    this.quadraticCurveTo();
  }

  closePath(): void {
    this.lineTo();
  }
}

/** The box of all points and control points. It always includes the origin. */
export class ControlPointBounds implements PathRecorder {
  readonly bounds: Bounds = { minX: 0, minY: 0, maxX: 0, maxY: 0 };

  moveTo(x: number, y: number): void {
    addPointToBounds(this.bounds, x, y);
  }

  lineTo(x: number, y: number): void {
    addPointToBounds(this.bounds, x, y);
  }

  quadraticCurveTo(cx: number, cy: number, x: number, y: number): void {
    addPointToBounds(this.bounds, cx, cy);
    addPointToBounds(this.bounds, x, y);
  }

  bezierCurveTo(c1x: number, c1y: number, c2x: number, c2y: number, x: number, y: number): void {
    addPointToBounds(this.bounds, c1x, c1y);
    this.quadraticCurveTo(c2x, c2y, x, y);
  }

  closePath(): void {}
}

/** The box of the drawn curve itself. */
export class CurveBounds implements PathRecorder {
  readonly bounds = emptyBounds();

  moveTo(x: number, y: number): void {
    addPointToBounds(this.bounds, x, y);
  }

  lineTo(x: number, y: number): void {
    addPointToBounds(this.bounds, x, y);
  }

  quadraticCurveTo(cx: number, cy: number, x: number, y: number, walker: PathCommandWalker): void {
    const { fromX, fromY } = walker;
    const c1x = fromX + (2 / 3) * (cx - fromX);
    const c1y = fromY + (2 / 3) * (cy - fromY);
    this.bezierCurveTo(c1x, c1y, x + (2 / 3) * (cx - x), y + (2 / 3) * (cy - y), x, y, walker);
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
    addPointToBounds(this.bounds, x, y);
    for (const value of cubicExtremes(fromX, c1x, c2x, x)) addPointToBounds(this.bounds, value, y);
    for (const value of cubicExtremes(fromY, c1y, c2y, y)) addPointToBounds(this.bounds, x, value);
  }

  closePath(): void {}
}

/** The parameters at which one coordinate of a cubic curve is smallest or largest. */
function cubicExtremes(p0: number, p1: number, p2: number, p3: number): number[] {
  // The derivative divided by 3 is a·t² + 2·b·t + c.
  const a = p3 - 3 * p2 + 3 * p1 - p0;
  const b = p2 - 2 * p1 + p0;
  const c = p1 - p0;
  const root = Math.sqrt(b * b - a * c);
  // This form stays exact if `a` is nearly 0, as in a quadratic curve that was converted to a cubic one.
  const q = -(b + (b < 0 ? -root : root));
  return [q / a, c / q]
    .filter((t) => t > 0 && t < 1)
    .map((t) => {
      const u = 1 - t;
      return u * u * u * p0 + 3 * u * u * t * p1 + 3 * u * t * t * p2 + t * t * t * p3;
    });
}

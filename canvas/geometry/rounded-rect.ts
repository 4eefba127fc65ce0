/** The distance of the control points from the corner, as a fraction of the radius. */
const CORNER = 1 - 0.5522847498;

/** A `PathData` or a graphics object. */
export interface DrawingTarget {
  moveTo(x: number, y: number): unknown;
  lineTo(x: number, y: number): unknown;
  bezierCurveTo(c1x: number, c1y: number, c2x: number, c2y: number, x: number, y: number): unknown;
  closePath(): unknown;
}

export function drawRoundedRect(
  target: DrawingTarget,
  x: number,
  y: number,
  w: number,
  h: number,
  rx = 0,
  ry = 0,
): void {
  // Each radius is capped at half its side, so that two corners on one side can at most meet: with
  // `w` 10 and `rx` 8, `dx` is 5 and the top line has no length. A NaN radius counts as 0.
  const dx = Math.min(rx || 0, w / 2);
  const dy = Math.min(ry || 0, h / 2);
  const kx = CORNER * dx;
  const ky = CORNER * dy;
  const right = x + w;
  const bottom = y + h;
  // Starts behind the top left corner and goes clockwise where y points down. The last curve
  // returns to this very point, so closing has no gap to bridge.
  target.moveTo(x + dx, y);
  target.lineTo(right - dx, y);
  target.bezierCurveTo(right - kx, y, right, y + ky, right, y + dy);
  target.lineTo(right, bottom - dy);
  target.bezierCurveTo(right, bottom - ky, right - kx, bottom, right - dx, bottom);
  target.lineTo(x + dx, bottom);
  target.bezierCurveTo(x + kx, bottom, x, bottom - ky, x, bottom - dy);
  target.lineTo(x, y + dy);
  target.bezierCurveTo(x, y + ky, x + kx, y, x + dx, y);
  target.closePath();
}

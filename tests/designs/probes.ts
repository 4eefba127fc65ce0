import { levelAt } from './photo';
import { boxAround, distanceTo, type Point, strokesOf, windingAt } from './plane';
import { outlinesOf, type Shape } from './random-shapes';

/** Points all over the shapes and around them; always the same ones. */
export function* probesOf(shapes: readonly Shape[], count = 60): Generator<Point> {
  for (const shape of shapes) {
    const { left, top, right, bottom } = boxAround(outlinesOf(shape).flat());
    for (let probe = 1; probe <= count; probe++) {
      // The multiples of these two numbers form no pattern, so the points fill the box evenly.
      const [x, y] = [(probe * 0.754878) % 1, (probe * 0.56984) % 1];
      yield [left - 1 + x * (right - left + 2), top - 1 + y * (bottom - top + 2)];
    }
  }
}

export const isInside = (shape: Shape, point: Point) => {
  const winding = windingAt(point, outlinesOf(shape));
  return shape.fillRule === 'evenodd' ? winding % 2 !== 0 : winding !== 0;
};

/** Whether two colours meet near the place, or a shape ends there. Pixels need half a millimetre. */
export const hasEdgeAt = (point: Point, shapes: readonly Shape[], reach = 0.5) =>
  shapes.some((shape) => {
    const isOnLine = [...outlinesOf(shape), shape.cut ?? []]
      .flatMap(strokesOf)
      .some(({ from, to }) => distanceTo(point, from, to) < reach);
    const [x, y] = point;
    // Photos have rows of a millimetre, and a mask may leave a fifth of one.
    const steps = [-4, -3, -2, -1, 0, 1, 2, 3, 4].map((step) => (step * reach) / 4);
    const around = steps.flatMap((dx) => steps.map((dy) => levelAt(shape, [x + dx, y + dy])));
    return isOnLine || new Set(around).size > 1;
  });

/*
 * Builds a table of operations that ignore the displays they are given and make a PATH display
 * from the path text of a geometric shape.
 */
import { SHAPE_TEXTS, type ShapeParams } from '../../../geometry/shape-texts';
import { makeDisplay } from '../frame';
import { operation, REQUIRED } from '../operation';

/**
 * An outer radius of 0.5 gives a diameter of 1, the unit size.
 */
const ROUND = { outerRadius: 0.5, innerRadius: 0 };

/** Shapes at unit size, which a template scales. */
function shape<S extends keyof ShapeParams>(name: S, defaults: ShapeParams[S]) {
  // The path text is computed at each run, from the parameters of that run.
  return operation(defaults, (_, params) => makeDisplay('PATH', { dPath: SHAPE_TEXTS[name](params) }));
}

export const SHAPES = {
  arc: shape('arc', { ...ROUND, startAngle: REQUIRED, endAngle: REQUIRED }),
  circleRing: shape('circleRing', ROUND),
  regularPolygon: shape('regularPolygon', { ...ROUND, count: REQUIRED }),
  star: shape('star', { ...ROUND, count: REQUIRED, innerScale: REQUIRED }),
  trapezoid: shape('trapezoid', { height: 1, top: REQUIRED, bottom: REQUIRED }),
  heart: shape('heart', { pointiness: REQUIRED, tilt: REQUIRED, plumpness: REQUIRED }),
};

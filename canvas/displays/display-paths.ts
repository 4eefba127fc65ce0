import type { Container } from 'pixi.js';
import { CurveSampler } from '../geometry/curve-sampler';
import type { PathData } from '../geometry/path-data';
import type { Point } from '../geometry/types';
import { outlineOf } from '../path/outline';
import { pointsToPathString } from '../path/points-text';
import type { Display } from './display';
import { combinePoints } from './real-points';
import { matrixIn } from './transforms';

/** A display with an outline: every display that isn't just a container. */
export type OutlinedDisplay = Display & {
  toPathData(): PathData;
  getRealPoints?(container?: Container): Point[][];
  /** For displays whose path text isn't made from their points. */
  getRealPath?(container: Container): string;
};

export interface DisplayPathOptions {
  /** Keeps curves instead of replacing them by lines. */
  keepCurve?: boolean;
  fractionPrecision?: number;
  /** Cuts the curves at their size in the container, so that an enlarged one gets more lines. */
  optimizePathInterpolation?: boolean;
}

/** The path text of the display's outline, in the container's coordinates. */
export function getDisplayPathString(
  display: OutlinedDisplay,
  container: Container,
  { keepCurve = false, fractionPrecision, optimizePathInterpolation = false }: DisplayPathOptions = {},
): string {
  if (keepCurve) return displayPathStringRelative(display, container, fractionPrecision);
  if (display.getRealPath) return display.getRealPath(container);
  const points =
    optimizePathInterpolation || !display.getRealPoints
      ? interpolatedPoints(display, container)
      : display.getRealPoints(container);
  const visible = points.filter(({ length }) => length > 0);
  return pointsToPathString(visible, 1, display.isClosePath, 0, 0, fractionPrecision);
}

export function displayPathStringRelative(
  display: OutlinedDisplay,
  container: Container,
  fractionPrecision?: number,
): string {
  return display.toPathData().transform(matrixIn(display, container), { fractionPrecision }).toString();
}

function interpolatedPoints(display: OutlinedDisplay, container: Container): Point[][] {
  const path = display.toPathData().transform(matrixIn(display, container));
  return outlineOf(path, new CurveSampler()).contours.map(combinePoints);
}

/*
 * Answers geometric questions about displays: where the corners of their boxes are, which path
 * runs along their edge, and where points of one display lie in the coordinates of another. Box
 * answers start from the four hull points of an oriented box, which get names and, for some
 * callers, are mapped through the view to the world.
 */
import type { CanvasContext } from '../core/canvas-context';
import type { Display } from '../displays/display';
import { calculateGroupOrientedBounds, calculateOrientedBounds } from '../displays/display-bounds';
import {
  type DisplayPathOptions,
  getDisplayPathString,
  type OutlinedDisplay,
} from '../displays/display-paths';
import { worldMatrix } from '../displays/transforms';
import { applyMatrix, relativeMatrix } from '../geometry/matrix';
import type { OrientedBounds } from '../geometry/oriented-bounds';
import { radToDeg } from '../geometry/points';
import type { Point } from '../geometry/types';
import { DisplayType } from '../vocab/display-types';

export interface Corners {
  topLeft: Point;
  topRight: Point;
  bottomLeft: Point;
  bottomRight: Point;
}

/**
 * Relies on the hull running around the box from the top left, so bottomRight comes before
 * bottomLeft. Without a place function the points stay as they are.
 */
function cornersOf({ hull }: OrientedBounds, place = (point: Point) => point): Corners {
  const [topLeft, topRight, bottomRight, bottomLeft] = hull.map(place) as [Point, Point, Point, Point];
  return { topLeft, topRight, bottomLeft, bottomRight };
}

/** The upright box around all of them, in the world. */
export const uprightCorners = ({ view }: CanvasContext, displays: Display | readonly Display[]): Corners =>
  cornersOf(calculateGroupOrientedBounds([displays].flat() as Display[], 0), (point) => view.toWorld(point));

/** The box that is turned as the display is, in the world. */
export const turnedCorners = ({ view }: CanvasContext, display: Display): Corners =>
  cornersOf(calculateOrientedBounds(display), (point) => view.toWorld(point));

/** The upright box of a display on the stage, with the display's angle in degrees. */
export function cornersOnStage(display: Display): { bounds: Corners; angle: number } {
  // These corners are not passed through view.toWorld, unlike those of turnedCorners.
  const box = calculateOrientedBounds(display);
  return { bounds: cornersOf(box), angle: radToDeg(box.rotation) };
}

/**
 * Types for which boundsPath always takes the real outline.
 */
const OUTLINED: readonly string[] = [
  DisplayType.CIRCLE,
  DisplayType.LINE,
  DisplayType.PATH,
  DisplayType.PEN,
  DisplayType.POLYGON,
  DisplayType.RECT,
];

export interface BoundsPathOptions extends Pick<DisplayPathOptions, 'keepCurve'> {
  /** Uses a text's outline instead of its box. */
  accurateContours?: boolean;
  /**
   * Matters only for a text that is represented by its box: true takes the upright box, false the
   * turned one.
   */
  ignoreFlipAngle?: boolean;
}

const pointText = ({ x, y }: Point) => `${x}, ${y}`;

/** The path that a tool follows along the display's edge. */
export function boundsPath(
  context: CanvasContext,
  display: Display,
  { accurateContours, keepCurve = true, ignoreFlipAngle = true }: BoundsPathOptions = {},
): string {
  // Wrapped in a function, so that the outline is computed only if a branch needs it.
  const outline = () => getDisplayPathString(display as OutlinedDisplay, context.view, { keepCurve });
  if (display.type === DisplayType.BITMAP) {
    const { topLeft, topRight, bottomRight, bottomLeft } = turnedCorners(context, display);
    // Corners of a 4 by 3 box at the origin give "M0, 0L4, 0L4, 3L0, 3Z".
    return `M${[topLeft, topRight, bottomRight, bottomLeft].map(pointText).join('L')}Z`;
  }
  if (display.type === DisplayType.TEXT && !accurateContours) {
    const corners = ignoreFlipAngle ? uprightCorners(context, display) : turnedCorners(context, display);
    const { topLeft, topRight, bottomRight, bottomLeft } = corners;
    // Returns to the first corner by a line instead of ending in Z.
    return `M ${[topLeft, topRight, bottomRight, bottomLeft, topLeft].map(pointText).join(' L ')}`;
  }
  // A text arrives here only with accurateContours. Types that no branch covers get an empty path.
  return display.type === DisplayType.TEXT || OUTLINED.includes(display.type) ? outline() : '';
}

type End = Display | string;

/** Converts points from the coordinates of one display to those of another. */
export function transformCoordinate(
  { scene }: CanvasContext,
  from: End | undefined,
  to: End | undefined,
  points: Point | readonly (Point | undefined)[],
): unknown {
  if (!from || !to || !points || (Array.isArray(points) && points.length === 0)) return null;
  const source = typeof from === 'string' ? scene.find(from) : from;
  const target = typeof to === 'string' ? scene.find(to) : to;
  // An unknown source hands the points back unchanged, while an unknown target gives null.
  if (!source) return points;
  if (!target) return null;
  const matrix = relativeMatrix(worldMatrix(source), worldMatrix(target));
  // Undefined entries stay undefined, so each result keeps the index of its input.
  const move = (point: Point | undefined) => point && applyMatrix(matrix, point);
  return Array.isArray(points) ? points.map(move) : move(points as Point);
}

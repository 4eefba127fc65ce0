import type { CanvasContext } from '../core/canvas-context';
import type { DisplayQueryOptions } from '../core/canvas-options';
import { byOrder } from '../core/display-order';
import type { Display } from '../displays/display';
import { pointsRect } from '../geometry/rects';
import type { Point } from '../geometry/types';
import { distanceToDisplay, FAR, getConditionElement } from './distances';
import { displaysAt, displaysInRect, getMinAreaElement, REACH } from './picking';

/** Single displays by where they are: the smallest under a point, or the nearest to it. Points are of the world. */
export function pickingApi(context: CanvasContext) {
  const { scene, selection, view } = context;
  const pickable = (includeLocked: boolean) =>
    selection.targets({ excludeHidden: true, excludeLock: !includeLocked });
  const distanceFrom = (point: Point) => (display: Display) =>
    distanceToDisplay(point, display, view, REACH / view.zoom);
  const getConditionElementByPoint = (includeLocked: boolean, distanceTo: (display: Display) => number) =>
    getConditionElement(pickable(includeLocked).sort(byOrder), distanceTo) ?? null;

  return {
    getSelectionElementByPoint: (point: Point, options?: DisplayQueryOptions) =>
      displaysAt(context, point, selection.targets(options)),
    getPointClickElements: (
      point: Point,
      displays: readonly Display[] = scene.query({ excludeHidden: true }),
    ) => displaysAt(context, point, displays),
    getRegionalElements: (start: Point, end: Point, displays: readonly Display[] = scene.query()) =>
      displaysInRect(context, pointsRect([start, end]), displays),
    getMinAreaElement,
    getMinAreaElementByPoint: (point: Point, includeLocked = false) =>
      getMinAreaElement(displaysAt(context, point, pickable(includeLocked))) ?? null,
    getConditionElement,
    getConditionElementByPoint,
    getMinDistElementByPoint: (point: Point, includeLocked = false) =>
      getConditionElementByPoint(includeLocked, distanceFrom(point)),
    getDisplayListByPoint: (point: Point, displays: readonly Display[]) =>
      displays.filter((display) => distanceFrom(point)(display) < FAR),
  };
}

/*
 * Binds the picking functions to one canvas context, so that callers pass only points and
 * displays. The candidates come from different places: from the selection's targets, from a scene
 * query, or from the caller alone. Lookups by point that yield one display turn a miss into null,
 * while the bare getMinAreaElement passes undefined through.
 */
import type { CanvasContext } from '../core/canvas-context';
import type { DisplayQueryOptions } from '../core/canvas-options';
import { byOrder } from '../core/display-order';
import type { Display } from '../displays/display';
import { pointsRect } from '../geometry/rects';
import type { Point } from '../geometry/types';
import { getConditionElement } from './distances';
import {
  displaysNear,
  getDisplaysInSelectionRect,
  getMinAreaElement,
  hitTestDisplaysAtPoint,
  nearestDisplay,
} from './picking';

/** Finds single displays by their place: the smallest one under a point of the world, or the nearest one. */
export function pickingApi(context: CanvasContext) {
  const { scene, selection } = context;
  // Even with includeLocked false, locked displays stay in while config.pointer.lockSelectEnabled
  // is set, because the selection then ignores excludeLock.
  const pickable = (includeLocked: boolean) =>
    selection.targets({ excludeHidden: true, excludeLock: !includeLocked });
  const getConditionElementByPoint = (includeLocked: boolean, distanceTo: (display: Display) => number) =>
    getConditionElement(pickable(includeLocked).sort(byOrder), distanceTo) ?? null;

  return {
    getSelectionElementByPoint: (point: Point, options?: DisplayQueryOptions) =>
      hitTestDisplaysAtPoint(context, point, selection.targets(options)),
    getPointClickElements: (
      point: Point,
      displays: readonly Display[] = scene.query({ excludeHidden: true }),
    ) => hitTestDisplaysAtPoint(context, point, displays),
    getRegionalElements: (start: Point, end: Point, displays: readonly Display[] = scene.query()) =>
      getDisplaysInSelectionRect(context, pointsRect([start, end]), displays),
    getMinAreaElement,
    getMinAreaElementByPoint: (point: Point, includeLocked = false) =>
      getMinAreaElement(hitTestDisplaysAtPoint(context, point, pickable(includeLocked))) ?? null,
    getConditionElement,
    getConditionElementByPoint,
    // Measures to the fill or outline instead of comparing areas. The reach is 5 screen pixels, so
    // at zoom 2 a display counts up to 2.5 world units away.
    getMinDistElementByPoint: (point: Point, includeLocked = false) =>
      nearestDisplay(context, point, pickable(includeLocked)) ?? null,
    getDisplayListByPoint: (point: Point, displays: readonly Display[]) =>
      displaysNear(context, point, displays),
  };
}

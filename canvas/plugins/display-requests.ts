/*
 * Answers named requests about displays, each with a `run` function that takes the canvas context
 * and the request's parameters. The handlers keep no state of their own. They fill in defaults,
 * such as the view as the reference container, and hand the work to the scene or to helper
 * functions, whose result is usually the reply.
 */
import type { Container } from 'pixi.js';
import { type ImportOptions, importRecords } from '../commands/paste';
import type { CanvasContext } from '../core/canvas-context';
import { requestTable } from '../core/canvas-request';
import { type RemoveOptions, removeDisplays } from '../core/remove-displays';
import type { Display } from '../displays/display';
import {
  type DisplayPathOptions,
  getDisplayPathString,
  type OutlinedDisplay,
} from '../displays/display-paths';
import { createDisplayFn } from '../displays/factory';
import { BezierNodeFitter } from '../geometry/bezier-node-fitter';
import type { Point } from '../geometry/types';
import { SetMultiMap } from '../kit/multi-map';
import { findNearestPathHit } from '../selection/nearest-path';
import type { DisplayPatch } from '../vocab/display-json';
import { TargetContainer } from '../vocab/layout';
import { getSubPathIndexByPoint } from './sub-path-at';

interface Query {
  targets: readonly (Display | string)[];
  containers?: readonly string[];
}

/**
 * Maps the container names used in requests to the scopes that the scene knows. Its keys are also
 * the default containers of QUERY, and its order is the order of the search.
 */
const LAYERS = {
  [TargetContainer.viewport]: 'displayLayer',
  [TargetContainer.tempLayer]: 'tempLayer',
} as const;

/** Requests that find, make, change, measure and remove displays. */
export const displayRequests = requestTable({
  QUERY: {
    run({ scene }, { targets, containers = Object.keys(LAYERS) }: Query) {
      // Targets may mix ids and display objects, so one set holds both and each display is looked
      // up both ways.
      const wanted = new Set<unknown>(targets);
      const found = new SetMultiMap<string, Display>();
      for (const [container, scope] of Object.entries(LAYERS)) {
        // Names that aren't in the table match nothing, and an empty list finds no displays.
        if (!containers.includes(container)) continue;
        for (const display of scene.query({ scope })) {
          // The key is the display's id even if the target was given as an object.
          if (wanted.has(display.id) || wanted.has(display)) found.add(display.id, display);
        }
      }
      return found;
    },
  },
  CREATE: {
    run(
      { config }: CanvasContext,
      {
        params: { type, options },
        withLayerTag,
      }: { params: { type: string; options?: DisplayPatch }; withLayerTag?: boolean },
    ) {
      const { layerTag, layerColor } = config.displayConfig;
      // The configured tag and colour come last, so they replace those in the options. Without
      // options, no tag is added even if `withLayerTag` is set.
      return createDisplayFn(type, options && withLayerTag ? { ...options, layerTag, layerColor } : options);
    },
  },
  DESTROY: {
    run(context, { objs, options }: { objs: Display[]; options?: RemoveOptions }) {
      removeDisplays(context, objs, { ...options });
    },
  },
  HIT_PATH_ON_POINT: {
    run(
      context,
      { ele, point, distThreshold }: { ele?: OutlinedDisplay; point?: Point; distThreshold?: number },
    ) {
      return ele && point ? getSubPathIndexByPoint(context, point, ele, { distThreshold }) : null;
    },
  },
  HIT_CURVE_ON_DISPLAY: {
    replyIn: 'hitResult',
    run(
      { scene, view }: CanvasContext,
      {
        point,
        threshold = 5,
        relativeObj = view,
      }: { point: Point; threshold?: number; relativeObj?: Container },
    ) {
      // The search receives this copy in its options and the reply returns the same object, so the
      // caller gets back a separate point from the one it sent.
      const pointInLine = { ...point };
      const displays = scene.query({ excludeHidden: true });
      const options = { pointInLine, closestOnly: true, detailed: true } as const;
      const hitDisplayInfos = findNearestPathHit(displays, point, threshold, relativeObj, options);
      return hitDisplayInfos ? { hitDisplayInfos, pointInLine } : null;
    },
  },
  REFRESH_DISPLAYS_ATTR: {
    run(
      { scene },
      { displays, attrs }: { displays: Display[]; attrs?: Parameters<typeof scene.refreshAttributes>[1] },
    ) {
      scene.refreshAttributes(displays, attrs);
    },
  },
  GET_DISPLAY_DPATH: {
    run(
      { view },
      {
        displays,
        relativeEle = view,
        options,
      }: { displays: OutlinedDisplay[]; relativeEle?: Container; options?: DisplayPathOptions },
    ) {
      // The reply has one entry for each display, in the order of the request.
      return displays.map((display) => getDisplayPathString(display, relativeEle, options));
    },
  },
  GET_POINT_ON_CURVE_INFO: {
    run: (_context, { point, cps }: { point: Point; cps: Point[] }) =>
      BezierNodeFitter.calControlPOfNodeAdd(cps, point),
  },
  IMPORT_DISPLAY_JSON: {
    run: (context, { data, options }: { data: DisplayPatch[]; options?: ImportOptions }) =>
      importRecords(context, data, options),
  },
});

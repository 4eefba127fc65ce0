/*
 * Builds the object through which path commands are called, binding the canvas context to those
 * that need it. Most members only forward to functions of neighbouring modules. What is added here
 * is the lookup of displays by ID, answers keyed by ID, and results whose form follows that of the
 * question.
 */
import type { CanvasContext } from '../core/canvas-context';
import { type DisplayQuery, resolveDisplays } from '../core/resolve-displays';
import { canCombine } from '../core/selected-data';
import type { Display } from '../displays/display';
import type { OutlinedDisplay } from '../displays/display-paths';
import { pathPointLists } from '../displays/real-points';
import type { BoolOp } from '../geometry/bool-op';
import { parsePathString } from '../geometry/path-data';
import type { Point } from '../geometry/types';
import { getSubPathIndexByPoint } from '../plugins/sub-path-at';
import type { DisplayPatch } from '../vocab/display-json';
import type { DisplayType } from '../vocab/display-types';
import {
  type BoolResultInfo,
  drawBoolResult,
  getBoolInfo,
  getPathInfos,
  getTextWeldInfo,
  judgeIsFill,
} from './bool-results';
import { convertToPaths, makeCompoundPath, releaseCompoundPath, releaseText } from './compound-paths';
import {
  type BoundsPathOptions,
  boundsPath,
  cornersOnStage,
  transformCoordinate,
  turnedCorners,
  uprightCorners,
} from './path-questions';
import type { ReplaceOptions } from './replace-displays';
import { addSingleLines, pictureTexts, type SingleLine } from './single-line-texts';

/** Converts displays to paths and takes them apart again, and answers questions about outlines. */
export function pathsApi(context: CanvasContext) {
  const { scene, selection } = context;
  // The keys come from the displays that the query finds, so an ID without a display has no entry
  // at all. Callers must expect gaps.
  const byIds = <T>(ids: readonly string[], answer: (display: Display) => T): Record<string, T> =>
    Object.fromEntries(scene.query({ scope: 'all', ids }).map((display) => [display.id, answer(display)]));

  // The overloads tie the result to the argument: a list gives a list, even for one display, and a
  // single display gives a string.
  function getDisplayBoundsPath(
    displays: readonly (Display | string)[],
    options?: BoundsPathOptions,
  ): string[];
  function getDisplayBoundsPath(display: Display | string, options?: BoundsPathOptions): string;
  function getDisplayBoundsPath(
    displays: Display | string | readonly (Display | string)[],
    options?: BoundsPathOptions,
  ): string | string[] {
    const found = resolveDisplays(context, [displays].flat() as (Display | string)[]);
    const paths = found.map((display) => boundsPath(context, display, options));
    // If nothing is found, a single display gives an empty string and a list gives an empty list.
    return Array.isArray(displays) ? paths : (paths[0] ?? '');
  }

  return {
    makeCompoundPath: (query?: DisplayQuery, options?: ReplaceOptions & { json?: DisplayPatch }) =>
      makeCompoundPath(context, query, options),
    toPath: (query?: DisplayQuery, options?: ReplaceOptions & { type?: DisplayType }) =>
      convertToPaths(context, query, options),
    releaseCompoundPath: (query?: DisplayQuery, options?: ReplaceOptions) =>
      releaseCompoundPath(context, query, options),
    // Splits a text into smaller texts, whereas releaseCompoundPath splits the same text into
    // paths.
    releaseText: (query?: DisplayQuery, options?: ReplaceOptions) => releaseText(context, query, options),
    /** Whether the toolbar offers to combine the selection. */
    get selectedPathsClosed(): boolean {
      // Evaluated at each read. A value that was stored, or copied by spreading this object,
      // doesn't follow the selection.
      return canCombine(selection.displays);
    },

    judgeIsFill,
    // The first of two halves: the caller computes the path from this info and then passes both to
    // drawBoolResult.
    getBoolEleInfo: (op: BoolOp, displays?: readonly Display[], options?: { mode?: string }) =>
      getBoolInfo(context, op, displays, options),
    // An empty path text is a valid result: the displays named in the info go, and nothing takes
    // their place.
    drawBoolResult: (op: BoolOp, pathText: string, info?: BoolResultInfo) =>
      drawBoolResult(context, op, pathText, info),
    getPathInfos: (options?: { query?: DisplayQuery; relMatArr?: unknown }) => getPathInfos(context, options),
    getTextWeldInfo: (op?: BoolOp, text?: Display, options?: { mode?: string }) =>
      getTextWeldInfo(context, op, text, options),

    textScreenShotToSingleLine: () => pictureTexts(context),
    // The path of an item is in the coordinates of the text's picture. Its scale and padding are
    // undone, so that the line lies over the text.
    addSingleLineTextToVp: (items: readonly SingleLine[]) => addSingleLines(context, items),

    getSubPathIndexByPoint: (point: Point, display: OutlinedDisplay, options?: { distThreshold?: number }) =>
      getSubPathIndexByPoint(context, point, display, options),
    getDisplayBoundsPath,
    // Takes several displays and spans them with one box, while getDisplayRealBounds takes just
    // one.
    getDisplayFlipAngleBounds: (displays: Display | readonly Display[]) => uprightCorners(context, displays),
    getDisplayRealBounds: (display: Display) => turnedCorners(context, display),
    getDisplayGlobalPositionByIds: (ids: readonly string[]) =>
      byIds(ids, (display) => {
        // These are stage coordinates; don't mix them with the world coordinates of
        // getDisplayRealBounds.
        const { bounds, angle } = cornersOnStage(display);
        return { point: bounds.topLeft, angle };
      }),
    getDisplayInnerBoundsByIds: (ids: readonly string[]) =>
      byIds(ids, (display) => ({ bounds: cornersOnStage(display).bounds })),
    transformCoordinate: (
      from: Display | string | undefined,
      to: Display | string | undefined,
      points: Point | readonly (Point | undefined)[],
    ) => transformCoordinate(context, from, to, points),
    // Needs no display: the text is parsed, and each sub-path gives its own list of points.
    getPathPoints: (path: string): Point[][] => pathPointLists(parsePathString(path)),
  };
}

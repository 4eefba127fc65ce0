import type { Container } from 'pixi.js';
import { applyDisplayJSON } from '../../core/apply-display';
import { buildDisplays } from '../../core/build-displays';
import type { CanvasContext } from '../../core/canvas-context';
import { byOrder } from '../../core/display-order';
import type { Display } from '../../displays/display';
import { createDisplayFn } from '../../displays/factory';
import { PathDisplay } from '../../displays/path-display';
import { matrixIn } from '../../displays/transforms';
import { IDENTITY, invertMatrix, multiplyMatrices } from '../../geometry/matrix';
import { PathData } from '../../geometry/path-data';
import type { Matrix } from '../../geometry/types';
import { findAttributes } from '../../history/redraw';
import type { DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';

/** Decimals: fine enough for every machine, and the same whichever way undo and redo have led here. */
const PRECISION = 8;

/** What the contours have in common with the path that they come from. */
function contourStyle({ layerTag, layerColor, displayStyle }: Display): DisplayPatch {
  return { layerTag, layerColor, stroke: displayStyle?.stroke };
}

/** An outline only: the fill is the path's own. */
export function dressContour(contour: Display, name: string): void {
  contour.name = `${name} ${contour.id.slice(0, 8)}`;
  contour.isFill = false;
}

/** A display for each contour of the path, lying where the path shows it. */
export function createContours(target: PathDisplay, ids: readonly string[] = []): Display[] {
  const contours: Display[] = [];
  for (const path of target.toPathData().iterateContoursAsPathData({ unArc: true })) {
    const record = { ...contourStyle(target), dPath: path.toString(), fillRule: target.fillRule };
    const contour = createDisplayFn(DisplayType.PATH, record);
    if (!contour) continue;
    const id = ids[contours.length];
    if (id) contour.id = id;
    for (const member of ['position', 'scale', 'skew', 'pivot'] as const)
      contour[member].copyFrom(target[member]);
    contour.rotation = target.rotation;
    contour.zOrder = contours.length + 1;
    dressContour(contour, 'Contour');
    contours.push(contour);
  }
  return contours;
}

/** Displays as the history knows them, in the layer above the design; nothing when it doesn't know all. */
export function recallDisplays(context: CanvasContext, ids: readonly string[]): Display[] | undefined {
  const { history, view } = context;
  const records = ids.map((id) => findAttributes(history.stack, id));
  if (!records.every((record) => record !== undefined)) return undefined;
  const displays = buildDisplays(context, { displayJSONs: records, createNewGroupTag: false });
  for (const [index, display] of displays.entries()) {
    view.tempLayer.addChild(display);
    applyDisplayJSON(display, records[index]!, view);
  }
  return displays;
}

/** The path text of all contours, from the bottom up, in the coordinates of the target. */
export function joinContours(contours: readonly Display[], target: PathDisplay, world: Container): string {
  const toTarget = invertMatrix(matrixIn(target, world));
  const paths = ([...contours].sort(byOrder) as PathDisplay[]).map((contour) =>
    settledPath(contour.toPathData(), multiplyMatrices(toTarget, matrixIn(contour, world))),
  );
  return join(paths);
}

/** What joining gives as long as no contour has changed. */
export function joinedPath(target: PathDisplay): string {
  const paths = [...target.toPathData().iterateContoursAsPathData({ unArc: true })];
  return join(paths.map((path) => settledPath(path, IDENTITY)));
}

const settledPath = (path: PathData, matrix: Matrix) =>
  path.transform(matrix, { fractionPrecision: PRECISION });

const join = (paths: readonly PathData[]) =>
  PathData.fromCommands(paths.flatMap(({ commands }) => commands)).toString();

export const isPath = (display: unknown): display is PathDisplay => display instanceof PathDisplay;

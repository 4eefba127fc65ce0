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

/** The number of decimals. This is fine enough for every machine, and avoids different results after undo and redo. */
const PRECISION = 8;

/** The fields that contours take over from their path. */
function contourStyle({ layerTag, layerColor, displayStyle }: Display): DisplayPatch {
  return { layerTag, layerColor, stroke: displayStyle?.stroke };
}

/** Contours only have an outline, as the path itself shows the fill. */
export function dressContour(contour: Display, name: string): void {
  contour.name = `${name} ${contour.id.slice(0, 8)}`;
  contour.isFill = false;
}

/** Makes a display for each contour, at the place where the path shows it. */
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

/** Restores displays from the history in the layer above the design. Undefined if one of them is unknown. */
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

/** The path text of all contours, from the bottom up, in the target's coordinates. */
export function joinContours(contours: readonly Display[], target: PathDisplay, world: Container): string {
  const toTarget = invertMatrix(matrixIn(target, world));
  const paths = ([...contours].sort(byOrder) as PathDisplay[]).map((contour) =>
    settledPath(contour.toPathData(), multiplyMatrices(toTarget, matrixIn(contour, world))),
  );
  return join(paths);
}

/** The same text as `joinContours` returns if no contour has changed. */
export function joinedPath(target: PathDisplay): string {
  const paths = [...target.toPathData().iterateContoursAsPathData({ unArc: true })];
  return join(paths.map((path) => settledPath(path, IDENTITY)));
}

const settledPath = (path: PathData, matrix: Matrix) =>
  path.transform(matrix, { fractionPrecision: PRECISION });

const join = (paths: readonly PathData[]) =>
  PathData.fromCommands(paths.flatMap(({ commands }) => commands)).toString();

export const isPath = (display: unknown): display is PathDisplay => display instanceof PathDisplay;

import type { Container } from 'pixi.js';
import { safeCall } from '@/common/safe-call';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import type { OutlinedDisplay } from '../../displays/display-paths';
import type { SignedGraphic } from '../../displays/text/signed-graphic';
import { displayMatrixRelativeTo } from '../../displays/transforms';
import { getPathDataBounds } from '../../geometry/kit-paths';
import { rotation } from '../../geometry/matrix';
import { PathData } from '../../geometry/path-data';
import { rectCorners } from '../../geometry/rects';
import type { Matrix, Rect } from '../../geometry/types';
import { DisplayType } from '../../vocab/display-types';

export interface DisplayPath {
  data: PathData;
  matrix?: Matrix;
}

/** The display's outline in its own coordinates. For a text, this includes all signs. */
export function displayToPathCommands(display: OutlinedDisplay): PathData {
  return display.toPathData();
}

/** One path for each sign of a text, or for the whole display if it is no text. */
export function displayPathList(
  display: OutlinedDisplay,
  { relativeObj }: { relativeObj?: Container } = {},
): DisplayPath[] {
  const isText = display.type === DisplayType.TEXT;
  const parts = isText ? (display as unknown as SignedGraphic).computedSVG : [display];
  return parts.map((part) => ({
    data: part.toPathData(),
    matrix: relativeObj && displayMatrixRelativeTo(part, relativeObj),
  }));
}

export function displayPathStrings(
  display: OutlinedDisplay,
  options?: { relativeObj?: Container },
): string[] {
  return displayPathList(display, options).map(({ data, matrix }) => data.transform(matrix).toString());
}

type PathEffect = (path: PathData) => unknown;

export interface ToPathOptions {
  relativeObj?: Container;
  /** The outline, the upright box, or the box that is turned with the display. */
  pathType?: 'path' | 'path-box' | 'path-rotated-box';
  withStroke?: boolean;
  /** Uses the edge of a picture instead of the outline of its visible parts. */
  useImageBounds?: boolean;
  /** Each one changes the path. If one fails, it is skipped. */
  pathEffects?: readonly PathEffect[];
}

/** In radians. Smaller angles count as no rotation. */
const SMALLEST_TURN = 1e-6;

/** The display as a single path, for other programs or for cutting. */
export async function toPath(
  display: OutlinedDisplay,
  {
    relativeObj,
    pathType = 'path',
    withStroke = false,
    useImageBounds = true,
    pathEffects = [],
  }: ToPathOptions = {},
): Promise<PathData> {
  await display.asyncRenderComputeTask();
  const matrix = relativeObj && displayMatrixRelativeTo(display, relativeObj);
  const path = basePath(display, useImageBounds).transform(matrix);
  const turn = pathType === 'path-rotated-box' && matrix ? Math.atan2(matrix.b, matrix.a) : 0;
  const isTurned = Math.abs(turn) >= SMALLEST_TURN;
  if (isTurned) path.transform(rotation(-turn));

  let stroke: PathData | undefined;
  if (withStroke && display instanceof BitmapDisplay && useImageBounds && display.isStrokeStyleVisible()) {
    stroke = display.getOutlinePathData().transform(matrix);
    if (isTurned) stroke.transform(rotation(-turn));
  }
  if (withStroke) display.createStrokeEffectHandler()(stroke ?? path);
  for (const effect of pathEffects) await safeCall(effect, path);

  if (pathType === 'path')
    return stroke ? PathData.fromCommands([...path.commands, ...stroke.commands]) : path;
  const own = getPathDataBounds(path, { isTight: true });
  const around = stroke && getPathDataBounds(stroke, { isTight: true });
  const box = rectPath(around && contains(around, own) ? around : own);
  return isTurned ? box.transform(rotation(turn)) : box;
}

function basePath(display: OutlinedDisplay, useImageBounds: boolean): PathData {
  if (!(display instanceof BitmapDisplay)) return display.toPathData();
  if (display.maskObject) return rectPath(display.getMaskedLocalBounds());
  return useImageBounds ? display.toPathData() : display.getOutlinePathData();
}

function rectPath({ x, y, width, height }: Rect): PathData {
  const path = new PathData();
  path.rect(x, y, width, height);
  return path;
}

const contains = ({ x, y, width, height }: Rect, inner: Rect) =>
  rectCorners(inner).every(
    (corner) => corner.x >= x && corner.x < x + width && corner.y >= y && corner.y < y + height,
  );

import { createTaggedLogger } from '@/common/log';
import { isRecord } from '@/common/records';
import { createPauses } from '@/common/slices';
import { anchorOf } from '../../commands/scale-together';
import type { CanvasContext } from '../../core/canvas-context';
import type { Sides } from '../../core/canvas-options';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import { canvasFit } from '../../displays/bitmap/canvas-fit';
import { imageToCanvas } from '../../displays/bitmap/image-conversion';
import { assertTakesPixels, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import type { Point, Rect, Size } from '../../geometry/types';
import {
  assertNoEdit,
  assertStillAsRead,
  assertUnchanged,
  assertWhole,
  flattenOutputElements,
  loadingFonts,
  noteRead,
  whenComplete,
} from '../output-displays';
import { type DisplayShot, type ShotOptions, shootDisplays } from '../shots/object-shot';
import {
  arrangePicture,
  queryCanvasBlocks,
  sideExtensions,
  trimmedRect,
  widenedRect,
} from './arrange-picture';
import { drawColorBars, genColorBarImage } from './color-bars';
import { queryObjectBoundsRects } from './object-rects';
import { type BlockQueryResult, mirrorBlocks } from './row-blocks';
import { calcBinaryImg } from './white-ink';

const log = createTaggedLogger('[ ExportPrintImg ]');

/** Lengths are in millimetres of the world. Printers use the same options for the native export. */
export interface PrintImageOptions {
  query?: DisplayQuery;
  worldSize?: Size;
  /** The edges that the printer can't reach. */
  worldPadding?: Sides;
  objShot?: ShotOptions;
  /** "x", "y" or "xy". */
  mirrorFlip?: string;
  /** Shortens blank rows between objects. */
  trimSpace?: { enabled?: boolean; maxSpace?: number };
  colorBar?: {
    enabled?: boolean;
    barWidth?: number;
    barColors?: readonly string[];
    /** "left", "right" or "left-right". */
    position?: string;
    /** Draws the bars beside blank rows, too. */
    includeBlank?: boolean;
    maxExtension?: number;
  };
  /** If false, blank rows inside of objects count as blank. */
  keepBitmapBlank?: boolean;
  /** An object that is lower counts as this high. */
  queryBoundsMinHeight?: number;
  /** Moves the reported place so that a point of the content lies on a point of the target. */
  alignTo?: { targetRect: Rect; anchor?: string; targetAnchor?: string; alignDirection?: string };
  moveWholePositionTo?: Point;
  binaryImg?: { enabled?: boolean; bitmapAreaType?: string; excludeColorBar?: boolean };
}

export interface PrintImageResult extends Rect {
  canvas: HTMLCanvasElement;
  shotRes: DisplayShot;
  /** The areas that get white ink. */
  binaryCanvas?: HTMLCanvasElement;
  /** The content's box before the picture was widened for the colour bars. */
  minContentRect: Rect;
}

const BAR_COLORS = ['red', 'green', 'blue'];
/** How many pixels per millimetre are used to look for blank rows. */
const BLOCK_SCALE = 3;

/** The local storage key for a developer's options, which override those of every print picture. */
const DEBUG_OPTIONS_KEY = 'EXPORT_PRINT_IMG_SHOT_OPTS';

function debugOptions(): ShotOptions {
  const text = globalThis.localStorage?.getItem(DEBUG_OPTIONS_KEY);
  if (!text) return {};
  try {
    const options: unknown = JSON.parse(text);
    return isRecord(options) ? options : {};
  } catch (error) {
    log.error('[ Storage ] parse value error:', error);
    return {};
  }
}

export function kCanvasShotObject(
  context: CanvasContext,
  query: DisplayQuery = 'all',
  { noDebugOpts = false, ...options }: ShotOptions & { noDebugOpts?: boolean } = {},
): Promise<DisplayShot | null> {
  const usedShotOpts = { padding: 0, withStroke: true, ...options, ...(noDebugOpts ? {} : debugOptions()) };
  log.debug('usedShotOpts:', usedShotOpts);
  return shootDisplays(context, { ...usedShotOpts, query: resolveDisplays(context, query) });
}

/**
 * Exports the design as one picture for a printer, perhaps with a second one for white ink. Ends an edit, as every job does.
 */
export async function exportPrintImg(
  context: CanvasContext,
  given: PrintImageOptions = {},
): Promise<PrintImageResult> {
  const { objShot, binaryImg } = given;
  context.modes.finishCurMode();
  // Hidden and empty displays get no ink, and no white ink below them.
  const isShown = ({ visible }: Display) => visible || !!objShot?.showHidden;
  const asked = resolveDisplays(context, given.query ?? 'all').filter(
    (display) => display.isVaild() && isShown(display),
  );
  await loadingFonts(asked);
  await whenComplete(asked);
  assertUnchanged(asked);
  // The user may have hidden some of them meanwhile.
  const query = asked.filter(isShown);
  const options = { ...given, query };
  const read = flattenOutputElements(query).map((display) => noteRead(display, context.view));
  const shotRes = await shootToFit(context, options);
  assertWhole(query);
  // If a mask covers no part of its picture, nothing is left, and the box is empty.
  if (!shotRes || !(Math.max(shotRes.width, shotRes.height) > 0))
    throw new Error('There is nothing to print');
  const { canvas: shotImg, scaleNum, x, y, width, height } = shotRes;
  // Checked now: if the canvas is too large for the device, it is blank. Without its blank rows it could be small enough to
  // pass all later checks.
  assertTakesPixels(shotImg);
  const rect = { x, y, width, height };
  const offset = reportedOffset(rect, options);
  const rows = await findRows(context, shotRes, options);
  const finish = createFinish(rect, scaleNum, offset, rows, options);

  // On a slow phone, each step on a large picture takes a second.
  const pause = createPauses();
  const print = finish(shotImg, true);
  await pause();
  let binaryCanvas: HTMLCanvasElement | undefined;
  if (binaryImg?.enabled) {
    const { bitmapAreaType, excludeColorBar = false } = binaryImg;
    const processImgFn = (image: HTMLCanvasElement) => finish(image, !excludeColorBar).canvas;
    const shot = { shotImg, shotImgRect: rect, shotImgScaleNum: scaleNum };
    const made = await calcBinaryImg(context, { ...shot, bitmapAreaType, query, processImgFn });
    binaryCanvas = made.canvas;
  }
  assertNoEdit(context.modes);
  // If displays had moved meanwhile, the white ink would lie beside the colours.
  assertStillAsRead(read, context.view);
  const moved = (from: Rect): Rect => ({ ...from, x: from.x + offset.x, y: from.y + offset.y });
  const minContentRect = moved(print.minRect);
  return { ...moved(print.rect), canvas: print.canvas, shotRes, binaryCanvas, minContentRect };
}

/** Paints the design. If the device has no canvas for the picture with its colour bars, the resolution is reduced. */
async function shootToFit(
  context: CanvasContext,
  options: PrintImageOptions & { query: DisplayQuery },
): Promise<DisplayShot | null> {
  const { query, objShot } = options;
  const shot = await kCanvasShotObject(context, query, objShot);
  if (!shot) return shot;
  const { left, right } = barSides(shot, reportedOffset(shot, options), options);
  const width = shot.oWidth + Math.ceil((left + right) * shot.scaleNum);
  const fit = canvasFit({ width, height: shot.oHeight });
  if (fit === 1) return shot;
  releaseCanvas(shot.canvas);
  const scaleNum = fit * shot.scaleNum;
  return kCanvasShotObject(context, query, {
    ...objShot,
    targetSize: undefined,
    scaleNum,
    noDebugOpts: true,
  });
}

function reportedOffset(content: Rect, { alignTo, moveWholePositionTo }: PrintImageOptions): Point {
  if (alignTo) {
    const { targetRect, anchor = 'left-top', targetAnchor = anchor, alignDirection = 'xy' } = alignTo;
    const from = anchorOf(content, ...anchor.split('-'));
    const to = anchorOf(targetRect, ...targetAnchor.split('-'));
    return {
      x: alignDirection.includes('x') ? to.x - from.x : 0,
      y: alignDirection.includes('y') ? to.y - from.y : 0,
    };
  }
  if (!moveWholePositionTo) return { x: 0, y: 0 };
  return { x: moveWholePositionTo.x - content.x, y: moveWholePositionTo.y - content.y };
}

/** Finds the blank rows in a small copy of the picture. */
async function findRows(
  context: CanvasContext,
  { canvas, scaleNum, x, y, width, height }: DisplayShot,
  { query, objShot, trimSpace, colorBar, keepBitmapBlank, queryBoundsMinHeight }: PrintImageOptions,
): Promise<BlockQueryResult | undefined> {
  if (!trimSpace?.enabled && !colorBar?.enabled) return undefined;
  const small = await kCanvasShotObject(context, query, {
    ...objShot,
    targetSize: undefined,
    scaleNum: Math.min(BLOCK_SCALE, scaleNum),
    ensureOnePxWidth: true,
    noDebugOpts: true,
  });
  if (!small) return undefined;
  const notBlankRects =
    keepBitmapBlank === false
      ? []
      : queryObjectBoundsRects(context, { query, minSize: queryBoundsMinHeight });
  const rows = queryCanvasBlocks(small.canvas, {
    rect: { x, y, width, height },
    notBlankRects,
    scaleNum: small.scaleNum,
    maxSpace: trimSpace?.enabled ? (trimSpace.maxSpace ?? 0) * small.scaleNum : undefined,
    blockScale: scaleNum / small.scaleNum,
    height: canvas.height,
  });
  releaseCanvas(small.canvas);
  return rows;
}

interface Finished {
  canvas: HTMLCanvasElement;
  rect: Rect;
  minRect: Rect;
}

/** How far the picture is widened for the colour bars. */
function barSides(
  contentRect: Rect,
  contentOffset: Point,
  { colorBar, worldSize, worldPadding }: PrintImageOptions,
): { left: number; right: number } {
  if (!colorBar?.enabled || !worldSize || !worldPadding) return { left: 0, right: 0 };
  const { position, maxExtension } = colorBar;
  return sideExtensions({ contentRect, worldSize, worldPadding, position, contentOffset, maxExtension });
}

/** Returns the last steps, which are the same for the picture and for its white ink, so that both match. */
function createFinish(
  content: Rect,
  scaleNum: number,
  contentOffset: Point,
  rows: BlockQueryResult | undefined,
  options: PrintImageOptions,
): (image: HTMLCanvasElement, hasBars: boolean) => Finished {
  const { mirrorFlip = '', colorBar, worldSize, worldPadding } = options;
  const { position = '', includeBlank, barWidth = 0, barColors = BAR_COLORS } = colorBar ?? {};
  if (colorBar?.enabled && !(worldSize && worldPadding))
    log.warn('worldSize和worldPadding不能为空，否则彩条位置可能不正确');
  const sides = barSides(content, contentOffset, options);
  const [left, right] = [sides.left, sides.right].map((side) => Math.round(side * scaleNum));

  return (image, hasBars) => {
    const minRect = rows ? trimmedRect(content, image.height, rows, scaleNum) : content;
    let canvas = arrangePicture(image, { flip: mirrorFlip, rows, left, right });
    if (colorBar?.enabled && rows && hasBars) {
      // Copied, as the caller also gets the original shot.
      if (canvas === image) canvas = imageToCanvas(image);
      const styles = barColors.map((fillStyle) => ({ fillStyle }));
      const { canvas: barImg } = genColorBarImage({ width: Math.round(barWidth * scaleNum), styles });
      const queryBlockRes = mirrorFlip.includes('y') ? mirrorBlocks(rows) : rows;
      drawColorBars({ canvas, barImg, position, queryBlockRes, includeBlank });
    }
    return { canvas, rect: widenedRect(minRect, sides), minRect };
  };
}

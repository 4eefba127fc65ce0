/*
 * Prepares a painted canvas for output: it mirrors it, shortens its blank rows, and widens it
 * towards the edges of the world. The row blocks are searched first, optionally converted to
 * another scale, and then handed to arrangePicture, which does the painting for the other
 * functions. Functions that change the size also compute the matching rectangle in world units, so
 * that picture and position stay in step.
 */
import type { Sides } from '../../core/canvas-options';
import { createCanvas } from '../../displays/bitmap/plain-canvas';
import type { Point, Rect, Size } from '../../geometry/types';
import {
  type BlockQueryOptions,
  type BlockQueryResult,
  queryImageDataBlocks,
  scaleBlocks,
} from './row-blocks';

export interface Arrangement {
  /** "x", "y" or "xy". */
  flip?: string;
  /** The blank rows, in the picture as it is before it is mirrored. */
  rows?: BlockQueryResult;
  /** How many pixels are added on each side. */
  left?: number;
  right?: number;
}

/**
 * Mirrors a picture, shortens its blank rows and widens it in a single step, as large pictures leave no memory for copies in
 * between.
 */
export function arrangePicture(
  source: HTMLCanvasElement,
  { flip = '', rows, left = 0, right = 0 }: Arrangement,
): HTMLCanvasElement {
  const isTrimmed = !!rows?.isTrimmed;
  // With nothing to do, the caller gets the source itself and not a copy, so painting on the
  // result would change the source.
  if (!flip && !isTrimmed && left === 0 && right === 0) return source;
  const height = isTrimmed ? rows.trimmedHeight : source.height;
  const { canvas, context } = createCanvas({ width: left + source.width + right, height });
  const [flipX, flipY] = [flip.includes('x'), flip.includes('y')];
  // Moves the origin to the far edge when mirroring. With left = 5 and a source 40 wide, source
  // column 0 lands at 45 and column 40 at 5, so the added margins keep their sides. Vertically the
  // shortened height counts.
  context.setTransform(
    flipX ? -1 : 1,
    0,
    0,
    flipY ? -1 : 1,
    left + (flipX ? source.width : 0),
    flipY ? height : 0,
  );
  const { width } = source;
  if (!isTrimmed) context.drawImage(source, 0, 0);
  else {
    // Both lists belong together by index. A block of 100 rows shortened to 20 is squeezed into 20
    // rows at its new start.
    rows.blocks.forEach(({ start, height: from }, at) => {
      const { start: top, height: to } = rows.trimmedBlocks[at]!;
      if (from > 0 && to > 0) context.drawImage(source, 0, start, width, from, 0, top, width, to);
    });
  }
  // The canvas hands out the same context again, so later painting would otherwise be mirrored and
  // shifted.
  context.resetTransform();
  return canvas;
}

export function flipCanvas({ canvas, flip }: { canvas: HTMLCanvasElement; flip: string }) {
  return { canvas: arrangePicture(canvas, { flip }) };
}

export function queryCanvasBlocks(
  canvas: HTMLCanvasElement,
  { blockScale, height, ...options }: BlockQueryOptions & { blockScale?: number; height?: number },
): BlockQueryResult {
  const context = canvas.getContext('2d');
  // Without a 2D context no pixels can be read, so the picture counts as having nothing to
  // shorten.
  if (!context) return { blocks: [], trimmedBlocks: [], trimmedHeight: canvas.height, isTrimmed: false };
  const result = queryImageDataBlocks(context.getImageData(0, 0, canvas.width, canvas.height), options);
  if (blockScale === undefined || !Number.isFinite(blockScale)) return result;
  // A height from the caller takes precedence over the rounding here, where 333 rows at a scale of
  // 1.5 give 499.
  const rows = height ?? Math.floor(canvas.height * blockScale);
  return scaleBlocks(result, { factor: blockScale, height: rows, maxSpace: options.maxSpace });
}

/**
 * Rows are pixels and the rectangle is in world units: shortening 1000 rows to 800 at scale 10
 * takes 20 off the height. The top edge stays.
 */
export function trimmedRect(rect: Rect, height: number, rows: BlockQueryResult, scaleNum: number): Rect {
  return rows.isTrimmed ? { ...rect, height: rect.height - (height - rows.trimmedHeight) / scaleNum } : rect;
}

export function trimBlankBlocks({
  canvas,
  rect,
  scaleNum = 1,
  queryBlockRes,
}: {
  canvas: HTMLCanvasElement;
  rect: Rect;
  scaleNum?: number;
  queryBlockRes: BlockQueryResult;
}) {
  const { blocks, trimmedBlocks } = queryBlockRes;
  return {
    canvas: arrangePicture(canvas, { rows: queryBlockRes }),
    blocks,
    trimmedBlocks,
    rect: trimmedRect(rect, canvas.height, queryBlockRes, scaleNum),
  };
}

export interface WorldExtension {
  contentRect: Rect;
  worldSize: Size;
  worldPadding: Sides;
  /** "left", "right" or "left-right". */
  position?: string;
  contentOffset?: Point;
  maxExtension?: number;
}

/** How far the content can be extended towards the edges of the world, in its units. */
export function sideExtensions({
  contentRect,
  worldSize,
  worldPadding,
  position = '',
  contentOffset = { x: 0, y: 0 },
  maxExtension = Number.POSITIVE_INFINITY,
}: WorldExtension): { left: number; right: number } {
  const leftEdge = contentRect.x + contentOffset.x;
  // "left-right" contains both names and so extends both sides. Content beyond the padding has
  // negative room, which becomes 0.
  const limit = (room: number, side: string) =>
    position.includes(side) ? Math.max(0, Math.min(room, maxExtension)) : 0;
  // In a world 300 wide with a padding of 10, content at x = 50 with a width of 100 has 40 free on
  // the left and 300 - 10 - 50 - 100 = 140 on the right. A maxExtension of 60 gives 40 and 60.
  return {
    left: limit(leftEdge - worldPadding.left, 'left'),
    right: limit(worldSize.width - worldPadding.right - leftEdge - contentRect.width, 'right'),
  };
}

export const widenedRect = (rect: Rect, { left, right }: { left: number; right: number }): Rect => ({
  ...rect,
  x: rect.x - left,
  width: rect.width + left + right,
});

export function extendContentShotToWorld({
  canvas,
  scaleNum,
  ...extension
}: WorldExtension & { canvas: HTMLCanvasElement; scaleNum: number }): {
  canvas: HTMLCanvasElement;
  rect?: Rect;
} {
  const sides = sideExtensions(extension);
  // No rect in the answer means that the caller's own one still applies.
  if (sides.left === 0 && sides.right === 0) return { canvas };
  // The canvas grows by whole pixels, while the rectangle keeps the exact sides: 2.26 at scale 10
  // adds 23 pixels, up to half a pixel off on each side.
  const [left, right] = [sides.left, sides.right].map((side) => Math.round(side * scaleNum));
  return { canvas: arrangePicture(canvas, { left, right }), rect: widenedRect(extension.contentRect, sides) };
}

import { createPauses } from '@/common/slices';
import { rectsOverlap } from '../../geometry/rects';
import type { Rect, Size } from '../../geometry/types';

const SIDE = 256;

/**
 * The pixels of one state, divided into squares. States share the squares that are the same, as a photo may have many steps.
 */
export interface PixelTiles extends Size {
  readonly tiles: readonly ImageData[];
}

/** The area that was painted since the last state. Undefined if it isn't known, which means everything. */
export type Painted = Rect | undefined;

function* squares({ width, height }: Size): Generator<Rect> {
  for (let y = 0; y < height; y += SIDE) {
    for (let x = 0; x < width; x += SIDE) {
      yield { x, y, width: Math.min(SIDE, width - x), height: Math.min(SIDE, height - y) };
    }
  }
}

const areaOf = ({ x, y, width, height }: Rect) => [x, y, width, height] as const;
const isTouched = (square: Rect, painted: Painted) =>
  !painted || rectsOverlap(...areaOf(square), ...areaOf(painted));

function isSameTile(one: ImageData, other: ImageData): boolean {
  const pixels = new Uint32Array(one.data.buffer);
  const others = new Uint32Array(other.data.buffer);
  return pixels.length === others.length && pixels.every((pixel, at) => pixel === others[at]);
}

export function readTiles(
  context: CanvasRenderingContext2D,
  { previous, painted }: { previous?: PixelTiles; painted?: Painted } = {},
): PixelTiles {
  const { width, height } = context.canvas;
  const known = previous?.width === width && previous.height === height ? previous.tiles : [];
  const tiles = [...squares({ width, height })].map((square, at) => {
    const before = known[at];
    if (before && !isTouched(square, painted)) return before;
    const tile = context.getImageData(square.x, square.y, square.width, square.height);
    return before && isSameTile(before, tile) ? before : tile;
  });
  return { width, height, tiles };
}

/**
 * Reads all pixels of a photo with pauses, so that taps aren't blocked. Undefined if the surface was made smaller meanwhile,
 * as when the editor closes.
 */
export async function readTilesInSlices(context: CanvasRenderingContext2D): Promise<PixelTiles | undefined> {
  const { width, height } = context.canvas;
  const pause = createPauses();
  const tiles: ImageData[] = [];
  for (const { x, y, ...size } of squares({ width, height })) {
    tiles.push(context.getImageData(x, y, size.width, size.height));
    await pause();
    if (context.canvas.width !== width) return undefined;
  }
  return { width, height, tiles };
}

/** Paints the squares that differ from the state on the surface, and those that were painted since. Returns the area. */
export function writeTiles(
  context: CanvasRenderingContext2D,
  state: PixelTiles,
  { shown, painted }: { shown?: PixelTiles; painted?: Rect } = {},
): Rect | undefined {
  const isSameSize = shown?.width === state.width && shown.height === state.height;
  let written: Rect | undefined;
  let at = 0;
  for (const square of squares(state)) {
    const tile = state.tiles[at]!;
    const isShown = isSameSize && shown.tiles[at] === tile && !(painted && isTouched(square, painted));
    if (!isShown) {
      context.putImageData(tile, square.x, square.y);
      written = joinRects(written, square);
    }
    at++;
  }
  return written;
}

export function joinRects(one: Rect | undefined, other: Rect): Rect {
  if (!one) return other;
  const x = Math.min(one.x, other.x);
  const y = Math.min(one.y, other.y);
  const right = Math.max(one.x + one.width, other.x + other.width);
  const bottom = Math.max(one.y + one.height, other.y + other.height);
  return { x, y, width: right - x, height: bottom - y };
}

/** The smallest box around all pixels that aren't fully transparent. Undefined if there are none. */
export function opaqueBox({
  data,
  width,
  height,
}: Pick<ImageData, 'data' | 'width' | 'height'>): Rect | undefined {
  const pixels = new Uint32Array(data.buffer, data.byteOffset, width * height);
  // Alpha is the highest byte, as all machines with browsers are little-endian.
  const isOpaque = (at: number) => pixels[at]! >>> 24 !== 0;
  const rowHasPixels = (y: number) => {
    for (let at = y * width; at < (y + 1) * width; at++) if (isOpaque(at)) return true;
    return false;
  };
  let top = 0;
  while (top < height && !rowHasPixels(top)) top++;
  if (top === height) return undefined;
  let bottom = height - 1;
  while (!rowHasPixels(bottom)) bottom--;
  let left = width;
  let right = -1;
  for (let y = top; y <= bottom; y++) {
    const row = y * width;
    for (let x = 0; x < left; x++) if (isOpaque(row + x)) left = x;
    for (let x = width - 1; x > right; x--) if (isOpaque(row + x)) right = x;
  }
  return { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

/**
 * Like `opaqueBox`, for a surface, with pauses so that taps aren't blocked. Also undefined if the surface is closed
 * meanwhile.
 */
export async function findOpaqueBox(context: CanvasRenderingContext2D): Promise<Rect | undefined> {
  const { width, height } = context.canvas;
  const pause = createPauses();
  const strips = Array.from({ length: Math.ceil(height / SIDE) }, (_, at) => at * SIDE);
  let found: Rect | undefined;
  // Begins with the last strip: together with the top one, it mostly gives the whole box.
  for (const y of [strips.pop()!, ...strips]) {
    if (found?.width === width && found.height === height) break;
    const part = opaqueBox(context.getImageData(0, y, width, Math.min(SIDE, height - y)));
    if (part) found = joinRects(found, { ...part, y: y + part.y });
    await pause();
    if (context.canvas.width !== width) return undefined;
  }
  return found;
}

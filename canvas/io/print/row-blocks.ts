import type { Rect } from '../../geometry/types';

/** Neighbouring rows of a picture that are either all blank or all not blank. */
export interface RowBlock {
  start: number;
  /** The first row after the block. */
  end: number;
  height: number;
  isBlank: boolean;
}

export interface BlockQueryResult {
  blocks: RowBlock[];
  /** The same blocks, with long blank ones shortened, and counted from row 0. */
  trimmedBlocks: RowBlock[];
  trimmedHeight: number;
  isTrimmed: boolean;
}

export interface BlockQueryOptions {
  /** How many rows remain of a blank block. */
  maxSpace?: number;
  /** The part of the world that the picture shows. */
  rect: Rect;
  /** Rows beside these are never treated as blank. */
  notBlankRects?: readonly Rect[];
  scaleNum?: number;
}

const bottomOf = ({ y, height }: Rect) => y + height;

/** The rows beside objects, from the first to the last. */
function objectRows({ rect, notBlankRects = [], scaleNum = 1 }: BlockQueryOptions): [number, number][] {
  return notBlankRects
    .filter((object) => object.y < bottomOf(rect) && bottomOf(object) > rect.y)
    .map((object) => [
      (Math.max(object.y, rect.y) - rect.y) * scaleNum,
      (Math.min(bottomOf(object), bottomOf(rect)) - rect.y) * scaleNum,
    ]);
}

function isEmptyRow(data: Uint8ClampedArray, width: number, row: number): boolean {
  const end = 4 * width * (row + 1);
  for (let at = 4 * width * row + 3; at < end; at += 4) if (data[at] !== 0) return false;
  return true;
}

export function queryImageDataBlocks(
  { data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>,
  options: BlockQueryOptions,
): BlockQueryResult {
  const ranges = objectRows(options);
  const isBlankRow = (row: number) =>
    !ranges.some(([from, to]) => row >= from && row <= to) && isEmptyRow(data, width, row);
  const blocks: RowBlock[] = [];
  for (let row = 0; row < height; row++) {
    const isBlank = isBlankRow(row);
    const last = blocks.at(-1);
    if (last?.isBlank === isBlank) Object.assign(last, { end: row + 1, height: row + 1 - last.start });
    else blocks.push({ start: row, end: row + 1, height: 1, isBlank });
  }
  return trimBlocks(blocks, options.maxSpace);
}

function trimBlocks(blocks: RowBlock[], maxSpace = 0): BlockQueryResult {
  const isLimited = Number.isFinite(maxSpace) && maxSpace !== 0;
  let trimmedHeight = 0;
  const trimmedBlocks = blocks.map(({ height: whole, isBlank }) => {
    const start = trimmedHeight;
    const height = isBlank && isLimited ? Math.min(whole, maxSpace) : whole;
    trimmedHeight += height;
    return { start, end: trimmedHeight, height, isBlank };
  });
  return { blocks, trimmedBlocks, trimmedHeight, isTrimmed: (blocks.at(-1)?.end ?? 0) > trimmedHeight };
}

/**
 * Converts the blocks to those of a larger picture with the same content. Rows between two rows of the small picture count
 * as content, and the last block ends at the last row.
 */
export function scaleBlocks(
  { blocks }: BlockQueryResult,
  { factor, height, maxSpace = 0 }: { factor: number; height: number; maxSpace?: number },
): BlockQueryResult {
  let start = 0;
  const scaled = blocks.map(({ end, isBlank }, at) => {
    const edge = at === blocks.length - 1 ? height : (isBlank ? Math.floor : Math.ceil)(end * factor);
    const block = { start, end: Math.min(height, edge), height: Math.min(height, edge) - start, isBlank };
    start = block.end;
    return block;
  });
  return trimBlocks(scaled, Math.round(maxSpace * factor));
}

/** The blocks of the picture turned upside down. */
export function mirrorBlocks(result: BlockQueryResult): BlockQueryResult {
  const mirrored = (blocks: RowBlock[]) => {
    const whole = blocks.at(-1)?.end ?? 0;
    return blocks
      .map((block) => ({ ...block, start: whole - block.end, end: whole - block.start }))
      .reverse();
  };
  return { ...result, blocks: mirrored(result.blocks), trimmedBlocks: mirrored(result.trimmedBlocks) };
}

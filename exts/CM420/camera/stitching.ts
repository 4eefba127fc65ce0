/*
 * Makes one picture of an area out of overlapping tiles. The tiles of a row become a strip, the
 * strips are joined from top to bottom, and the crop to the wanted area happens in the last join.
 * A strip keeps the position of its leftmost tile, as the second join places it by that.
 */
import { assertWritten } from '@/common/whole-file';
import { photoFolderPath, photoPath } from '../calibration/photo-folder';
import type { Cm420Ext } from '../device/cm420-ext';
import { type Area, type Cell, STEP } from './geometry';
import { kitMessage, kitOf } from './image-correction';

export interface Tile extends Cell {
  path: string;
}
type Strip = Pick<Tile, 'x' | 'y' | 'path'>;

const PIXELS_PER_MM = 10;

/** The wanted area within the picture that all tiles make, in pixels. */
function cropOf(tiles: readonly Tile[], area: Area) {
  const pixels = (mm: number) => mm * PIXELS_PER_MM;
  // Measured from the outermost tile: with tiles from x = 100 and an area from x = 105 the crop
  // begins at pixel 50. A tile that starts inside the area would give a negative offset, which
  // becomes 0.
  const from = (start: number, all: number[]) => Math.max(0, Math.round(pixels(start - Math.min(...all))));
  return {
    crop_x: from(
      area.x,
      tiles.map(({ x }) => x),
    ),
    crop_y: from(
      area.y,
      tiles.map(({ y }) => y),
    ),
    crop_width: Math.floor(pixels(area.width)),
    crop_height: Math.floor(pixels(area.height)),
  };
}

/** Joins the tiles of each row, and then the rows. */
export async function stitchTiles(ext: Cm420Ext, tiles: readonly Tile[], area: Area): Promise<string> {
  const target = photoPath(ext, 'stitchTarget');
  const crop = cropOf(tiles, area);
  const join = async (parts: readonly Strip[], targetPath: string, mode: 'H' | 'V', isLast: boolean) => {
    const request = {
      originData: parts.map(({ x, y, path }) => ({ x, y, path })),
      targetPath,
      mode,
      mm2pix: PIXELS_PER_MM,
      default_step: mode === 'H' ? STEP.x : STEP.y,
      crop: isLast,
      ...crop,
    };
    const answer = await kitOf(ext).nearCamStitchSync?.({ jsonData: JSON.stringify(request) });
    // A kit without this function answers undefined, which also ends up here.
    if (answer?.code !== 0) throw new Error(`the kit does not join them: ${answer && kitMessage(answer)}`);
  };

  const rows = [...new Set(tiles.map(({ row }) => row))];
  const strips: Strip[] = [];
  for (const row of rows) {
    // `planGrid` runs odd rows backwards, so the tiles don't arrive from left to right. `filter`
    // has made a new array, so sorting leaves the caller's tiles alone.
    const parts = tiles.filter((tile) => tile.row === row).sort((a, b) => a.col - b.col);
    const { x, y } = parts[0]!;
    let { path } = parts[0]!;
    if (parts.length > 1) {
      path = `${photoFolderPath(ext)}/close_multiple/row_${row}.jpeg`;
      // With a single row no vertical join follows, so this one has to crop.
      await join(parts, path, 'H', rows.length === 1);
    }
    strips.push({ x, y, path });
  }
  if (!strips.length) throw new Error('there are no tiles to join');
  if (strips.length > 1) await join(strips, target, 'V', true);
  else if (strips[0]!.path !== target) await ext.fileHelper.copy(strips[0]!.path, target);
  await assertWritten(ext.fileHelper, target);
  return target;
}

import { Container } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { mergeRecords } from '@/common/records';
import { createPauses } from '@/common/slices';
import type { CanvasContext } from '../../core/canvas-context';
import { byOrder } from '../../core/display-order';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import type { Display } from '../../displays/display';
import { getDisplayPathString, type OutlinedDisplay } from '../../displays/display-paths';
import { applyWorldMatrix } from '../../displays/transforms';
import type { FillRule } from '../../geometry/fill-rule';
import type { Matrix, Rect } from '../../geometry/types';
import { defaultCanvasDataOptions } from '../../vocab/defaults';
import { DisplayType } from '../../vocab/display-types';
import {
  assertComplete,
  assertNoEdit,
  assertStillAsRead,
  assertUnchanged,
  assertWhole,
  flattenOutputElements,
  loadingFonts,
  noteRead,
  type ReadDisplay,
} from '../output-displays';
import { copyDisplay } from '../shots/stage';
import type { CanvasDataOptions, CanvasDataRecord, ExtraData } from './canvas-data-options';
import { trimmedRaster, wholeRaster } from './raster-data';
import { realRect } from './real-rect';

const log = createTaggedLogger('[Canvas-getCanvasData]');

/**
 * In milliseconds. Most designs are read in this time without a pause, so that the user can't change them meanwhile, which
 * would make the job fail.
 */
const FIRST_SLICE = 200;

interface DisplayData {
  extra: ExtraData;
  rect: Rect;
}

type DataMaker = (
  context: CanvasContext,
  options: CanvasDataOptions,
  display: Display,
  rect: Rect,
) => Promise<DisplayData>;

/** How a job treats a display. */
type Kind = 'picture' | 'area' | 'outline';

const MAKERS: Record<Kind, DataMaker> = {
  picture: async (context, options, display, rect) => {
    if (options.trimImage) return trimmedPicture(context, options, display as BitmapDisplay, rect);
    return {
      extra: options.imageData ? await wholeRaster(context, options, display, rect, true) : {},
      rect,
    };
  },
  area: async (context, options, display, rect) => {
    if (!options.imageData) return { extra: {}, rect };
    const raster = await wholeRaster(context, options, display, rect, false);
    const path = options.exportVectorPathWhenFill ? await pathData(context, options, display) : {};
    return { extra: { ...raster, ...path }, rect };
  },
  outline: async (context, options, display, rect) => ({
    extra: options.path ? await pathData(context, options, display) : {},
    rect,
  }),
};

function kindOf({ type, isFill, enableFill }: Display, { vectorAsNoFill }: CanvasDataOptions): Kind {
  if (type === DisplayType.BITMAP) return 'picture';
  return !vectorAsNoFill && isFill && enableFill ? 'area' : 'outline';
}

/** Trims the picture's box to its visible part. */
async function trimmedPicture(
  context: CanvasContext,
  options: CanvasDataOptions,
  bitmap: BitmapDisplay,
  rect: Rect,
): Promise<DisplayData> {
  const { noTrimData, trimData } = await trimmedRaster(context, options, bitmap, rect);
  const { bound, oWidth = 0, oHeight = 0 } = trimData;
  if (bound.left === null || bound.top === null) return { extra: trimData, rect };
  const { width, height } = noTrimData.imageData;
  const unit = { x: rect.width / width, y: rect.height / height };
  return {
    extra: trimData,
    rect: {
      x: rect.x + bound.left * unit.x,
      y: rect.y + bound.top * unit.y,
      width: oWidth * unit.x,
      height: oHeight * unit.y,
    },
  };
}

export async function pathData(
  { view }: CanvasContext,
  { pathOptions, dataPathExport }: CanvasDataOptions,
  display: Display,
): Promise<ExtraData> {
  assertWhole([display]);
  const path = getDisplayPathString(display as OutlinedDisplay, view, pathOptions);
  // Taken from the display, as the record of a text with a merged outline has the rule of its separate signs.
  const { fillRule } = display as { fillRule?: FillRule };
  const rule = fillRule && { fillRule };
  return dataPathExport ? { ...rule, extraPath: await dataPathExport(path) } : { ...rule, path };
}

/** The design in the form for jobs, from the bottom up. */
export async function getCanvasData(
  context: CanvasContext,
  given: CanvasDataOptions = {},
): Promise<CanvasDataRecord[]> {
  const options: CanvasDataOptions = mergeRecords(defaultCanvasDataOptions, given);
  const { modes, scene, selection, view } = context;
  if (options.autoEndEditMode) modes.finishCurMode();
  const { ids, excludeIds, excludeOutSide, outSideRange, excludeNoVisiblePainted, excludeHidden } = options;
  const query = { ids, excludeIds, excludeOutSide, outSideRange, excludeNoVisiblePainted, excludeHidden };
  const fonts = loadingFonts(scene.query(query));
  // If nothing has to be waited for, the design is read at once, as it is now.
  if (fonts) await fonts;
  // Sorted here, as the mode that has just ended has put its displays on top, and the scene graph sorts them only with the
  // next frame.
  const found = scene.query(query).sort(byOrder);
  if (options.clearSelected) selection.clear();
  const invalid = found.filter((display) => !display.isWorthKeeping());
  if (invalid.length > 0) scene.remove(invalid);
  // Incomplete displays are no problem for a caller that only wants ids.
  if (options.path || options.imageData) assertComplete(found);
  const displays = flattenOutputElements(found).filter((display) => display.isVaild());

  const copies = options.prependMatrix && moveCopies(context, displays, options.prependMatrix);
  try {
    const records: CanvasDataRecord[] = [];
    const read: ReadDisplay[] = [];
    // With thousands of shapes, the page would be blocked for seconds, and the user couldn't cancel.
    const pause = createPauses(FIRST_SLICE);
    for (const display of copies ? (copies.children as Display[]) : displays) {
      await pause();
      await display.asyncRenderComputeTask();
      assertUnchanged([display]);
      read.push(noteRead(display, view));
      const record = scene.record(display);
      const data = await MAKERS[kindOf(display, options)](context, options, display, realRect(display, view));
      records.push({ ...record, ...data.extra, ...data.rect });
    }
    if (options.autoEndEditMode) assertNoEdit(modes);
    assertStillAsRead(read, view);
    log.debug(`${records.length} displays`);
    return records;
  } finally {
    copies?.destroy({ children: true });
  }
}

/**
 * Copies are added to the world, but can't be seen or selected. There they stay right if the user moves the view meanwhile.
 */
function moveCopies(context: CanvasContext, displays: readonly Display[], matrix: Matrix): Container {
  const copies = displays.flatMap((display) => copyDisplay(context, display) ?? []);
  for (const copy of copies) applyWorldMatrix(copy, matrix);
  const holder = new Container({ children: copies, visible: false, eventMode: 'none' });
  return context.view.addChild(holder);
}

/*
 * Collects outline data for displays by two routes. Pictures are painted into one shared shot,
 * whose alpha is traced into a path, while other displays go to getOutlineVectorData with their
 * own paths. The scope decides which area the shot covers, and the offset decides between whole
 * paths and lists of points. Traced coordinates count from the corner of the shot, so a caller
 * needs the returned bounds and scale to place them in the world.
 */
import { getOutlineVectorData, type OutlineVectorData } from '../../commands/outline-vectors';
import type { CanvasContext } from '../../core/canvas-context';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { pictureScale } from '../../displays/bitmap/bitmap-image';
import { readPixels } from '../../displays/bitmap/image-conversion';
import type { Display } from '../../displays/display';
import { createDisplayFn } from '../../displays/factory';
import { pathPointLists } from '../../displays/real-points';
import type { PathData } from '../../geometry/path-data';
import { traceAlpha } from '../../geometry/trace';
import type { Point, Rect } from '../../geometry/types';
import { DisplayType } from '../../vocab/display-types';
import { limitScale } from '../shots/object-shot';
import { shotsApi } from '../shots/shots-api';

type Shot = Awaited<ReturnType<ReturnType<typeof shotsApi>['getDisplaysShot']>>;
type OutlineScope = 'selected' | 'all' | 'specified';

interface OutlineBitmapData {
  displaysBounds: Rect;
  /** How many pixels of the shot a millimetre has. */
  bitmapScale: number;
  bitmapShot: Shot;
  /** In pixels of the shot, like the path. */
  pathPointsList?: Point[][];
  potracePath?: string;
}

export interface OutlineElementInfo {
  bitmapData?: OutlineBitmapData;
  vectorData?: OutlineVectorData;
}

/**
 * The scale that is asked for. limitScale may lower it for large areas, so use the returned
 * bitmapScale for conversions.
 */
const PIXELS_PER_MILLIMETRE = 10;

const isBitmap = ({ type }: Display) => type === DisplayType.BITMAP;
/**
 * Transparency makes the outline, not colour: an opaque white background is traced as part of the
 * picture.
 */
const trace = ({ canvas }: Pick<Shot, 'canvas'>): PathData => traceAlpha(readPixels(canvas));

/** The data for outlines that are computed elsewhere: traced pictures, and the paths of all other displays. */
export function outlineDataApi(context: CanvasContext) {
  const { scene, selection, view } = context;
  const shots = shotsApi(context);

  // "selected" ignores its argument and measures the current selection. If that holds shapes
  // besides pictures, the area covers them too, although they aren't in the shot.
  const areas: Record<OutlineScope, (displays: readonly Display[]) => Rect> = {
    selected: () => view.getGroupBounds([...selection.displays], true),
    all: shots.getDisplayLayerBounds,
    specified: (displays) => shots.getDisplaysBounds([...displays]),
  };

  async function getOutlineBitmapData(
    displays: readonly Display[],
    asPoints = true,
    type: OutlineScope = 'selected',
  ): Promise<OutlineBitmapData> {
    // A picture has no size until it is loaded.
    const measured = type === 'all' ? scene.query() : displays;
    // Has to come before the measuring below. For "all", the area depends on other displays than
    // the given ones, so the whole scene is awaited.
    await Promise.all(measured.map((display) => display.asyncRenderComputeTask()));
    const displaysBounds = areas[type](displays);
    const bitmapScale = limitScale(displaysBounds, PIXELS_PER_MILLIMETRE);
    const bitmapShot = await shots.getDisplaysShot(displays, displaysBounds, bitmapScale);
    const path = trace(bitmapShot);
    const outline = asPoints ? { pathPointsList: pathPointLists(path) } : { potracePath: path.toString() };
    // To place a point in the world, divide it by bitmapScale and add the corner of
    // displaysBounds: x = 200 at scale 10, with bounds from x = 10, is 200 / 10 + 10 = 30.
    return { displaysBounds, bitmapScale, bitmapShot, ...outline };
  }

  /** Whole paths if the offset is 0, else points. */
  async function getOutlineEleInfo(
    displays: readonly Display[],
    { type = 'selected', offset = 0 }: { type?: OutlineScope; offset?: number } = {},
  ): Promise<OutlineElementInfo> {
    // A part stays undefined if there are no displays of its kind.
    const info: OutlineElementInfo = {};
    const bitmaps = displays.filter(isBitmap);
    const others = displays.filter((display) => !isBitmap(display));
    // The offset isn't worked into the traced points. Here it just selects their form, while the
    // vector data receives its value.
    if (bitmaps.length > 0) info.bitmapData = await getOutlineBitmapData(bitmaps, offset !== 0, type);
    if (others.length > 0) info.vectorData = getOutlineVectorData(others, offset, view);
    return info;
  }

  return {
    getOutlineEleInfo,
    getOutlineBitmapData,
    getSelectedOutlineEleInfo: (offset: number) =>
      getOutlineEleInfo(selection.displays, { type: 'selected', offset }),
    getAllOutlineEleInfo: (offset: number) => getOutlineEleInfo(scene.query(), { type: 'all', offset }),
    async getSpecifiedOutlineEleInfo(
      offset: number,
      ids: readonly string[] = [],
    ): Promise<OutlineElementInfo | undefined> {
      // A query without ids returns the whole scene elsewhere in this function, so an empty list
      // is answered without a query.
      const displays = ids.length > 0 ? scene.query({ ids: [...ids] }) : [];
      return displays.length > 0 ? getOutlineEleInfo(displays, { type: 'specified', offset }) : undefined;
    },

    /** The picture's outline in its own pixels. */
    async getSingleOutlineBitmapData({ bitmapDisplay }: { bitmapDisplay: BitmapDisplay }) {
      await bitmapDisplay.asyncRenderComputeTask();
      const displaysBounds = shots.getDisplaysBounds([bitmapDisplay]);
      // Starts from the picture's own resolution instead of the fixed one. The result may be lower
      // if the shot would get too large.
      const bitmapScale = limitScale(displaysBounds, pictureScale(bitmapDisplay, view));
      const shot = await shots.getDisplaysShot([bitmapDisplay], displaysBounds, bitmapScale);
      return { displaysBounds, potracePath: trace(shot).toString(), bitmapScale };
    },
    getPotracePath: (shot: Pick<Shot, 'canvas'>) => trace(shot).toString(),
    createDisplay: createDisplayFn,
  };
}

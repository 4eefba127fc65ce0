/*
 * Finds displays by a query or by ids, waits until they are complete, sorts them and has them
 * painted on a new canvas in the chosen mode. Area, scale, padding and look are settled before the
 * painter is picked up, so the modes differ only in how they paint. The result gives the box in
 * world units next to the size in pixels and the scale that was really used, which can be lower
 * than the one asked for.
 */
import { createTaggedLogger } from '@/common/log';
import type { CanvasContext } from '../../core/canvas-context';
import type { DisplayQueryOptions } from '../../core/canvas-options';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import { canvasFit } from '../../displays/bitmap/canvas-fit';
import { getMaxImageSize } from '../../displays/bitmap/texture-size';
import type { Display } from '../../displays/display';
import { cappedScale, fitScale } from '../../geometry/sizes';
import type { Rect, Size } from '../../geometry/types';
import { whenComplete } from '../output-displays';
import { generateSvgText } from '../svg/svg-generation';
import { generatePlainCanvas, generateSvgCanvas, svgTextToCanvas } from '../svg/svg-pictures';
import { paintDisplays } from './paint-displays';
import { displaysRect } from './shot-rects';
import type { Look } from './stage';
import { type Painting, svgOptions } from './svg-options';

const log = createTaggedLogger('[ ObjShot ]');

export type ShotMode = 'pixi' | 'svg' | 'svg-canvas' | 'svg-canvas-new';

export interface ShotOptions extends Look {
  /** Overrides `displayIds`. */
  query?: DisplayQuery;
  queryOpts?: DisplayQueryOptions;
  displayIds?: readonly string[];
  /** A field with numbers. If false, the order of the query is kept. */
  sortBy?: string | false;
  sortOrder?: string;
  /** How many pixels a unit of the world gets. */
  scaleNum?: number;
  /** The size in pixels, instead of a scale. */
  targetSize?: Partial<Size>;
  mode?: ShotMode;
  /** In pixels, around the content. */
  padding?: number;
  withStroke?: boolean;
}

/** A picture of displays, with their box in the world. */
export interface DisplayShot extends Rect {
  canvas: HTMLCanvasElement;
  /**
   * The size of the canvas in pixels with its padding, while `width` and `height` are in world
   * units. In the mode "pixi", an area 100 wide at scale 2 with padding 0.5 gives 201.
   */
  oWidth: number;
  oHeight: number;
  scaleNum: number;
}

type Painter = (
  context: CanvasContext,
  displays: readonly Display[],
  painting: Painting,
) => Promise<HTMLCanvasElement>;

/** The different ways of painting a picture. */
const PAINTERS: Partial<Record<ShotMode, Painter>> = {
  // The outline needs no option here, as the area has already been measured with or without it.
  pixi: (context, displays, { look, area, scale, padding }) =>
    paintDisplays(context, displays, { ...look, area, scale, padding }),
  svg: async (context, displays, painting) => {
    const { data } = generateSvgText(context, svgOptions(displays, painting));
    return svgTextToCanvas(data, getMaxImageSize(), getMaxImageSize());
  },
  'svg-canvas': async (context, displays, painting) =>
    (await generateSvgCanvas(context, svgOptions(displays, painting))).data,
  'svg-canvas-new': async (context, displays, painting) =>
    (await generatePlainCanvas(context, svgOptions(displays, painting))).data,
};

const DEFAULT_SCALE = 8;

/** The scale, reduced if the picture would otherwise be larger than the device can paint. */
export function limitScale({ width, height }: Size, scaleNum = DEFAULT_SCALE): number {
  const side = getMaxImageSize();
  const limits = { maxWidth: side, maxHeight: side };
  // The sides are limited first. The size that results goes to canvasFit, which returns a factor
  // and not a scale: a factor of 0.5 would turn a scale of 8 into 4.
  const scale = cappedScale({ srcWidth: width, srcHeight: height, scaleNum, ...limits });
  return scale * canvasFit({ width: scale * width, height: scale * height });
}

/** Returns null if there are no such displays. */
export async function shootDisplays(
  context: CanvasContext,
  options: ShotOptions = {},
): Promise<DisplayShot | null> {
  const { mode = 'pixi', padding = 0.5, withStroke = false, targetSize, scaleNum } = options;
  const found = findDisplays(context, options);
  await whenComplete(found);
  // Displays can be destroyed during the wait above, and painting them would fail, so they are
  // dropped only now.
  const left = found.filter(({ destroyed }) => !destroyed);
  const displays = sorted(left, options);
  if (displays.length === 0) return null;
  const paint = PAINTERS[mode];
  // Reached only if there is something to paint. With no displays, even an unknown mode returns
  // null.
  if (!paint) throw new Error(`There is no shot of the mode "${mode}"`);
  const area = displaysRect(displays, context.view, withStroke);
  // A target size wins over `scaleNum`. An area of 100 by 50 with a target width of 200 gets the
  // scale 2.
  const wanted = targetSize ? fitScale(area, targetSize as Size) : scaleNum;
  // A default parameter only replaces undefined, so 0 and NaN are turned into undefined to get the
  // default scale too.
  const scale = limitScale(area, wanted || undefined);
  log.debug('mode:', mode, 'scaleNum:', scale);
  const canvas = await paint(context, displays, { area, scale, padding, withStroke, look: options });
  return { canvas, ...area, oWidth: canvas.width, oHeight: canvas.height, scaleNum: scale };
}

/**
 * A query wins over the ids. Without either the result is empty, not the whole design. Ids that
 * match nothing are passed over silently.
 */
function findDisplays(context: CanvasContext, { query, queryOpts, displayIds = [] }: ShotOptions): Display[] {
  if (query) return resolveDisplays(context, query, queryOpts);
  const ids = new Set(displayIds);
  return ids.size === 0 ? [] : resolveDisplays(context, 'all', queryOpts).filter(({ id }) => ids.has(id));
}

/**
 * Sorts in place, so it must get a list of its own, as the filter in shootDisplays makes. Equal
 * values keep their order, and any `sortOrder` other than "asc" sorts downwards.
 */
function sorted(displays: Display[], { sortBy = 'zOrder', sortOrder = 'asc' }: ShotOptions): Display[] {
  if (!sortBy) return displays;
  const value = (display: Display) => Number(display[sortBy as keyof Display]);
  const direction = sortOrder === 'asc' ? 1 : -1;
  return displays.sort((one, other) => direction * (value(one) - value(other)));
}

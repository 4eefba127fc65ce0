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
  /** Wins over `displayIds`. */
  query?: DisplayQuery;
  queryOpts?: DisplayQueryOptions;
  displayIds?: readonly string[];
  /** A field with numbers; the order of the query when it is false. */
  sortBy?: string | false;
  sortOrder?: string;
  /** Pixels a unit of the world. */
  scaleNum?: number;
  /** In pixels, in place of a scale. */
  targetSize?: Partial<Size>;
  mode?: ShotMode;
  /** Pixels around the content. */
  padding?: number;
  withStroke?: boolean;
}

/** A picture of displays, and where they lie in the world. */
export interface DisplayShot extends Rect {
  canvas: HTMLCanvasElement;
  oWidth: number;
  oHeight: number;
  scaleNum: number;
}

type Painter = (
  context: CanvasContext,
  displays: readonly Display[],
  painting: Painting,
) => Promise<HTMLCanvasElement>;

/** The ways to a picture. */
const PAINTERS: Partial<Record<ShotMode, Painter>> = {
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

/** The scale, lowered until the area fits into the largest picture that the device can paint. */
export function limitScale({ width, height }: Size, scaleNum = DEFAULT_SCALE): number {
  const side = getMaxImageSize();
  const limits = { maxWidth: side, maxHeight: side };
  const scale = cappedScale({ srcWidth: width, srcHeight: height, scaleNum, ...limits });
  return scale * canvasFit({ width: scale * width, height: scale * height });
}

/** Nothing when there is no such display. */
export async function shootDisplays(
  context: CanvasContext,
  options: ShotOptions = {},
): Promise<DisplayShot | null> {
  const { mode = 'pixi', padding = 0.5, withStroke = false, targetSize, scaleNum } = options;
  const found = findDisplays(context, options);
  await whenComplete(found);
  const left = found.filter(({ destroyed }) => !destroyed);
  const displays = sorted(left, options);
  if (displays.length === 0) return null;
  const paint = PAINTERS[mode];
  if (!paint) throw new Error(`There is no shot of the mode "${mode}"`);
  const area = displaysRect(displays, context.view, withStroke);
  const wanted = targetSize ? fitScale(area, targetSize as Size) : scaleNum;
  const scale = limitScale(area, wanted || undefined);
  log.debug('mode:', mode, 'scaleNum:', scale);
  const canvas = await paint(context, displays, { area, scale, padding, withStroke, look: options });
  return { canvas, ...area, oWidth: canvas.width, oHeight: canvas.height, scaleNum: scale };
}

function findDisplays(context: CanvasContext, { query, queryOpts, displayIds = [] }: ShotOptions): Display[] {
  if (query) return resolveDisplays(context, query, queryOpts);
  const ids = new Set(displayIds);
  return ids.size === 0 ? [] : resolveDisplays(context, 'all', queryOpts).filter(({ id }) => ids.has(id));
}

function sorted(displays: Display[], { sortBy = 'zOrder', sortOrder = 'asc' }: ShotOptions): Display[] {
  if (!sortBy) return displays;
  const value = (display: Display) => Number(display[sortBy as keyof Display]);
  const direction = sortOrder === 'asc' ? 1 : -1;
  return displays.sort((one, other) => direction * (value(one) - value(other)));
}

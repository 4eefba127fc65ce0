import type { CanvasContext } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import { paintContent } from '../../displays/paint-content';
import type { Rect } from '../../geometry/types';
import { type Look, prepareStage } from './stage';

export interface PaintOptions extends Look {
  /** In the world. */
  area: Rect;
  /** How many pixels a unit of the world gets. */
  scale: number;
  /** In pixels, around the area. */
  padding?: number;
  /** How the picture's size is rounded to whole pixels. */
  rounding?: (length: number) => number;
}

/** Paints only the given displays, at their places in the area, on a transparent background. */
export async function paintDisplays(
  context: CanvasContext,
  displays: readonly Display[],
  { area, scale, padding = 0, rounding = Math.ceil, ...look }: PaintOptions,
): Promise<HTMLCanvasElement> {
  const { surface } = context;
  const openStage = await prepareStage(context, displays, scale, look);
  const stage = openStage();
  try {
    if (!surface.renderer) throw new Error('The canvas has nothing to paint with');
    const side = (length: number) => Math.max(1, rounding(settledLength(length * scale + 2 * padding)));
    return paintContent(surface.renderer, stage.content, {
      x: area.x * scale - padding,
      y: area.y * scale - padding,
      width: side(area.width),
      height: side(area.height),
    });
  } finally {
    stage.close();
  }
}

/** Rounded, so that errors in the last digits don't add a pixel. */
const settledLength = (length: number) => (Number.isFinite(length) ? Number(length.toFixed(3)) : 0);

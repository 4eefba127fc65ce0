import { createCanvas } from '../../displays/bitmap/plain-canvas';
import type { BlockQueryResult } from './row-blocks';

export interface BarStyle {
  fillStyle: string;
  /** The share of the bar's width. */
  widthBasis?: number;
}

/** A bar of coloured stripes side by side. */
export function genColorBarImage({
  width,
  height = width,
  styles,
}: {
  width: number;
  height?: number;
  styles: readonly BarStyle[];
}) {
  const { canvas, context } = createCanvas({ width: Math.max(1, width), height: Math.max(1, height) });
  const whole = styles.reduce((sum, { widthBasis = 1 }) => sum + widthBasis, 0);
  let left = 0;
  for (const { fillStyle, widthBasis = 1 } of styles) {
    const right = left + (widthBasis / whole) * canvas.width;
    context.fillStyle = fillStyle;
    context.fillRect(Math.round(left), 0, Math.round(right) - Math.round(left), canvas.height);
    left = right;
  }
  return { canvas };
}

/** Draws the bar beside the printed rows, so that the nozzles of all inks stay in use there. */
export function drawColorBars({
  canvas,
  barImg,
  position,
  queryBlockRes,
  includeBlank = false,
}: {
  canvas: HTMLCanvasElement;
  barImg: HTMLCanvasElement;
  /** "left", "right" or "left-right". */
  position: string;
  queryBlockRes: BlockQueryResult;
  includeBlank?: boolean;
}) {
  const blocks = queryBlockRes.isTrimmed ? queryBlockRes.trimmedBlocks : queryBlockRes.blocks;
  const context = canvas.getContext('2d');
  if (!context) return { canvas, blocks };
  const edges = { left: 0, right: canvas.width - barImg.width };
  const sides = position.split('-').filter((side): side is 'left' | 'right' => Object.hasOwn(edges, side));
  for (const { start, height, isBlank } of blocks) {
    if (isBlank && !includeBlank) continue;
    for (const side of sides) context.drawImage(barImg, edges[side], start, barImg.width, height);
  }
  return { canvas, blocks };
}

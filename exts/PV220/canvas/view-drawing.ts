import type { CanvasView } from '@/canvas/core/canvas-context';
import type { PluginDisplayFactory } from '@/canvas/core/canvas-plugin';

export type PluginDisplay = NonNullable<ReturnType<PluginDisplayFactory>>;

/** How many pixels a mm has on the screen. */
export const scaleOf = (view?: CanvasView): number =>
  view ? view.toScreen({ x: 1, y: 0 }).x - view.toScreen({ x: 0, y: 0 }).x : 1;

/** Afterwards the part's position is that of its middle. */
export function placeByMiddle(part: PluginDisplay): void {
  const { x, y, width, height } = part.getLocalBounds();
  part.pivot.set(x + width / 2, y + height / 2);
}

/** In pixels, as everything below. Lines that divide an object look like those that cut a roll. */
export const CUT_LINE_WIDTH = 1.5;
const DASH = { length: 8, gap: 5 };

/** A dashed line of this width, as path data. */
export function dashes(width: number): string {
  const parts: string[] = [];
  for (let x = 0; x < width; x += DASH.length + DASH.gap) {
    const end = Math.min(x + DASH.length, width);
    parts.push(`M${x} 0H${end}V${CUT_LINE_WIDTH}H${x}Z`);
  }
  return parts.join('');
}

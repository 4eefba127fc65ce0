import type { CanvasView } from '@/canvas/core/canvas-context';
import type { PluginDisplayFactory } from '@/canvas/core/canvas-plugin';

export type PluginDisplay = NonNullable<ReturnType<PluginDisplayFactory>>;

/** How large a mm is on the screen, in pixels. */
export const scaleOf = (view?: CanvasView): number =>
  view ? view.toScreen({ x: 1, y: 0 }).x - view.toScreen({ x: 0, y: 0 }).x : 1;

/** From then on its position is that of its middle. */
export function placeByMiddle(part: PluginDisplay): void {
  const { x, y, width, height } = part.getLocalBounds();
  part.pivot.set(x + width / 2, y + height / 2);
}

/** In pixels, as all that follows. Lines that divide an object look like those that cut a roll. */
export const CUT_LINE_WIDTH = 1.5;
const DASH = { length: 8, gap: 5 };

/** A line of the width as its dashes, as path data. */
export function dashes(width: number): string {
  const parts: string[] = [];
  for (let x = 0; x < width; x += DASH.length + DASH.gap) {
    const end = Math.min(x + DASH.length, width);
    parts.push(`M${x} 0H${end}V${CUT_LINE_WIDTH}H${x}Z`);
  }
  return parts.join('');
}

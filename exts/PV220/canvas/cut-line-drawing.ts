/*
 * Rebuilds the content of a container from a scene: for each cut line a translucent band, a dashed
 * line and scissors beyond the right edge. Positions come in mm and are multiplied by `scale`,
 * while the line's width and the icon stay in pixels. Nothing is kept between calls, so each
 * change needs a new call with the whole scene.
 */
import type { PluginDisplayFactory } from '@/canvas/core/canvas-plugin';
import { BAND_ALPHA, CUT_LINE_OVERHANG, colors, ICON_SIZE, SCISSORS } from './cut-line-look';
import { CUT_LINE_EDGE_MARGIN } from './cut-lines';
import { CUT_LINE_WIDTH, dashes, type PluginDisplay, placeByMiddle } from './view-drawing';

/** Lengths in mm. */
export interface CutLineScene {
  lines: readonly number[];
  /**
   * Holds indexes into `lines`, not positions.
   */
  fixed: ReadonlySet<number>;
  /** The line that the pointer is at. */
  marked?: number;
  width: number;
  /** Pixels for each mm. */
  scale: number;
}

/** Drawn in pixels, so that the lines look the same at each zoom. */
export function drawCutLines(
  container: PluginDisplay,
  create: PluginDisplayFactory,
  { lines, fixed, marked, width, scale }: CutLineScene,
): void {
  const add = (type: 'RECT' | 'PATH', place: object, color: number) => {
    const part = create(type, {
      ...{ ...place, viewType: 'print' },
      fill: { visible: true, color, alpha: type === 'RECT' ? BAND_ALPHA : 1 },
      stroke: { visible: false },
    });
    return part && container.addChild(part);
  };
  for (const part of container.removeChildren()) part.destroy({ children: true });
  const end = (width + CUT_LINE_OVERHANG) * scale;
  const edge = CUT_LINE_EDGE_MARGIN * scale;
  const path = dashes(end);
  for (const [index, position] of lines.entries()) {
    const y = position * scale;
    // The mark wins over `fixed`, so a fixed line also shows the pointer.
    const color = index === marked ? colors.hovered : fixed.has(index) ? colors.fixed : colors.line;
    // At 10 mm and a scale of 3, the band reaches from 24 to 36.
    add('RECT', { x: 0, y: y - edge, width: width * scale, height: 2 * edge }, colors.band);
    add('PATH', { dPath: path, x: 0, y: y - CUT_LINE_WIDTH / 2 }, color);
    const icon = add('PATH', { dPath: SCISSORS, width: ICON_SIZE, height: ICON_SIZE }, color);
    if (!icon) continue;
    placeByMiddle(icon);
    icon.position.set(end + ICON_SIZE / 2 + 1, y);
  }
}

import { CanvasSource, Texture } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { isSameData } from '@/common/plain-data';
import { matrixOf } from '../geometry/matrix';
import type { Matrix, Rect } from '../geometry/types';
import type { GradientTexture, renderFillGradientTexture } from '../paint/gradient-painter';
import type { DisplayStyle } from '../vocab/display-style';
import { isBlank } from './bitmap/plain-canvas';

const log = createTaggedLogger('[display]');

export interface GradientArea {
  bounds: Rect;
  /** Leads from the painted coordinates to those of the bounds. */
  matrix?: Matrix;
  /** Shared by displays with the same area, so that the gradient is painted only once. */
  canvases?: { fill: GradientCanvas; stroke: GradientCanvas };
}

/** A canvas on which a gradient is painted again and again. */
export class GradientCanvas {
  private readonly canvas = document.createElement('canvas');
  private readonly texture = new Texture({ source: new CanvasSource({ resource: this.canvas }) });
  private painted?: { style: DisplayStyle; bounds: Rect; result: GradientTexture; repaint(): void };

  /** Undefined if the gradient can't be painted. Then the display shows its plain colour. */
  paint(
    render: typeof renderFillGradientTexture,
    { fill, stroke }: DisplayStyle,
    { bounds: { x, y, width, height }, matrix }: GradientArea,
  ): GradientTexture | undefined {
    const style = { fill, stroke };
    const bounds = { x, y, width, height };
    try {
      if (!isSameData({ style: this.painted?.style, bounds: this.painted?.bounds }, { style, bounds })) {
        const repaint = () => render(style, bounds, undefined, this.texture);
        const result = repaint();
        this.painted = result && { style, bounds, result, repaint };
      }
    } catch (error) {
      this.painted = undefined;
      log.error('A gradient could not be painted:', error);
    }
    const result = this.painted?.result;
    return result && matrix ? { ...result, matrix: matrixOf(matrix, result.matrix) } : result;
  }

  repaintIfBlank(): void {
    if (this.painted && isBlank(this.canvas)) this.painted.repaint();
  }

  destroy(): void {
    this.texture.destroy(true);
  }
}

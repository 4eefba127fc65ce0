import { CanvasSource, Texture } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { isSameData } from '@/common/plain-data';
import { matrixOf } from '../geometry/matrix';
import type { Matrix, Rect } from '../geometry/types';
import type { GradientTexture, renderFillGradientTexture } from '../paint/gradient-painter';
import type { DisplayStyle } from '../vocab/display-style';

const log = createTaggedLogger('[display]');

export interface GradientArea {
  bounds: Rect;
  /** From the coordinates that are painted to those of the bounds. */
  matrix?: Matrix;
  /** Shared by displays that span the same area, which is then painted once for all of them. */
  canvases?: { fill: GradientCanvas; stroke: GradientCanvas };
}

/** What displays paint one gradient on, again and again. */
export class GradientCanvas {
  private readonly texture = new Texture({
    source: new CanvasSource({ resource: document.createElement('canvas') }),
  });
  private painted?: { style: DisplayStyle; bounds: Rect; result: GradientTexture };

  /** Without a result the display shows its plain colour. */
  paint(
    render: typeof renderFillGradientTexture,
    { fill, stroke }: DisplayStyle,
    { bounds: { x, y, width, height }, matrix }: GradientArea,
  ): GradientTexture | undefined {
    const style = { fill, stroke };
    const bounds = { x, y, width, height };
    try {
      if (!isSameData({ style: this.painted?.style, bounds: this.painted?.bounds }, { style, bounds })) {
        const result = render(style, bounds, undefined, this.texture);
        this.painted = result && { style, bounds, result };
      }
    } catch (error) {
      this.painted = undefined;
      log.error('A gradient could not be painted:', error);
    }
    const result = this.painted?.result;
    return result && matrix ? { ...result, matrix: matrixOf(matrix, result.matrix) } : result;
  }

  destroy(): void {
    this.texture.destroy(true);
  }
}

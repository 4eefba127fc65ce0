import { CanvasSource, Texture } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import type { Rect } from '../geometry/types';
import type { GradientTexture, renderFillGradientTexture } from '../paint/gradient-painter';
import type { DisplayStyle } from '../vocab/display-style';

const log = createTaggedLogger('[display]');

/** What a display paints one gradient on, again and again. */
export class GradientCanvas {
  private readonly texture = new Texture({
    source: new CanvasSource({ resource: document.createElement('canvas') }),
  });

  /** Without a result the display shows its plain colour. */
  paint(
    render: typeof renderFillGradientTexture,
    style: DisplayStyle,
    bounds: Rect,
  ): GradientTexture | undefined {
    try {
      return render(style, bounds, undefined, this.texture);
    } catch (error) {
      log.error('A gradient could not be painted:', error);
      return undefined;
    }
  }

  destroy(): void {
    this.texture.destroy(true);
  }
}

/*
 * Draws the work area as a filled and outlined rectangle whose corner is at the origin. The style
 * is kept, so a new size is enough to draw it again.
 */
import { Graphics } from 'pixi.js';
import type { Size } from '../geometry/types';
import type { defaultViewportConfig } from '../vocab/defaults';

type BackdropStyle = {
  [K in keyof typeof defaultViewportConfig]: (typeof defaultViewportConfig)[K] | number | boolean;
};

/** The machine's work area. */
export class Backdrop extends Graphics {
  constructor(private readonly style: BackdropStyle) {
    super({ label: 'BACKDROP' });
    this.resize({ width: style.worldWidth as number, height: style.worldHeight as number });
  }

  resize({ width, height }: Size): void {
    const { backgroundColor, backgroundAlpha, outlineWidth, outlineColor, outlineAlpha, outlineNative } =
      this.style;
    // Graphics collect what is drawn, so without clearing, the former rectangle would stay visible
    // after the area has shrunk.
    this.clear()
      .rect(0, 0, width, height)
      .fill({ color: backgroundColor as number, alpha: backgroundAlpha as number })
      .stroke({
        width: outlineWidth as number,
        color: outlineColor as number,
        alpha: outlineAlpha as number,
        alignment: 1,
        pixelLine: !!outlineNative,
      });
  }
}

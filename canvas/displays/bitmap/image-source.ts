/*
 * Wraps a picture given as text, pixels, an element or a painting function, and converts it on
 * request. Both other conversions go through `toImageSource`, and no result is kept, so a painting
 * function runs again on each call.
 */
import type { PixelImage } from './effects/pixel-image';
import { imageDataToCanvas, imageToCanvas, toStoredPicture } from './image-conversion';
import { releaseCanvas } from './plain-canvas';

type Paint = () => HTMLCanvasElement;

/** A picture in any form. It is painted and encoded only when needed. */
export class ImageSource {
  constructor(readonly data: string | PixelImage | HTMLCanvasElement | HTMLImageElement | Paint) {}

  toString(): string {
    if (typeof this.data === 'string') return this.data;
    const source = this.toImageSource();
    const { base64 } = toStoredPicture(source);
    // This canvas was painted only for the text.
    if (typeof this.data === 'function' && source instanceof HTMLCanvasElement) releaseCanvas(source);
    return base64;
  }

  /**
   * A canvas that was given is returned itself, so painting on the result changes the source.
   * Image elements are painted on a new canvas.
   */
  toCanvas(): HTMLCanvasElement {
    const source = this.toImageSource();
    return source instanceof HTMLCanvasElement ? source : imageToCanvas(source);
  }

  toImageSource(): HTMLCanvasElement | HTMLImageElement {
    const { data } = this;
    if (typeof data === 'function') return data();
    if (typeof data === 'string') return Object.assign(new Image(), { src: data });
    if (data instanceof HTMLCanvasElement || data instanceof HTMLImageElement) return data;
    return imageDataToCanvas(data);
  }
}

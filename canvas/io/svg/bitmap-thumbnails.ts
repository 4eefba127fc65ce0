import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { getMaskedImage } from '../../displays/bitmap/bitmap-image';
import { imageSize, imageToCanvas, imageToDataURL } from '../../displays/bitmap/image-conversion';
import { releaseCanvas } from '../../displays/bitmap/plain-canvas';
import { limitSize, type SizeLimits } from '../../geometry/sizes';
import type { Size } from '../../geometry/types';

export interface BitmapExtraOptions {
  /** Reduces pictures in the document to the size at which they are shown. */
  enabled?: boolean;
  /** "rendered" is relative to the display's size, "original" to the picture's. */
  sizeMode?: 'original' | 'rendered';
  sizeFit?: SizeLimits;
  renderedScale?: number;
  /** Keeps the reduced pictures until the display changes. */
  urlCache?: boolean;
  urlCacheImgSize?: Size;
}

const CACHED_SIZE = { width: 64, height: 64 };

/** The reduced picture of each display, with the number of the display's state that it shows. */
const bitmapThumbnailUrlCache = new WeakMap<BitmapDisplay, { data: string; dirtyId: number }>();

/**
 * The picture itself, if it can be used without painting it first. For a photo, that would need a full-size canvas and a
 * tenth of a second.
 */
function plainImage(bitmap: BitmapDisplay) {
  const { maskObject, filterList, isCoarse } = bitmap;
  return maskObject || isCoarse || filterList.includes('dot') ? undefined : bitmap.getTextureImageSource();
}

/** The pictures of one document. */
export class SvgPictures {
  constructor(
    private readonly options: BitmapExtraOptions,
    private readonly viewScale: number,
  ) {}

  /** The picture as it is shown, with its effects and cut by its mask. */
  imageOf(
    bitmap: BitmapDisplay,
    limits: Partial<Size> & SizeLimits = this.options.sizeFit ?? {},
  ): HTMLCanvasElement {
    const { sizeMode = 'original', renderedScale = 1 } = this.options;
    const plain = plainImage(bitmap);
    const image = plain ?? getMaskedImage(bitmap);
    let { width, height } = imageSize(image);
    if (sizeMode === 'rendered') {
      const box = bitmap.getMaskedLocalBounds();
      const factor = this.viewScale * renderedScale;
      width = box.width * Math.abs(bitmap.scale.x) * factor;
      height = box.height * Math.abs(bitmap.scale.y) * factor;
    }
    const size = limitSize({ width, height }, limits);
    const copy = imageToCanvas(image, {
      width: Math.max(1, Math.round(size.width)),
      height: Math.max(1, Math.round(size.height)),
    });
    if (!plain) releaseCanvas(image as HTMLCanvasElement);
    return copy;
  }

  private write(picture: HTMLCanvasElement): string {
    const address = imageToDataURL(picture);
    releaseCanvas(picture);
    return address;
  }

  urlOf(bitmap: BitmapDisplay): string {
    const { urlCache, urlCacheImgSize = CACHED_SIZE } = this.options;
    if (!urlCache) return this.write(this.imageOf(bitmap));
    const { graphicsUpdateId: dirtyId } = bitmap;
    const cached = bitmapThumbnailUrlCache.get(bitmap);
    if (cached?.dirtyId === dirtyId) return cached.data;
    const data = this.write(this.imageOf(bitmap, urlCacheImgSize));
    bitmapThumbnailUrlCache.set(bitmap, { data, dirtyId });
    return data;
  }
}

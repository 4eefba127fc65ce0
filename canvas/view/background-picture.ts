import { type DestroyOptions, ImageSource, Sprite, Texture } from 'pixi.js';
import { limitImageSize } from '../displays/bitmap/image-conversion';
import { createCanvas } from '../displays/bitmap/plain-canvas';
import { Display } from '../displays/display';
import type { Size } from '../geometry/types';
import { DisplayType } from '../vocab/display-types';

/** A picture below the design, which doesn't belong to it. Its size is set independently of its pixels. */
export class BackgroundPicture extends Display {
  override type: string = DisplayType.BITMAP;
  private readonly picture = new Sprite({ texture: Texture.EMPTY });
  private size: Size | undefined;

  constructor(readonly image: HTMLImageElement) {
    super({ eventMode: 'none' });
    this.addChild(this.picture);
    if (image.complete) this.show();
    else image.addEventListener('load', this.show, { once: true });
  }

  private readonly show = () => {
    if (this.image.naturalWidth === 0) return;
    this.picture.texture = new Texture({
      // Reduced, as the graphics card would show a picture that is too large in black.
      source: new ImageSource({ resource: limitImageSize(this.image), autoGenerateMipmaps: true }),
    });
    this.resizeTo(this.pictureSize);
  };

  /** The size that was set, or else the picture's own. */
  get pictureSize(): Size {
    return this.size ?? { width: this.image.naturalWidth, height: this.image.naturalHeight };
  }

  resizeTo(size: Size): void {
    this.size = { width: size.width, height: size.height };
    if (this.picture.texture !== Texture.EMPTY) this.picture.setSize(this.size);
  }

  /** Makes the middle of the picture its origin. */
  centerAnchor(): void {
    this.picture.anchor.set(0.5);
  }

  /** Reads the picture again for every frame, as for a camera. */
  set isLive(isLive: boolean) {
    this.onRender = isLive ? () => this.picture.texture.source.update() : null;
  }

  /** The pixels at the shown size. Null if there is no picture. */
  get pixels(): ImageData | null {
    const { width, height } = this.pictureSize;
    if (!(width >= 1 && height >= 1) || this.image.naturalWidth === 0) return null;
    const { context, canvas } = createCanvas({ width: Math.round(width), height: Math.round(height) });
    context.drawImage(this.image, 0, 0, canvas.width, canvas.height);
    return context.getImageData(0, 0, canvas.width, canvas.height);
  }

  override destroy(options?: DestroyOptions): void {
    if (this.destroyed) return;
    this.image.removeEventListener('load', this.show);
    const { texture } = this.picture;
    super.destroy(options ?? { children: true });
    if (texture !== Texture.EMPTY) texture.destroy(true);
  }
}

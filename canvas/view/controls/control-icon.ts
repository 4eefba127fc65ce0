/*
 * Turns an icon source into something that can be added to the scene: containers are passed
 * through, while addresses and images become a sprite that owns its texture. An address is loaded
 * in the background, and the sprite stays empty until then or for good if loading fails.
 */
import { Container, type DestroyOptions, ImageSource, Sprite, Texture } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { loadImage } from '../../displays/bitmap/load-image';
import type { Size } from '../../geometry/types';

const log = createTaggedLogger('[canvas]');

/** A picture, its address, or an object that shows something itself. */
export type IconSource = string | HTMLImageElement | Container;

/** An icon that keeps its size while its picture is loading. */
export class ControlIcon extends Sprite {
  constructor(
    source: string | HTMLImageElement,
    private readonly size: Partial<Size>,
  ) {
    super({ texture: Texture.EMPTY, eventMode: 'none' });
    if (typeof source === 'string') void this.load(source);
    else this.show(source);
  }

  /**
   * Nobody awaits this call, so a failure is caught and logged here instead of becoming an
   * unhandled rejection.
   */
  private async load(address: string): Promise<void> {
    try {
      this.show(await loadImage(address));
    } catch (error) {
      log.warn('A control has no icon:', address, error);
    }
  }

  private show(image: HTMLImageElement): void {
    // The button may have been destroyed while the picture was loading.
    if (this.destroyed) return;
    this.texture = new Texture({ source: new ImageSource({ resource: image, autoGenerateMipmaps: true }) });
    // A side without a given size takes the picture's own. The texture is set first, because
    // `setSize` works out the scale from it.
    const { width = image.naturalWidth, height = image.naturalHeight } = this.size;
    this.setSize(width, height);
  }

  override destroy(options?: DestroyOptions): void {
    // Read beforehand, as the sprite gives up its texture when it is destroyed.
    const { texture } = this;
    super.destroy(options);
    // `Texture.EMPTY` is shared by all of Pixi and must survive. For an own texture, true frees
    // the image source too.
    if (texture && texture !== Texture.EMPTY) texture.destroy(true);
  }
}

export function iconToSprite(source: IconSource, size: number | Partial<Size>): Container {
  // The size is ignored here: a container comes back as the same object, unscaled.
  if (source instanceof Container) return source;
  return new ControlIcon(source, typeof size === 'number' ? { width: size, height: size } : size);
}

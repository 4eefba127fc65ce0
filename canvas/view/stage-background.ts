/*
 * Shows either a container passed in or a tiled picture loaded from a string. The tiles are added
 * empty at once and get their texture when the image has loaded. Replacing or destroying the
 * background goes through the same clearing step, which frees only what was created here.
 */
import { Container, ImageSource, Texture, TilingSprite } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { loadImage } from '../displays/bitmap/load-image';
import type { Size } from '../geometry/types';

const log = createTaggedLogger('[canvas]');

/** The background behind the world: a repeated picture, or an object of the host. */
export class StageBackground extends Container {
  private tiles: TilingSprite | undefined;

  constructor(private readonly size: () => Size) {
    super({ label: 'bgContainer', zIndex: -1, eventMode: 'none' });
  }

  async updateBg(background: string | Container, size?: Size): Promise<void> {
    this.clearBg();
    if (typeof background !== 'string') {
      this.addChild(background);
      return;
    }
    const tiles = new TilingSprite({
      label: 'stage_background',
      texture: Texture.EMPTY,
      ...(size ?? this.size()),
    });
    this.tiles = this.addChild(tiles);
    try {
      const image = await loadImage(background);
      // Another background may have been set meanwhile.
      if (!tiles.destroyed) tiles.texture = new Texture({ source: new ImageSource({ resource: image }) });
    } catch (error) {
      // After a failed load the empty tiles stay, and the caller's promise still resolves.
      log.warn('The stage has no background:', background, error);
    }
  }

  resize({ width, height }: Size): void {
    this.tiles?.setSize(width, height);
  }

  /** Objects of the host are only removed, not destroyed. */
  clearBg(): void {
    this.removeChildren();
    // Read before the sprite is destroyed, as it then gives up its texture. The empty texture is
    // shared by everything that uses Pixi, so it must survive.
    const texture = this.tiles?.texture;
    this.tiles?.destroy();
    if (texture && texture !== Texture.EMPTY) texture.destroy(true);
    this.tiles = undefined;
  }

  override destroy(): void {
    if (this.destroyed) return;
    this.clearBg();
    super.destroy();
  }
}

import { Container, Graphics } from 'pixi.js';
import type { Point, Size } from '../geometry/types';
import type { DisplayPatch } from '../vocab/display-json';
import type { CornerName } from '../vocab/layout';
import { BackgroundPicture } from './background-picture';

export interface BackgroundOptions extends DisplayPatch, Partial<Size> {
  /** The corner at which the picture is aligned with the work area. */
  align?: CornerName;
  offsetX?: number;
  offsetY?: number;
  /** The visible part of the picture. By default this is the size of the work area. */
  bgMaskSize?: Size;
  /** Set if the picture keeps changing. */
  forceUpdate?: boolean;
}

export interface LocalBackgroundOptions extends Partial<Point & Size> {
  angle?: number;
  boundColor?: number;
  boundAlpha?: number;
}

const LOCAL_DEFAULTS = { x: 0, y: 0, angle: 0, width: 140, height: 100 };
const LOCAL_BOUNDS = { boundColor: 0xff0000, boundAlpha: 0.5 };

/** For each corner, the direction in which half of the difference in size moves the centre. */
const CORNER_SIGNS: Record<CornerName, [number, number]> = {
  topLeft: [1, 1],
  bottomLeft: [1, -1],
  topRight: [-1, 1],
  bottomRight: [-1, -1],
};

/** The pictures below the design: the machine's photo of its bed, and a picture of the user. */
export class Backgrounds extends Container {
  sprite: BackgroundPicture | undefined;
  private readonly frame = new Graphics({ label: 'bgMask' });
  private readonly local = new Container({ label: 'localBgContainer', visible: false });
  private readonly localBounds = new Graphics();
  private localSprite: BackgroundPicture | undefined;
  private maskSize: Size | undefined;
  private latest: BackgroundOptions | undefined;

  constructor(private world: Size) {
    super({ label: 'bgContainer' });
    this.local.addChild(this.localBounds);
    this.addChild(this.local);
  }

  resize(world: Size): void {
    this.world = { width: world.width, height: world.height };
    this.cut();
  }

  /** Clips the pictures. Without any, the mask is removed, as it would take time in every frame. */
  private cut(): void {
    const { width, height } = this.maskSize ?? this.world;
    this.frame.clear().rect(0, 0, width, height).fill(0);
    const isNeeded = !!this.sprite || !!this.localSprite;
    if (isNeeded === !!this.mask) return;
    if (isNeeded) this.addChild(this.frame);
    else this.frame.removeFromParent();
    this.mask = isNeeded ? this.frame : null;
  }

  /** Anything that isn't a picture just removes the old one. */
  setImage(image: unknown): void {
    this.sprite?.destroy();
    this.sprite = image instanceof HTMLImageElement ? new BackgroundPicture(image) : undefined;
    if (this.sprite) this.addChildAt(this.sprite, 0);
    this.cut();
  }

  centerSprite(): void {
    this.sprite?.centerAnchor();
    this.sprite?.position.set(this.world.width / 2, this.world.height / 2);
  }

  update(options?: BackgroundOptions, image?: unknown): void {
    if (image) this.setImage(image);
    const { sprite, world } = this;
    if (!options || !sprite) return;
    this.latest = options;
    const { align = 'topLeft', bgMaskSize, forceUpdate = false, offsetX, offsetY, ...attributes } = options;
    const { width = sprite.pictureSize.width, height = sprite.pictureSize.height } = options;
    if (!sprite.image.complete && !(width && height)) {
      // The place depends on the picture's size, which is only known after loading.
      const place = () => !sprite.destroyed && this.latest === options && this.update(options);
      sprite.image.addEventListener('load', place, { once: true });
      return;
    }
    this.centerSprite();
    this.maskSize = bgMaskSize;
    this.cut();
    sprite.isLive = forceUpdate;
    sprite.resizeTo({ width, height });
    sprite.parseJSON(attributes);

    const isUpright = Math.abs(Math.round(sprite.angle) % 180) !== 90;
    const [signX, signY] = CORNER_SIGNS[align] ?? [0, 0];
    sprite.x += (signX * ((isUpright ? width : height) - world.width)) / 2 + (Number(offsetX) || 0);
    sprite.y += (signY * ((isUpright ? height : width) - world.height)) / 2 + (Number(offsetY) || 0);
  }

  setLocalImage(image: unknown, options?: LocalBackgroundOptions): void {
    this.localSprite?.destroy();
    this.localSprite = undefined;
    this.local.visible = false;
    if (image instanceof HTMLImageElement) {
      this.localSprite = new BackgroundPicture(image);
      this.local.addChild(this.localSprite);
      this.updateLocal({ ...LOCAL_DEFAULTS, ...options });
      this.local.visible = true;
    }
    this.cut();
  }

  /** The red area shows the place that the picture doesn't cover. */
  updateLocal(options: LocalBackgroundOptions = {}): void {
    const { localSprite: sprite, world } = this;
    if (!sprite) return;
    const { boundColor: color, boundAlpha: alpha } = { ...LOCAL_BOUNDS, ...options };
    const { width = sprite.pictureSize.width, height = sprite.pictureSize.height } = options;
    const { x = sprite.x, y = sprite.y, angle = sprite.angle } = options;
    this.localBounds.clear().rect(0, 0, world.width, world.height).fill({ color, alpha });
    sprite.resizeTo({ width, height });
    sprite.parseJSON({ x, y, angle });
  }

  set isLocalVisible(isVisible: boolean) {
    this.local.visible = isVisible;
  }
}

import { ImageSource, Sprite, Texture } from 'pixi.js';
import { createTaggedLogger } from '@/common/log';
import { AsyncQueue } from '@/common/queue';
import { sleep } from '@/common/timing';
import type { Size } from '../../geometry/types';
import { DotFilter } from './effects/dot-filter';
import type { ImageOperation } from './effects/image-effects';
import { LiveEffects } from './effects/live-effects';
import type { PixelImage } from './effects/pixel-image';
import {
  belongsAside,
  imageDataToCanvas,
  imageSize,
  limitImageSize,
  type Picture,
  readPixels,
} from './image-conversion';
import { loadImageFile } from './load-image';
import { fileOf } from './picture-file';
import { PictureTexture, type PreparedPicture, preparePicture } from './picture-texture';
import { runEffectsAside } from './picture-thread';
import { limitedSize } from './texture-size';

const log = createTaggedLogger('[bitmap]');

/** A picture up to this side is adjusted at once, as a slider moves; of larger ones a small copy stands in until it is. */
const LIVE_SIDE = 800;

/** Milliseconds without a change before all pixels are computed: copying them alone would make a slider stutter. */
const QUIET_TIME = 150;

/** All pixels of a photo take 48 MB: those of several at a time would end the page on a phone. */
const exactRuns = new AsyncQueue();

/** A file is decoded when it is looked at, and forgotten again by the browser. */
async function openFile(file: Blob): Promise<PreparedPicture | undefined> {
  try {
    return await preparePicture(await loadImageFile(file));
  } catch (error) {
    log.warn('A picture with effects keeps all its pixels:', error);
    return undefined;
  }
}

async function paintExactly(
  readImage: () => ImageData,
  source: Picture,
  operations: readonly ImageOperation[],
): Promise<PreparedPicture> {
  const size = imageSize(source);
  const isAtHand = source instanceof HTMLImageElement && belongsAside(size);
  // The host may have released it.
  const stored = isAtHand
    ? await fileOf(source).then(
        (file) => ({ file, size }),
        () => undefined,
      )
    : undefined;
  const { image, file } = await runEffectsAside(readImage, operations, { asFile: true, stored });
  const opened = file && (await openFile(file));
  if (opened) return opened;
  const pixels = file ? (await runEffectsAside(readImage, operations, { stored })).image : image;
  return { picture: imageDataToCanvas(pixels) };
}

/** The pixels of a bitmap display: the stored picture, which never changes, and what the effects make of it. */
export class BitmapPicture {
  readonly sprite = new Sprite({ texture: Texture.EMPTY, eventMode: 'none' });
  private readonly texture = new PictureTexture(this.sprite, () => this.resize());
  source?: Picture;
  private small?: Picture;
  private livePixels?: ImageData;
  private shown?: Picture;
  private liveCanvas?: HTMLCanvasElement;
  private operations: readonly ImageOperation[] = [];
  private live = new LiveEffects();
  private exact?: Promise<void>;
  /** Of the effects one sees only what a small copy shows. */
  isCoarse = false;
  /** Counts new pictures and new operations. */
  private change = 0;

  constructor(
    private readonly shownSize: () => Size,
    /** The gamma that the automatic strength has chosen. */
    private readonly onGamma: (gamma: number) => void,
  ) {}

  get isEmpty(): boolean {
    return !this.source;
  }

  /** Stored pixels; fewer than the picture had where the device can't show them all. */
  get storedSize(): Size {
    return this.source ? imageSize(this.source) : { width: 0, height: 0 };
  }

  /**
   * The pixels without any effect; one transparent pixel before the picture is there. Those of a large one are read anew
   * each time: kept, they would take as much memory as the picture itself.
   */
  get pixels(): ImageData {
    if (!this.source) return new ImageData(1, 1);
    return this.isLarge ? readPixels(this.source) : this.smallPixels;
  }

  private get isLarge(): boolean {
    const { width, height } = this.storedSize;
    return Math.max(width, height) > LIVE_SIDE;
  }

  /** The same, with at most a few hundred thousand pixels. */
  get smallPixels(): ImageData {
    if (!this.source) return new ImageData(1, 1);
    this.livePixels ??= readPixels(this.small ?? this.source, limitedSize(this.storedSize, LIVE_SIDE));
    return this.livePixels;
  }

  /** At a share of the width and of the height. */
  isOpaqueAt(x: number, y: number): boolean {
    const { data, width, height } = this.smallPixels;
    return data[4 * (Math.floor(y * height) * width + Math.floor(x * width)) + 3] !== 0;
  }

  /** What one sees, with all effects once `settled`. */
  get current(): Picture | undefined {
    return this.shown;
  }

  /** Whether one sees another picture than the stored one. */
  get isChanged(): boolean {
    return !this.isEmpty && (this.operations.length > 0 || !!this.sprite.filters?.length);
  }

  /** A small copy, where there is one, spares the page the work of making it. */
  set(picture: Picture, small?: Picture): void {
    this.source = limitImageSize(picture);
    this.small = small;
    this.livePixels = undefined;
    this.apply(this.operations);
  }

  apply(operations: readonly ImageOperation[]): void {
    this.operations = operations;
    this.change++;
    if (!this.source) return;
    this.isCoarse = this.isLarge && operations.length > 0;
    if (operations.length === 0) {
      this.show({ picture: this.source, small: this.small });
      return;
    }
    const { image, gamma } = this.live.run(this.smallPixels, this.storedSize.width, operations);
    this.show({ picture: this.paintLive(image) });
    if (gamma !== undefined) this.onGamma(gamma);
    if (this.isLarge) this.exact ??= this.applyExactly();
  }

  /** One run at a time: of the changes that come meanwhile only the last one counts. */
  private async applyExactly(): Promise<void> {
    try {
      let done = 0;
      while (done !== this.change && this.operations.length > 0 && this.source) {
        const { change, operations } = this;
        const isWanted = () => change === this.change && this.source !== undefined;
        await sleep(QUIET_TIME);
        const exact = await exactRuns.pushAsync(() =>
          isWanted() ? paintExactly(() => this.pixels, this.source!, operations) : undefined,
        );
        if (!exact) continue;
        done = change;
        if (!isWanted()) continue;
        this.show(exact);
        this.isCoarse = false;
        // The next slider begins anew.
        this.live = new LiveEffects();
        this.liveCanvas = undefined;
      }
    } catch (error) {
      log.error('A picture shows its effects in a low resolution only:', error);
    } finally {
      this.exact = undefined;
    }
  }

  /** When the effects have reached every pixel. What failed, perhaps for want of memory, is tried once more. */
  async settled(): Promise<void> {
    await this.exact;
    if (!this.isCoarse) return;
    this.exact ??= this.applyExactly();
    await this.exact;
  }

  /** On one canvas for all steps of a slider. */
  private paintLive(image: PixelImage): HTMLCanvasElement {
    const { liveCanvas } = this;
    if (liveCanvas?.width === image.width && liveCanvas.height === image.height) {
      const pixels = new ImageData(image.data as Uint8ClampedArray<ArrayBuffer>, image.width, image.height);
      liveCanvas.getContext('2d')!.putImageData(pixels, 0, 0);
    } else this.liveCanvas = imageDataToCanvas(image);
    return this.liveCanvas!;
  }

  private show({ picture, small }: PreparedPicture): void {
    this.shown = picture;
    this.texture.show(picture, small);
  }

  showDots(isShown: boolean): void {
    this.sprite.filters = isShown ? [new DotFilter(this.sprite, () => this.storedSize)] : [];
  }

  /** What one sees, in a sprite that outlives the next effect. */
  createSprite(): Sprite {
    const texture = this.shown
      ? new Texture({ source: new ImageSource({ resource: this.shown }) })
      : Texture.EMPTY;
    const sprite = new Sprite({ texture });
    const { storedSize } = this;
    if (this.sprite.filters?.length) sprite.filters = [new DotFilter(sprite, () => storedSize)];
    return sprite;
  }

  resize(): void {
    if (this.source) this.sprite.setSize(this.shownSize());
  }

  destroy(): void {
    this.source = undefined;
    this.shown = undefined;
    if (!this.sprite.destroyed) this.sprite.destroy();
    this.texture.destroy();
  }
}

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
import { isBlank } from './plain-canvas';
import { limitedSize } from './texture-size';

const log = createTaggedLogger('[bitmap]');

/**
 * Pictures with sides up to this are adjusted at once while a slider moves. For larger ones a small copy is shown meanwhile.
 */
const LIVE_SIDE = 800;

/** Milliseconds without a change before all pixels are computed. Doing that at each change would make the slider stutter. */
const QUIET_TIME = 150;

/** One at a time: the pixels of a photo take 48 MB, and with several at once a phone would close the page. */
const exactRuns = new AsyncQueue();

/** Opens the result as an image file: the browser decodes it only when it is shown, and frees the pixels again. */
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
  // The host may have released the file.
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

/** The pixels of a bitmap display: the stored picture, which never changes, and the result of the effects. */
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
  /** So far, the effects are shown on a small copy only. */
  isCoarse = false;
  /** Counts new pictures and new effects. */
  private change = 0;

  constructor(
    private readonly shownSize: () => Size,
    /** Gets the gamma that the automatic strength has chosen. */
    private readonly onGamma: (gamma: number) => void,
  ) {}

  get isEmpty(): boolean {
    return !this.source;
  }

  /** The size in stored pixels. They are fewer than the original's if the device can't show them all. */
  get storedSize(): Size {
    return this.source ? imageSize(this.source) : { width: 0, height: 0 };
  }

  /**
   * The pixels without any effect, or one transparent pixel until the picture is loaded. Those of a large picture are read
   * each time, as they would take as much memory as the picture itself.
   */
  get pixels(): ImageData {
    if (!this.source) return new ImageData(1, 1);
    return this.isLarge ? readPixels(this.source) : this.smallPixels;
  }

  private get isLarge(): boolean {
    const { width, height } = this.storedSize;
    return Math.max(width, height) > LIVE_SIDE;
  }

  /** The pixels without any effect, reduced to a few hundred thousand. */
  get smallPixels(): ImageData {
    if (!this.source) return new ImageData(1, 1);
    this.livePixels ??= readPixels(this.small ?? this.source, limitedSize(this.storedSize, LIVE_SIDE));
    return this.livePixels;
  }

  /** Takes shares of the width and the height, from 0 to 1. */
  isOpaqueAt(x: number, y: number): boolean {
    const { data, width, height } = this.smallPixels;
    return data[4 * (Math.floor(y * height) * width + Math.floor(x * width)) + 3] !== 0;
  }

  /** The picture as it is shown. It has all effects once `settled` has resolved. */
  get current(): Picture | undefined {
    return this.shown;
  }

  /** Whether the shown picture differs from the stored one. */
  get isChanged(): boolean {
    return !this.isEmpty && (this.operations.length > 0 || !!this.sprite.filters?.length);
  }

  /** `small` is a small copy, if there already is one. */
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

  /** Computes all pixels, one run at a time. Of the changes during a run, only the last one is computed. */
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
        // Frees the memory of the live preview. The next slider starts anew.
        this.live = new LiveEffects();
        this.liveCanvas = undefined;
      }
    } catch (error) {
      log.error('A picture shows its effects in a low resolution only:', error);
    } finally {
      this.exact = undefined;
    }
  }

  /** Whether the stored picture is on a canvas that is blank. */
  get isSourceBlank(): boolean {
    const { source } = this;
    return source !== undefined && 'getContext' in source && isBlank(source);
  }

  /** Paints the effects again if the canvas that shows them is blank. */
  repaintIfBlank(): void {
    const { shown, operations } = this;
    if (operations.length > 0 && shown && 'getContext' in shown && isBlank(shown)) this.apply(operations);
  }

  /**
   * Resolves when the effects have reached every pixel. If that has failed, perhaps for lack of memory, it is tried once
   * more.
   */
  async settled(): Promise<void> {
    await this.exact;
    if (!this.isCoarse) return;
    this.exact ??= this.applyExactly();
    await this.exact;
  }

  /** Uses the same canvas for all steps of a slider. */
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

  /** The picture as it is shown, in a sprite that stays the same when the effects change. */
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

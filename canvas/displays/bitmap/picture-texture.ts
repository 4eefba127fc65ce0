import { ImageSource, type Renderer, type Sprite, Texture } from 'pixi.js';
import { AsyncQueue } from '@/common/queue';
import { addRectToBounds, emptyBounds } from '../../geometry/rects';
import type { Matrix, Size } from '../../geometry/types';
import { worldMatrix } from '../transforms';
import { canvasFit, tryAside } from './canvas-fit';
import { paintIfCutOff } from './cut-off-file';
import { isAnimated } from './file-ends';
import { imageSize, imageToCanvas, type Picture } from './image-conversion';
import { loadImageFile } from './load-image';
import { copyPicture, fileOf } from './picture-file';
import { copyAside } from './picture-thread';
import { assertTakesPixels, mixesAllPixels, releaseCanvas } from './plain-canvas';
import { fitsMaxImageSize, limitedSize } from './texture-size';

/** The longest side of the small copy. */
const SMALL_SIDE = 1024;

/**
 * The longest side of a photo's copy for the screen. Loading more into the graphics card would block the page for seconds.
 */
const SHARP_SIDE = 4096;

/**
 * Pictures that are painted off screen are looked at closely. There the small copy is used only if it has at least this many
 * pixels for each painted one.
 */
const SPARE_PIXELS = 2;

function createTexture(resource: Picture): Texture {
  return new Texture({ source: new ImageSource({ resource, autoGenerateMipmaps: true }) });
}

const isLarge = ({ width, height }: Size) => Math.max(width, height) > SMALL_SIDE;

const smallCopy = (picture: Picture) => imageToCanvas(picture, limitedSize(imageSize(picture), SMALL_SIDE));

/** One at a time: each copy needs all pixels of its photo for a moment, which would be half a gigabyte for ten photos. */
const copies = new AsyncQueue();

/** Makes a small copy on the page. Its canvas is released, as phones limit the memory of all canvases together. */
async function copyInPage(image: HTMLImageElement): Promise<ImageBitmap> {
  const canvas = smallCopy(image);
  try {
    assertTakesPixels(canvas);
    return await createImageBitmap(canvas);
  } finally {
    releaseCanvas(canvas);
  }
}

/** Makes a copy from the picture's file. From an `img` element, the page itself would have to scale all pixels. */
async function copyFile(image: HTMLImageElement, side: number): Promise<ImageBitmap> {
  const size = limitedSize(imageSize(image), side);
  const file = await fileOf(image);
  return copies.pushAsync(async () => (await copyAside(file, size)) ?? copyPicture(file, size));
}

/**
 * A small copy, made on another thread if possible, as a photo takes a tenth of a second. Undefined if it isn't needed or
 * can't be made.
 */
export async function prepareSmallCopy(image: HTMLImageElement): Promise<ImageBitmap | undefined> {
  if (!isLarge(imageSize(image))) return undefined;
  try {
    // Some browsers leave out pixels when they scale on another thread, and prints would lack them, too. There the page
    // makes the copy, and does so now, as the photo would have to be decoded again later.
    return await (mixesAllPixels() ? copyFile(image, SMALL_SIDE) : copyInPage(image));
  } catch {
    return undefined;
  }
}

/** The image that a display shows, with a small copy if it is large. */
export interface PreparedPicture {
  picture: Picture;
  small?: Picture;
}

/** Returns an image file, as a canvas would keep its memory. */
async function shrink(image: HTMLImageElement, { width, height }: Size): Promise<HTMLImageElement> {
  const canvas = imageToCanvas(image, {
    width: Math.max(1, Math.floor(width)),
    height: Math.max(1, Math.floor(height)),
  });
  const file = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
  releaseCanvas(canvas);
  if (!file) throw new Error('The picture is too large for the device');
  return loadImageFile(file);
}

export async function preparePicture(image: HTMLImageElement): Promise<PreparedPicture> {
  const small = await prepareSmallCopy(image);
  // Larger pictures are reduced to this size anyway.
  const { width, height } = limitedSize(imageSize(image));
  await tryAside({ width, height });
  const fit = canvasFit({ width, height });
  const shrunk = () => shrink(image, { width: fit * width, height: fit * height });
  // Phones can show photos that are too large to be painted. Effects, the eraser and jobs would get a blank picture.
  if (fit < 1) return { picture: await shrunk(), small };
  if (!fitsMaxImageSize(imageSize(image)) || (small && (await isAnimated(image))))
    return { picture: await shrunk().catch(() => image), small };
  // There is no small copy if the file is cut off.
  return { picture: small ? image : await paintIfCutOff(image), small };
}

const isSamePlace = (one: Matrix, other: Matrix) =>
  one.a === other.a &&
  one.b === other.b &&
  one.c === other.c &&
  one.d === other.d &&
  one.tx === other.tx &&
  one.ty === other.ty;

function release(copy?: Texture): void {
  const bitmap = copy?.source.resource as ImageBitmap | undefined;
  copy?.destroy(true);
  bitmap?.close();
}

/**
 * The textures of a picture in the graphics card. A photo takes 64 MB there, and phones close a page with many of them. So
 * the card gets a small copy, and a larger one only while the picture is in sight and needs it. What is painted off screen
 * uses the whole picture.
 */
export class PictureTexture {
  private picture?: Picture;
  private whole?: Texture;
  private small?: Texture;
  /** A copy for the screen, with as many pixels as are needed there. */
  private sharp?: Texture;
  /** The longest side of the sharp copy, which may still be in the making. */
  private wantedSide = 0;
  private hasCopies = false;
  private lastPlace?: Matrix;

  constructor(
    private readonly sprite: Sprite,
    /** Called when the sprite's texture has got more or fewer pixels. */
    private readonly onResize: () => void,
  ) {}

  show(picture: Picture, small?: Picture): void {
    if (picture === this.picture) {
      this.sprite.texture.source.update();
      return;
    }
    const old = [this.whole, this.small];
    const { sharp } = this;
    this.picture = picture;
    this.small = small && createTexture(small);
    this.sharp = undefined;
    this.wantedSide = 0;
    this.lastPlace = undefined;
    this.hasCopies = !!small && picture instanceof HTMLImageElement && mixesAllPixels();
    this.whole = createTexture(picture);
    this.sprite.texture = this.whole;
    this.onResize();
    this.sprite.onRender = isLarge(imageSize(picture)) ? (renderer) => this.fit(renderer as Renderer) : null;
    for (const texture of old) texture?.destroy(true);
    release(sharp);
  }

  /** Chooses the texture. Called at the beginning of every frame, and whenever something is painted off screen. */
  private fit(renderer: Renderer): void {
    const { sprite, whole, picture } = this;
    if (!whole || !picture) return;
    const target = renderer.renderTarget.rootRenderTarget;
    const place = worldMatrix(sprite);
    const isMoving = target.isRoot && !!this.lastPlace && !isSamePlace(place, this.lastPlace);
    if (target.isRoot) this.lastPlace = place;
    const size = { width: sprite.texture.width, height: sprite.texture.height };
    const { minX, minY, maxX, maxY } = addRectToBounds(emptyBounds(), { x: 0, y: 0, ...size }, place);
    const isInSight = maxX >= 0 && maxY >= 0 && minX <= target.width && minY <= target.height;
    const side =
      target.resolution *
      Math.max(size.width * Math.hypot(place.a, place.b), size.height * Math.hypot(place.c, place.d));
    const isSmallEnough = side * (target.isRoot ? 1 : SPARE_PIXELS) <= SMALL_SIDE;
    if (!isInSight || isSmallEnough) {
      this.useSmall(picture);
    } else if (target.isRoot && this.hasCopies) {
      if (!isMoving) this.sharpen(picture as HTMLImageElement, side);
      if (sprite.texture === whole) this.use(this.sharp ?? this.small!);
    } else if (!isMoving) {
      // Not during a drag, which would stutter while a photo is loaded into the card.
      this.use(whole);
    }
  }

  private useSmall(picture: Picture): void {
    this.small ??= createTexture(smallCopy(picture));
    this.use(this.small);
    const { sharp } = this;
    this.sharp = undefined;
    this.wantedSide = 0;
    release(sharp);
  }

  /** Makes a sharper copy on another thread and shows it when it is ready. On the page, a whole photo would take seconds. */
  private sharpen(picture: HTMLImageElement, needed: number): void {
    const side = Math.min(SHARP_SIDE, SMALL_SIDE * 2 ** Math.ceil(Math.log2(needed / SMALL_SIDE)));
    if (side === this.wantedSide) return;
    this.wantedSide = side;
    const show = (copy: ImageBitmap) => {
      // The picture was replaced or destroyed meanwhile, or needs another size.
      if (this.picture !== picture || this.wantedSide !== side) return copy.close();
      const old = this.sharp;
      this.sharp = createTexture(copy);
      this.use(this.sharp);
      release(old);
    };
    // If the memory doesn't suffice, the coarser copy stays.
    copyFile(picture, side).then(show, () => {});
  }

  private use(texture: Texture): void {
    const old = this.sprite.texture;
    if (texture === old) return;
    this.sprite.texture = texture;
    this.onResize();
    old.source.unload();
  }

  destroy(): void {
    this.picture = undefined;
    this.whole?.destroy(true);
    this.small?.destroy(true);
    release(this.sharp);
    this.sharp = undefined;
  }
}

/*
 * Turns a shot of the design into a picture of ink on a ground. Extra areas are painted onto a
 * copy of the shot in world millimetres, then the caller's processing runs, and the last step
 * recolours the result by its alpha, so colours painted before that don't matter. For "spot-W1",
 * channel data is fetched, made into images and drawn in place of those parts of the shot.
 * Displays that overlap them are then shot and painted once more.
 */
import { isRecord } from '@/common/records';
import type { CanvasContext } from '../../core/canvas-context';
import { type DisplayQuery, resolveDisplays } from '../../core/resolve-displays';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { clipToMask } from '../../displays/bitmap/bitmap-image';
import { canvasFit } from '../../displays/bitmap/canvas-fit';
import { drawWhole, imageDataToCanvas } from '../../displays/bitmap/image-conversion';
import { fetchOutside } from '../../displays/bitmap/outside-file';
import { assertTakesPixels, createCanvas, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import { matrixIn } from '../../displays/transforms';
import { matrixToArray } from '../../geometry/matrix';
import { rectsOverlap } from '../../geometry/rects';
import type { Rect } from '../../geometry/types';
import { type ShotOptions, shootDisplays } from '../shots/object-shot';
import { displaysRect } from '../shots/shot-rects';
import { queryObjectBoundsRects } from './object-rects';

const WHITE_CHANNEL = 'W1';

export interface BinaryImageOptions {
  shotImg: HTMLCanvasElement;
  /** The part of the world that the picture shows. */
  shotImgRect: Rect;
  shotImgScaleNum: number;
  /** "bounds" or "spot-W1". With any other value only the picture's own area gets white ink. */
  bitmapAreaType?: string;
  /**
   * Settings for the second shot that "spot-W1" takes of overlapping displays. They can't change
   * its scale or its choice of displays.
   */
  reShotOptions?: ShotOptions;
  bgStyle?: string;
  style?: string;
  /** Changes the picture before it is reduced to two tones. */
  processImgFn?(canvas: HTMLCanvasElement): HTMLCanvasElement;
  useGroupBounds?: boolean;
  query?: DisplayQuery;
}

type AreaPainter = (
  context: CanvasContext,
  painter: CanvasRenderingContext2D,
  options: BinaryImageOptions,
) => Promise<void>;

/** Painters for white ink in addition to the picture's own area. They paint in millimetres of the world. */
const AREAS: Partial<Record<string, AreaPainter>> = {
  async bounds(context, painter, { query, useGroupBounds }) {
    for (const { x, y, width, height } of queryObjectBoundsRects(context, {
      query,
      useGroupBounds,
      minSize: 0,
    })) {
      painter.fillRect(x, y, width, height);
    }
  },
  'spot-W1': paintWhiteChannels,
};

/** A picture with two tones, which shows where white ink is printed. */
export async function calcBinaryImg(
  context: CanvasContext,
  options: BinaryImageOptions,
): Promise<{ canvas: HTMLCanvasElement }> {
  const { shotImg, shotImgRect, shotImgScaleNum, bitmapAreaType = '', processImgFn } = options;
  const { bgStyle = 'white', style = 'black' } = options;
  // Painted on a copy, because the caller goes on using the shot with its colours.
  const { canvas, context: painter } = createCanvas(shotImg);
  painter.drawImage(shotImg, 0, 0);
  // From here on, painters can use world coordinates. At scale 4 with the picture starting at x
  // 10, world x 12 lands on pixel (12 - 10) * 4 = 8.
  painter.scale(shotImgScaleNum, shotImgScaleNum);
  painter.translate(-shotImgRect.x, -shotImgRect.y);
  // An own key is required, so that a name such as "toString" doesn't find an inherited function.
  if (Object.hasOwn(AREAS, bitmapAreaType)) await AREAS[bitmapAreaType]!(context, painter, options);
  // The later steps count in pixels. With the scale left on, filling the tones could miss part of
  // the canvas.
  painter.resetTransform();
  assertTakesPixels(canvas);
  const processed = processImgFn?.(canvas) ?? canvas;
  // The processing may hand back the same canvas, which is then the result and must be kept.
  if (processed !== canvas) releaseCanvas(canvas);
  paintTones(processed, style, bgStyle);
  return { canvas: processed };
}

/**
 * The order matters: "source-in" recolours what is already painted and keeps its alpha, then the
 * ground goes behind it. With the ground first, everything would be opaque and turn to ink.
 * Half-transparent pixels end up as a blend, so black at alpha 128 on white gives a middle grey.
 */
function paintTones(canvas: HTMLCanvasElement, ink: string, ground: string): void {
  const painter = canvas.getContext('2d');
  if (!painter) return;
  for (const [operation, style] of [
    ['source-in', ink],
    ['destination-over', ground],
  ] as const) {
    painter.globalCompositeOperation = operation;
    painter.fillStyle = style;
    painter.fillRect(0, 0, canvas.width, canvas.height);
  }
  painter.globalCompositeOperation = 'source-over';
}

/** Uses the white ink channel of pictures that have one. Displays that overlap them get white ink on their whole area. */
async function paintWhiteChannels(
  context: CanvasContext,
  painter: CanvasRenderingContext2D,
  { query = 'all', reShotOptions, shotImgScaleNum }: BinaryImageOptions,
): Promise<void> {
  const { view } = context;
  const channels: { bitmap: BitmapDisplay; image: HTMLCanvasElement; box: Rect }[] = [];
  const others: Display[] = [];
  for (const display of resolveDisplays(context, query)) {
    const image =
      display instanceof BitmapDisplay ? await getExtraChannelsCanvas(display, [WHITE_CHANNEL]) : undefined;
    if (!image) others.push(display);
    else
      channels.push({
        bitmap: display as BitmapDisplay,
        image,
        box: wholeUnits(displaysRect([display], view)),
      });
  }
  // All boxes are cleared before any channel is drawn. Clearing one at a time would wipe the ink
  // of an earlier picture where two overlap.
  for (const { box } of channels) painter.clearRect(box.x, box.y, box.width, box.height);
  for (const { bitmap, image } of channels) {
    // The transform and the mask's clip belong to this one picture and must not reach the next.
    painter.save();
    painter.transform(...matrixToArray(matrixIn(bitmap, view)));
    clipToMask(painter, bitmap);
    drawWhole(painter, image, bitmap.getLocalBounds());
    painter.restore();
    releaseCanvas(image);
  }
  // Clearing the boxes also erased parts of these displays, so they have to be painted again.
  const covered = others.filter((display) => {
    const { x, y, width, height } = displaysRect([display], view, true);
    return channels.some(({ box }) => rectsOverlap(x, y, width, height, box.x, box.y, box.width, box.height));
  });
  const shot = await shootDisplays(context, {
    padding: 0,
    withStroke: true,
    ...reShotOptions,
    query: covered,
    scaleNum: shotImgScaleNum,
    targetSize: undefined,
  });
  if (!shot) return;
  assertTakesPixels(shot.canvas);
  painter.drawImage(shot.canvas, shot.x, shot.y, shot.width, shot.height);
  releaseCanvas(shot.canvas);
}

/**
 * Grows a box outwards so that clearing leaves no partly covered edge. With x 2.4 and width 5.2,
 * it runs from 2 to 2.4 + 6 = 8.4, past the true edge at 7.6.
 */
const wholeUnits = ({ x, y, width, height }: Rect): Rect => {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  return { x: left, y: top, width: x + Math.ceil(width) - left, height: y + Math.ceil(height) - top };
};

interface ExtraChannel {
  name: string;
  /** The address of the channel's data, with one byte for each pixel. 0 is full ink. */
  data: string;
}

/**
 * The list may be stored directly or as the value of a record. Anything else counts as no
 * channels.
 */
const channelsOf = ({ extraChannels }: BitmapDisplay): ExtraChannel[] => {
  const list = isRecord(extraChannels) ? extraChannels.value : extraChannels;
  return Array.isArray(list) ? list : [];
};

/** The first of the picture's channels with one of these names, as black ink. */
export async function getExtraChannelsCanvas(
  bitmap: BitmapDisplay,
  names: readonly string[],
): Promise<HTMLCanvasElement | undefined> {
  const channel = channelsOf(bitmap).find(({ name }) => names.includes(name));
  if (!channel) return undefined;
  const file = (await fetchOutside(channel.data)) ?? (await fetch(channel.data));
  const ink = new Uint8Array(await file.arrayBuffer());
  const own = bitmap.getLocalBounds();
  const { x, y } = bitmap.resourceScale;
  // If a picture is too large for the device, fewer of its pixels are stored, but its channels are complete.
  const isWhole = ink.length === own.width * own.height;
  const [width, height] = isWhole
    ? [own.width, own.height]
    : [Math.round(own.width * x), Math.round(own.height * y)];
  // Extra bytes are ignored, but missing ones would silently become transparent pixels, that is,
  // no ink.
  if (ink.length < width * height)
    throw new Error(`The channel "${channel.name}" is smaller than its picture`);
  const fit = canvasFit({ width, height });
  // ImageData rejects a side of 0, so a very narrow channel keeps at least one pixel.
  const image = new ImageData(Math.max(1, Math.floor(fit * width)), Math.max(1, Math.floor(fit * height)));
  for (let row = 0, at = 0; row < image.height; row++) {
    // Takes the nearest earlier row when the image is reduced. With 1000 rows reduced to 400, row
    // 3 reads row 7.
    const start = width * Math.floor((row * height) / image.height);
    for (let column = 0; column < image.width; column++, at += 4) {
      const value = ink[start + Math.floor((column * width) / image.width)]!;
      image.data[at] = image.data[at + 1] = image.data[at + 2] = value;
      // Ink is carried by the alpha: byte 0 becomes opaque black, 64 gets alpha 191, and 255
      // vanishes.
      image.data[at + 3] = 255 - value;
    }
  }
  return imageDataToCanvas(image);
}

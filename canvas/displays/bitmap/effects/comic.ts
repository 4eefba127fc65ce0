/*
 * Turns a picture into a black and white or shaded drawing, in place. A style's name selects one
 * function. Two of them compare the greys with a box-blurred copy to find lines, the third splits
 * the tones by their share of the picture.
 */
import { boxBlurChannel, unsharpMaskChannel } from './channel-blur';
import { grayChannel, grayOf, type PixelEffect, type PixelImage, setGray } from './pixel-image';

/** Three styles of ink drawings. Other names leave the picture as it is. */
export const applyComic: PixelEffect<string> = (image, style = 'comic1') => STYLES[style]?.(image);

const STYLES: Record<string, (image: PixelImage) => void> = {
  comic1: drawEdges,
  comic2: drawShaded,
  comic3: drawFlat,
};

/**
 * A pixel turns black if its sharpened grey is at least 7 below the mean of the 5 by 5 square
 * around it.
 */
function drawEdges(image: PixelImage): void {
  const { data, width, height } = image;
  const soft = grayChannel(image);
  const sharp = soft.slice();
  boxBlurChannel(soft, width, height, 2);
  unsharpMaskChannel(sharp, width, height, 10, 0, 20);
  for (let pixel = 0; pixel < soft.length; pixel++) {
    setGray(data, 4 * pixel, 127 + sharp[pixel]! - soft[pixel]! > 120 ? 255 : 0);
  }
}

/** Draws edges over the picture's own tones, with a fine grain in the middle tones. */
function drawShaded(image: PixelImage): void {
  const { data, width, height } = image;
  const gray = grayChannel(image);
  const soft = gray.slice();
  boxBlurChannel(soft, width, height, 1);
  for (let pixel = 0; pixel < gray.length; pixel++) {
    const edge = gray[pixel]! - soft[pixel]!;
    // The square keeps the sign, so only pixels about 5 or more below their surroundings become a
    // line.
    const line = 127 + (Math.abs(edge) * edge) / 8 > 124 ? 255 : 0;
    const red = data[4 * pixel]!;
    const overlay = Math.floor(
      red < 127 ? (2 * red * line) / 255 : 255 - (2 * (255 - red) * (255 - line)) / 255,
    );
    // Diagonals, four pixels apart.
    const isOnScreen = (Math.floor(pixel / width) - (pixel % width)) % 4 === 0;
    let value = overlay;
    if (red <= 30) value = overlay / 4;
    else if (red < 150 && isOnScreen) value = overlay / (3 * (Math.random() / 2 + 0.75));
    setGray(data, 4 * pixel, Math.trunc(value));
  }
}

/** Black for the darkest third of the picture, else white. */
function drawFlat({ data }: PixelImage): void {
  const counts = new Uint32Array(256);
  for (let at = 0; at < data.length; at += 4) counts[data[at + 3] === 0 ? 255 : grayOf(data, at)]!++;
  let sum = 0;
  // A tone is light once it and all darker ones make up 81/255 of the pixels, so a picture of one
  // colour turns white.
  const isLight = Array.from(counts, (count) => {
    sum += count;
    return Math.floor((sum / (data.length / 4)) * 255) > 80;
  });
  for (let at = 0; at < data.length; at += 4) setGray(data, at, isLight[grayOf(data, at)] ? 255 : 0);
}

import { decodePng, encodePng, type Pixels } from './png';

/** One byte for each pixel, from black, which burns most, to white, which is left alone. */
export interface GreyImage {
  width: number;
  height: number;
  data: Uint8Array;
}

export const WHITE = 255;

export function blankImage(width: number, height: number): GreyImage {
  return { width, height, data: new Uint8Array(width * height).fill(WHITE) };
}

export const encodeGrey = (image: GreyImage): Promise<Buffer> => encodePng({ ...image, channels: 1 });

export async function decodeGrey(png: Buffer): Promise<GreyImage> {
  return greyOf(await decodePng(png));
}

/** Turns a picture into grey levels. Transparent areas become white, like the bare material. */
export function greyOf({ width, height, channels, data }: Pixels): GreyImage {
  if (channels === 1) return { width, height, data };
  const hasAlpha = channels % 2 === 0;
  const isColor = channels > 2;
  const grey = new Uint8Array(width * height);
  for (let pixel = 0, at = 0; pixel < grey.length; pixel++, at += channels) {
    const value = isColor ? (data[at]! * 77 + data[at + 1]! * 150 + data[at + 2]! * 29) >> 8 : data[at]!;
    grey[pixel] = hasAlpha ? WHITE - ((WHITE - value) * data[at + channels - 1]!) / 255 : value;
  }
  return { width, height, data: grey };
}

/** Resizes the picture. Each new pixel is the mean of the old ones that it covers. */
export function resizeGrey(image: GreyImage, width: number, height: number): GreyImage {
  if (width === image.width && height === image.height) return image;
  const data = new Uint8Array(width * height);
  const columns = covered(image.width, width);
  const rows = covered(image.height, height);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      let sum = 0;
      for (let sy = rows[y]![0]; sy < rows[y]![1]; sy++) {
        for (let sx = columns[x]![0]; sx < columns[x]![1]; sx++) sum += image.data[sy * image.width + sx]!;
      }
      const count = (rows[y]![1] - rows[y]![0]) * (columns[x]![1] - columns[x]![0]);
      data[y * width + x] = Math.round(sum / count);
    }
  }
  return { width, height, data };
}

/** For every new pixel of a side, the first old one that it covers and the one after the last. */
function covered(from: number, to: number): [number, number][] {
  return Array.from({ length: to }, (_, at) => {
    const start = Math.floor((at * from) / to);
    return [start, Math.max(start + 1, Math.floor(((at + 1) * from) / to))];
  });
}

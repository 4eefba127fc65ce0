/** RGBA pixels, row by row, such as an `ImageData`. Written values are rounded and limited to 0 to 255. */
export interface PixelImage {
  data: Uint8ClampedArray;
  width: number;
  height: number;
  /** For a small copy of a picture: its width divided by the picture's. */
  reduction?: number;
}

export const copyPixels = ({ data, width, height }: PixelImage): PixelImage => ({
  data: data.slice(),
  width,
  height,
});

/** Changes the image in place. */
export type PixelEffect<Value> = (image: PixelImage, value: Value) => void;

/** A pixel's brightness, weighted as the eye sees its colours. */
export const grayOf = (data: ArrayLike<number>, at: number) =>
  Math.floor(0.299 * data[at]! + 0.587 * data[at + 1]! + 0.114 * data[at + 2]!);

/** The brightness of every pixel. */
export function grayChannel({ data }: PixelImage): Float32Array {
  const gray = new Float32Array(data.length / 4);
  for (let pixel = 0; pixel < gray.length; pixel++) gray[pixel] = grayOf(data, 4 * pixel);
  return gray;
}

/**
 * Sets transparent pixels to the mean of all others. Their own colour is mostly black, which nobody sees, but effects that
 * look at the neighbours of a pixel would use it.
 */
export function levelClear(channel: Float32Array, { data }: PixelImage): void {
  let [sum, opaque] = [0, 0];
  for (let pixel = 0; pixel < channel.length; pixel++) {
    if (data[4 * pixel + 3] === 0) continue;
    sum += channel[pixel]!;
    opaque++;
  }
  if (opaque === channel.length || opaque === 0) return;
  for (let pixel = 0; pixel < channel.length; pixel++) {
    if (data[4 * pixel + 3] === 0) channel[pixel] = sum / opaque;
  }
}

export function setGray(data: Uint8ClampedArray, at: number, value: number): void {
  data[at] = value;
  data[at + 1] = value;
  data[at + 2] = value;
}

/** Replaces each colour value by the function's result. Alpha stays. */
export function mapColors({ data }: PixelImage, map: (value: number) => number): void {
  const table = Uint8ClampedArray.from({ length: 256 }, (_, value) => map(value));
  for (let at = 0; at < data.length; at += 4) {
    data[at] = table[data[at]!]!;
    data[at + 1] = table[data[at + 1]!]!;
    data[at + 2] = table[data[at + 2]!]!;
  }
}

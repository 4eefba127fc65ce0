import { type GreyImage, WHITE } from './grey-image';

/** How a pixel's error is spread: the first row is the pixel's own, and the pixel stands at the middle column. */
const KERNELS: Readonly<Partial<Record<string, number[][]>>> = {
  Floyd: [
    [0, 0, 7],
    [3, 5, 1],
  ],
  Atkinson: [
    [0, 0, 0, 1, 1],
    [0, 1, 1, 1, 0],
    [0, 0, 1, 0, 0],
  ],
  Stucki: [
    [0, 0, 0, 8, 4],
    [2, 4, 8, 4, 2],
    [1, 2, 4, 2, 1],
  ],
  Jarvis: [
    [0, 0, 0, 7, 5],
    [3, 5, 7, 5, 3],
    [1, 3, 5, 3, 1],
  ],
  Sierra: [
    [0, 0, 0, 5, 3],
    [2, 4, 5, 4, 2],
    [0, 2, 3, 2, 0],
  ],
};

/** Atkinson's own: a quarter of the error is dropped, which keeps light areas clean. */
const ATKINSON_TOTAL = 8;

const BAYER = [0, 8, 2, 10, 12, 4, 14, 6, 3, 11, 1, 9, 15, 7, 13, 5];

/** Turns grey levels into black and white dots; any mode without an algorithm keeps the levels. */
export function dither(image: GreyImage, mode: string, threshold: number): GreyImage {
  const kernel = KERNELS[mode];
  if (kernel) {
    const total = mode === 'Atkinson' ? ATKINSON_TOTAL : kernel.flat().reduce((sum, share) => sum + share);
    return diffuse(image, { kernel, total, threshold });
  }
  // The thresholds are spread evenly around the given one.
  if (mode === 'Bayer') {
    return split(image, (x, y) => threshold + (BAYER[(y % 4) * 4 + (x % 4)]! - 7.5) * 16);
  }
  return mode === 'random' ? split(image, () => threshold + (Math.random() - 0.5) * WHITE) : image;
}

function split({ width, height, data }: GreyImage, limit: (x: number, y: number) => number): GreyImage {
  return {
    width,
    height,
    data: data.map((value, at) => (value < limit(at % width, Math.floor(at / width)) ? 0 : WHITE)),
  };
}

function diffuse(
  { width, height, data }: GreyImage,
  { kernel, total, threshold }: { kernel: number[][]; total: number; threshold: number },
): GreyImage {
  const reach = (kernel[0]!.length - 1) / 2;
  const shares = kernel.flatMap((row, down) =>
    row.map((share, at) => ({ aside: at - reach, down, part: share / total })).filter(({ part }) => part),
  );
  const levels = Float32Array.from(data);
  const dots = new Uint8Array(data.length);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = y * width + x;
      const level = levels[at]!;
      dots[at] = level < threshold ? 0 : WHITE;
      const error = level - dots[at]!;
      if (!error) continue;
      for (const { aside, down, part } of shares) {
        if (x + aside < 0 || x + aside >= width || y + down >= height) continue;
        levels[at + down * width + aside]! += error * part;
      }
    }
  }
  return { width, height, data: dots };
}

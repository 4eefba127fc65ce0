import { simpleCmyk } from './cmyk';
import { inkChannels } from './ink-channels';
import { grayOf, type PixelEffect, type PixelImage, setGray } from './pixel-image';

export interface HalftoneOptions {
  radius?: number;
  /** Degrees. */
  angle?: number;
  /** "gray" prints black dots only, any other value uses four inks. */
  strategy?: string;
}

export interface Dot {
  x: number;
  y: number;
  radius: number;
}

/** Converts percentages of ink to the size of the dots. */
const INK_SCALE = 100 / 1600;
const GRAY_INK_SCALE = 1 / 1600 / 2.5;
const BLACK = [0, 0, 0] as const;
const INK_COLORS = [[0, 255, 255], [255, 0, 255], [255, 255, 0], BLACK] as const;

export const applyHalftone: PixelEffect<HalftoneOptions> = (
  image,
  { radius = 10, angle = 45, strategy = 'gray' } = {},
) => {
  const lists =
    strategy === 'gray' ? grayHalftoneDots(image, radius, angle) : cmykHalftoneDots(image, radius);
  const { data } = image;
  for (let at = 0; at < data.length; at += 4) data.fill(255, at, at + 3);
  lists.forEach((dots, ink) => {
    drawDots(image, dots, strategy === 'gray' ? BLACK : INK_COLORS[ink]!);
  });
};

export function grayHalftoneDots(image: PixelImage, radius: number, angle: number): Dot[][] {
  const { data } = image;
  const ink = Float32Array.from(
    { length: data.length / 4 },
    (_, pixel) => (255 - grayOf(data, 4 * pixel)) * GRAY_INK_SCALE,
  );
  return [halftoneDotGrid(image, ink, radius, angle)];
}

/** The dots of cyan, magenta, yellow and black. The ink profile must already be loaded. */
export function cmykHalftoneDots(image: PixelImage, radius: number): Dot[][] {
  return inkChannels(image).map((ink) => {
    for (let pixel = 0; pixel < ink.length; pixel++) ink[pixel] = ink[pixel]! * INK_SCALE;
    return halftoneDotGrid(image, ink, radius, 45);
  });
}

/** A turned grid of dots over the picture. The size of each dot depends on the mean ink around it. */
export function halftoneDotGrid(image: PixelImage, ink: Float32Array, radius: number, angle: number): Dot[] {
  const { data, width, height } = image;
  const spacing = radius + 2;
  const reach = Math.floor((spacing - 1) / 2);
  const half = Math.hypot(width, height) / 2;
  const turn = (angle * Math.PI) / 180;
  const [sine, cosine] = [Math.sin(turn), Math.cos(turn)];
  const dots: Dot[] = [];
  for (let a = -half; a < half; a += spacing) {
    for (let b = -half; b < half; b += spacing) {
      const x = width / 2 - a * sine - b * cosine + 0.5;
      const y = height / 2 - a * cosine + b * sine + 0.5;
      const column = Math.floor(x);
      const row = Math.floor(y);
      if (column < 0 || row < 0 || column >= width || row >= height) continue;
      if (data[4 * (row * width + column) + 3] === 0) continue;
      const size = 2 * radius * Math.cbrt(meanAround(image, ink, column, row, reach));
      if (size > 0) dots.push({ x, y, radius: size });
    }
  }
  return dots;
}

/** Leaves out transparent pixels, whose colour is mostly black. */
function meanAround(
  { data, width, height }: PixelImage,
  ink: Float32Array,
  column: number,
  row: number,
  reach: number,
): number {
  let sum = 0;
  let count = 0;
  for (let y = Math.max(0, row - reach); y <= Math.min(height - 1, row + reach); y++) {
    for (let x = Math.max(0, column - reach); x <= Math.min(width - 1, column + reach); x++) {
      const pixel = y * width + x;
      if (data[4 * pixel + 3] === 0) continue;
      sum += ink[pixel]!;
      count++;
    }
  }
  return sum / count;
}

/**
 * One image each for cyan, magenta, yellow and black. It is bright where there is ink. With `hasHalftone` it has black dots
 * on white, for which the ink profile must already be loaded.
 */
export function separateCmykChannels(
  image: PixelImage,
  { hasHalftone = false, radius = 10 }: { hasHalftone?: boolean; radius?: number } = {},
): PixelImage[] {
  const { width, height, data } = image;
  const channels = INK_COLORS.map(() => ({
    width,
    height,
    data: new Uint8ClampedArray(data.length).fill(255),
  }));
  if (hasHalftone) {
    cmykHalftoneDots(image, radius).forEach((dots, ink) => {
      drawDots(channels[ink]!, dots, BLACK);
    });
    return channels;
  }
  for (let at = 0; at < data.length; at += 4) {
    // Transparent pixels get no ink.
    const inks = data[at + 3] === 0 ? [0, 0, 0, 0] : simpleCmyk(data[at]!, data[at + 1]!, data[at + 2]!);
    inks.forEach((value, ink) => {
      setGray(channels[ink]!.data, at, 255 * value);
    });
  }
  return channels;
}

/** Each ink darkens what it covers. The dots have smooth edges. */
function drawDots({ data, width, height }: PixelImage, dots: Dot[], color: readonly number[]): void {
  for (const { x, y, radius } of dots) {
    for (let row = Math.max(0, Math.floor(y - radius)); row <= Math.min(height - 1, y + radius); row++) {
      for (
        let column = Math.max(0, Math.floor(x - radius));
        column <= Math.min(width - 1, x + radius);
        column++
      ) {
        const covered = radius + 0.5 - Math.hypot(column + 0.5 - x, row + 0.5 - y);
        if (covered <= 0) continue;
        const bare = 1 - Math.min(1, covered);
        const at = 4 * (row * width + column);
        for (let channel = 0; channel < 3; channel++) {
          const value = 255 * bare + color[channel]! * (1 - bare);
          data[at + channel] = Math.min(data[at + channel]!, value);
        }
      }
    }
  }
}

/*
 * Builds a grey relief from brightness differences across each pixel along a slanted line, then
 * blends in the plain grey picture. The brightness is copied into its own channel first, so pixels
 * already overwritten in the image never influence their neighbours.
 */
import { grayChannel, levelClear, type PixelEffect, setGray } from './pixel-image';

const LIGHT_ANGLE = (-50 * Math.PI) / 180;
const LARGE_SIDE = 2048;
const EFFECT = 0.5;
const MOST = 8.5;

/** A relief in grey, lit from one side. `strength` is from 1 to 20; the higher, the more of the picture shows through. */
export const applyEmboss: PixelEffect<{ strength?: number }> = (image, { strength = 5 }) => {
  const { data, width, height } = image;
  const depth = Math.max(width, height) > LARGE_SIDE ? 10 : 5;
  const dx = Math.round((Math.cos(LIGHT_ANGLE) * depth) / 2);
  const dy = Math.round((Math.sin(LIGHT_ANGLE) * depth) / 2);
  // Share of the relief in the blend: 1 at strength 1, 0.89 at the default 5, 0.5 at 20.
  const opacity = Math.round(100 - ((strength - 1) * 50) / 19) / 100;
  const gray = grayChannel(image);
  levelClear(gray, image);
  const inside = (value: number, length: number) => Math.min(length - 1, Math.max(0, value));
  for (let y = 0; y < height; y++) {
    const litRow = inside(y + dy, height) * width;
    const darkRow = inside(y - dy, height) * width;
    for (let x = 0; x < width; x++) {
      const slope = gray[darkRow + inside(x - dx, width)]! - gray[litRow + inside(x + dx, width)]!;
      // Flat areas give 128. A slope of 20 is multiplied by 3 * 0.5 and gives 158.
      const relief = 128 + Math.min(MOST, Math.abs(slope) / 10 + 1) * EFFECT * slope;
      const pixel = y * width + x;
      setGray(data, 4 * pixel, opacity * Math.min(255, Math.max(0, relief)) + (1 - opacity) * gray[pixel]!);
    }
  }
};

import { grayChannel, levelClear, type PixelEffect, setGray } from './pixel-image';
import { smoothChannel } from './smooth-channel';

/** A pencil drawing: lines remain only where the picture is darker than its surroundings. `strength` is from 1 to 20. */
export const applySketch: PixelEffect<{ strength?: number }> = (image, { strength = 2 }) => {
  const { data, width, height } = image;
  const gray = grayChannel(image);
  levelClear(gray, image);
  const surroundings = gray.slice();
  smoothChannel(surroundings, width, height, Math.round(11 + ((strength - 1) * 38) / 19) / 2);
  for (let pixel = 0; pixel < gray.length; pixel++) {
    setGray(data, 4 * pixel, (gray[pixel]! * 256) / Math.max(1, surroundings[pixel]!));
  }
};

import { grayOf, type PixelEffect, setGray } from './pixel-image';

/** Grey tones, with the given range stretched from black to white. */
export const applyGrayRange: PixelEffect<readonly [number, number]> = ({ data }, range) => {
  const low = Math.min(...range);
  const spread = Math.max(...range) - low;
  for (let at = 0; at < data.length; at += 4) {
    setGray(data, at, spread === 0 ? low : Math.trunc(((grayOf(data, at) - low) / spread) * 255));
  }
};

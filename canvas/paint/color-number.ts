import { Color } from 'pixi.js';

/** Converts any CSS colour to a 24-bit number. Undefined gives black. */
export function colorToNumber(color: string | number | undefined): number {
  if (typeof color === 'number') return color;
  return color ? Color.shared.setValue(color).toNumber() : 0;
}

/** A colour is pale if none of its channels is darker than this. */
const PALE = 0xc8;

/**
 * Darkens pale colours for the laser view. On its white background, a white layer would be invisible, but still be engraved.
 */
export function seenOnWhite(color: number): number {
  const channels = [color >> 16, (color >> 8) & 0xff, color & 0xff];
  if (Math.min(...channels) < PALE) return color;
  return channels.reduce((sum, channel) => (sum << 8) | Math.round(0.6 * channel), 0);
}

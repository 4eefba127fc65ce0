import { Color } from 'pixi.js';

/** 24 bits, from any colour that style sheets know; black without one. */
export function colorToNumber(color: string | number | undefined): number {
  if (typeof color === 'number') return color;
  return color ? Color.shared.setValue(color).toNumber() : 0;
}

/** Of its weakest channel. */
const PALE = 0xc8;

/** The laser view shows layers on a white ground: what is white there, too, would be burnt without having been seen. */
export function seenOnWhite(color: number): number {
  const channels = [color >> 16, (color >> 8) & 0xff, color & 0xff];
  if (Math.min(...channels) < PALE) return color;
  return channels.reduce((sum, channel) => (sum << 8) | Math.round(0.6 * channel), 0);
}

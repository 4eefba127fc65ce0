import { Color } from 'pixi.js';

/** 24 bits, from any colour that style sheets know; black without one. */
export function colorToNumber(color: string | number | undefined): number {
  if (typeof color === 'number') return color;
  return color ? Color.shared.setValue(color).toNumber() : 0;
}

import { Color } from 'pixi.js';
import { createCanvas } from '../../displays/bitmap/plain-canvas';

export interface CssColor {
  /** As 24-bit RGB. */
  color: number;
  alpha: number;
}

/** Results are kept, as drawings have thousands of shapes but few colours. */
const MOST_KEPT = 1000;
const kept = new Map<string, CssColor | undefined>();

/** The colour of a CSS text. Undefined for "none" and other texts that are no colour. */
export function readCssColor(text: string): CssColor | undefined {
  if (kept.has(text)) return kept.get(text);
  if (kept.size >= MOST_KEPT) kept.clear();
  const color = parse(text);
  kept.set(text, color);
  return color;
}

function parse(text: string): CssColor | undefined {
  if (!text || text === 'none' || text.startsWith('url') || text.startsWith('context-')) return undefined;
  try {
    const color = new Color(toRgb(text));
    return { color: color.toNumber(), alpha: color.alpha };
  } catch {
    return undefined;
  }
}

/** Colours that the browser doesn't convert to RGB, such as `color(display-p3 r g b / a)`. */
const OTHER_SPACE = /^((?:color|(?:ok)?(?:lab|lch))\([^/]*)(?:\/(.*))?\)$/;

function toRgb(text: string): string {
  const [, solid, alpha = '1'] = OTHER_SPACE.exec(text) ?? [];
  if (!solid) return text;
  const { context } = createCanvas({ width: 1, height: 1 });
  context.fillStyle = `${solid})`;
  context.fillRect(0, 0, 1, 1);
  const [red, green, blue] = context.getImageData(0, 0, 1, 1).data;
  return `rgba(${red}, ${green}, ${blue}, ${alpha.trim()})`;
}

export function cssColorToNumber(text: string): number | undefined {
  return readCssColor(text)?.color;
}

const colorNumToHex = (color: number): string =>
  Number.isFinite(color) && color >= 0 && color <= 0xffffff
    ? `#${Math.trunc(color).toString(16).padStart(6, '0')}`
    : '#000000';

const colorStrToNum = (text: string): number => cssColorToNumber(text) ?? 0;

/** The layer for a colour. Every colour has a layer of its own. */
export const LayerColorUtil = {
  converToLayerColor: (color: string): string => color,
  convertFillColor: (_color: string): boolean => false,
  convertToLayerColorHex: (color: string): string =>
    colorNumToHex(colorStrToNum(LayerColorUtil.converToLayerColor(color))),
  colorNumToHex,
  colorStrToNum,
};

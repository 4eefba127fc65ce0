import { Color } from 'pixi.js';

export interface CssColor {
  /** 24-bit RGB. */
  color: number;
  alpha: number;
}

/** Drawings have thousands of shapes and few colours. */
const MOST_KEPT = 1000;
const kept = new Map<string, CssColor | undefined>();

/** Nothing for "none" and whatever else is no colour. */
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

/** Computed colours of newer kinds come as `color(srgb r g b / a)`. */
function toRgb(text: string): string {
  const found = /^color\(srgb ([^/]*)(?:\/(.*))?\)$/.exec(text);
  if (!found) return text;
  const channels = found[1]!.trim().split(/\s+/);
  const values = channels.map((value) => Math.round(255 * Math.min(1, Math.max(0, Number(value) || 0))));
  return `rgba(${values.join(', ')}, ${found[2]?.trim() ?? 1})`;
}

export function cssColorToNumber(text: string): number | undefined {
  return readCssColor(text)?.color;
}

const colorNumToHex = (color: number): string =>
  Number.isFinite(color) && color >= 0 && color <= 0xffffff
    ? `#${Math.trunc(color).toString(16).padStart(6, '0')}`
    : '#000000';

const colorStrToNum = (text: string): number => cssColorToNumber(text) ?? 0;

/** Which layer a colour belongs to. Every colour is a layer of its own. */
export const LayerColorUtil = {
  converToLayerColor: (color: string): string => color,
  convertFillColor: (_color: string): boolean => false,
  convertToLayerColorHex: (color: string): string =>
    colorNumToHex(colorStrToNum(LayerColorUtil.converToLayerColor(color))),
  colorNumToHex,
  colorStrToNum,
};

/*
 * Rates a background colour against white and black and picks the text colour for it. A hex string
 * becomes channels, then a relative luminance, then one contrast ratio for each of the two, and
 * the larger ratio gets a level.
 */
import { hexToRgb, type Rgb } from './color';

const TEXT_COLORS = { WHITE: '#fcfcfc', BLACK: '#202020' } as const;
const WHITE_LUMINANCE = 1;
const BLACK_LUMINANCE = 0;

/**
 * Undoes the sRGB curve, so that a channel from 0 to 255 becomes an amount of light from 0 to 1.
 */
function linear(channel: number): number {
  const value = channel / 255;
  return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
}

/** The contrast according to WCAG 2.0. */
export const ContrastUtil = {
  TEXT_COLORS,
  hexToRgb,

  getRelativeLuminance(r: number, g: number, b: number): number {
    return 0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b);
  },

  // The order of the arguments doesn't matter. Black against white gives 1.05 / 0.05 = 21, and
  // equal luminances give 1.
  getContrastRatio(a: number, b: number): number {
    return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05);
  },

  /** Whether white text is easier to read than black text. */
  getBestTextColor({ r, g, b }: Rgb): boolean {
    // White wins below a luminance of about 0.179. A tie goes to black.
    const luminance = ContrastUtil.getRelativeLuminance(r, g, b);
    return (
      ContrastUtil.getContrastRatio(luminance, WHITE_LUMINANCE) >
      ContrastUtil.getContrastRatio(luminance, BLACK_LUMINANCE)
    );
  },

  getTextColor(hex: string): string {
    const rgb = hexToRgb(hex);
    return rgb && ContrastUtil.getBestTextColor(rgb) ? TEXT_COLORS.WHITE : TEXT_COLORS.BLACK;
  },

  getContrastInfo(hex: string): { ratio: number; level: string; textColor: string } | undefined {
    const rgb = hexToRgb(hex);
    if (!rgb) return undefined;
    const luminance = ContrastUtil.getRelativeLuminance(rgb.r, rgb.g, rgb.b);
    const ratio = Math.max(
      ContrastUtil.getContrastRatio(luminance, WHITE_LUMINANCE),
      ContrastUtil.getContrastRatio(luminance, BLACK_LUMINANCE),
    );
    return { ratio, level: ContrastUtil.getContrastLevel(ratio), textColor: ContrastUtil.getTextColor(hex) };
  },

  getContrastLevel(ratio: number): string {
    if (ratio >= 7) return '优秀 (AAA)';
    if (ratio >= 4.5) return '良好 (AA)';
    return ratio >= 3 ? '一般' : '差 (不建议使用)';
  },
};

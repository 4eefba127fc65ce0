/*
 * Supplies the fixed choices and the default look of the canvas controls. Each choice is a
 * constant object with a type of the same name made from its values, so plain strings such as
 * 'vertical' are accepted too. `getThemeConfig` builds a theme by laying the colours of a named
 * theme over the common defaults.
 */
import type { TextStyleOptions } from 'pixi.js';

export const ControlShape = { SQUARE: 'square', ELLIPSE: 'ellipse' } as const;
export type ControlShape = (typeof ControlShape)[keyof typeof ControlShape];

export const IconPosition = { LEFT: 'left', CENTER: 'center', RIGHT: 'right' } as const;
export type IconPosition = (typeof IconPosition)[keyof typeof IconPosition];

export const ButtonType = { DEFAULT: 'default', CHECKBOX: 'checkbox' } as const;
export type ButtonType = (typeof ButtonType)[keyof typeof ButtonType];

export const ControlDirection = { HORIZONTAL: 'horizontal', VERTICAL: 'vertical' } as const;
export type ControlDirection = (typeof ControlDirection)[keyof typeof ControlDirection];

export const GroupAlign = { START: 'start', END: 'end', CENTER: 'center' } as const;
export type GroupAlign = (typeof GroupAlign)[keyof typeof GroupAlign];

/**
 * `min` is slightly above 0, so a hidden control is still drawn, only too faint to notice.
 */
export const CONTROL_ALPHA = { min: 0.01, half: 0.5, full: 1 } as const;

const CONTROL_THEME_DEFAULTS = {
  margin: 6,
  padding: 2,
  radius: 4,
  fast: 0.25,
  normal: 0.5,
  slow: 1,
  primaryColor: 0,
  color1: 0,
  color2: 0xffffff,
  fill: 0,
  fillAlpha: 1,
  fillActive: 0,
  fillActiveAlpha: 1,
  stroke: 0xffffff,
  strokeWidth: 0.6,
  strokeAlpha: 1,
  strokeActive: 0xffffff,
  strokeActiveWidth: 0.6,
  strokeActiveAlpha: 1,
  iconSize: 0,
  iconColor: 0xffffff,
  iconColorActive: 0,
  background: 0,
};

const FONT_FAMILY =
  '"Avenir Next", "Open Sans", "Segoe UI", "Roboto", "Helvetica Neue", -apple-system, system-ui, BlinkMacSystemFont, Arial, sans-serif';

/**
 * The outline has width 0, so its colour shows only if a caller sets a width.
 */
const textStyle = (fill: number, stroke: number): TextStyleOptions => ({
  fontFamily: FONT_FAMILY,
  fontWeight: '500',
  fontSize: 16,
  fill,
  stroke: { color: stroke, width: 0, miterLimit: 1, join: 'round' },
});

/**
 * The text styles are optional because an unknown theme name yields none; users of a theme have to
 * cope with that.
 */
export type ControlTheme = typeof CONTROL_THEME_DEFAULTS & {
  textStyle?: TextStyleOptions;
  textActiveStyle?: TextStyleOptions;
};

/** Both names have the same theme until there is a dark design. For any other name, texts have no styles. */
export function getThemeConfig(name = 'light'): ControlTheme {
  // A copy, so a caller can change its theme without altering the defaults for others.
  if (name !== 'light' && name !== 'dark') return { ...CONTROL_THEME_DEFAULTS };
  const color1 = 0xf6f6f6;
  const color2 = 0x282828;
  // Later spreads win: `fill` goes from 0 to 0xf6f6f6 and `stroke` from white to 0x282828, while
  // sizes, widths and alphas keep their defaults.
  return {
    ...CONTROL_THEME_DEFAULTS,
    ...{ color1, fill: color1, fillActive: color1, background: color1 },
    ...{ color2, stroke: color2, strokeActive: color2, iconColor: color2 },
    textStyle: textStyle(color2, color1),
    textActiveStyle: textStyle(CONTROL_THEME_DEFAULTS.primaryColor, 0),
  };
}

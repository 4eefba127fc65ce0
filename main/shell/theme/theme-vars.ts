/*
 * Turns a brand colour, its shades and a corner radius into a flat record of theme variables. Both
 * exported builders spread the entries of `shared` first and then add their own, so a later key of
 * the same name would win. Nothing is kept between calls, and the input is only read.
 */
import { addAlpha } from './color';
import { ContrastUtil } from './contrast-util';
import { buildRadiusVars } from './radius';

export interface ThemeVarsInput {
  /** The brand colour and its ten shades, from 100 to 1000. */
  brand: string;
  /**
   * Index 0 is shade 100, so `shades[1]` is 200, `shades[6]` is 700 and `shades[9]` is 1000. The
   * `!` checks nothing at run time: a shorter array would put undefined into the record.
   */
  shades: string[];
  baseFont: string;
  /**
   * Read by `defaultThemeVars` only, as are the radius and its variables; the verel brand has
   * fixed values instead.
   */
  isDark: boolean;
  radius: number;
}

const PILL = '6.25rem';
const INVERSE_TEXT = 'var(--color-text-primary-inverse)';

function shared({ brand, shades, baseFont }: ThemeVarsInput): Record<string, string> {
  return {
    baseFont,
    primaryColor: brand,
    primaryColorActive: shades[6]!,
    primaryColorDisabled: shades[1]!,
    buttonPlainPrimaryActiveBackground: addAlpha(brand, 0.1),
    calendarDayBackground: brand,
    calendarButtonBackground: brand,
  };
}

/** The "verel" brand: always dark, with fully rounded controls. */
export function verelThemeVars(input: ThemeVarsInput): Record<string, string> {
  const { brand, shades } = input;
  return {
    ...shared(input),
    primaryColorSubtle: shades[9]!,
    buttonBorderRadiusTiny: PILL,
    buttonBorderRadiusSmall: PILL,
    buttonBorderRadiusMedium: PILL,
    buttonBorderRadiusLarge: PILL,
    buttonPrimaryColor: INVERSE_TEXT,
    buttonPrimaryTouchBackground: addAlpha(brand, 0.3),
    tabsNavSegmentBorderRadiusSmall: PILL,
    tabsNavSegmentBorderRadiusMedium: PILL,
    tabsNavSegmentBorder: '1px solid var(--color-border-default)',
    tabsNavSegmentBackground: 'var(--color-background-canvas)',
    tabSegmentActiveBorderRadiusSmall: PILL,
    tabSegmentActiveBorderRadiusMedium: PILL,
    tabSegmentActiveBackground: brand,
    tabSegmentActiveTextColor: INVERSE_TEXT,
    toastPositionTopDistance: '5.5rem',
    tabsBottomBarColor: brand,
    calendarDayBackgroundInRange: 'rgba(255, 255, 255, 0.15)',
    radioButtonTinyBorderRadius: PILL,
    radioButtonSmallBorderRadius: PILL,
    radioButtonMediumBorderRadius: PILL,
    radioButtonLargeBorderRadius: PILL,
    dialogRoundButtonConfirmColor: INVERSE_TEXT,
    inputPlaceholderTextColor: 'var(--ovd-neutral-85)',
  };
}

export function defaultThemeVars(input: ThemeVarsInput): Record<string, string> {
  const { brand, shades, isDark, radius } = input;
  // Chosen by the brand's brightness: #0050F4 gets the light #fcfcfc, #FF4F00 the dark #202020.
  // The verel brand takes a CSS variable here, whatever its colour.
  const textOnBrand = ContrastUtil.getTextColor(brand);
  // The radius variables come last, so they win over any entry of the same name above them.
  return {
    ...shared(input),
    primaryColorSubtle: isDark ? shades[9]! : shades[1]!,
    buttonPrimaryColor: textOnBrand,
    buttonPrimaryTouchBackground: addAlpha(brand, 0.9),
    calendarDayBackgroundInRange: isDark ? 'rgba(255, 255, 255, 0.15)' : addAlpha(brand, 0.1),
    calendarColorTextOnAccent: textOnBrand,
    dialogRoundButtonConfirmColor: textOnBrand,
    numberKeyboardSubmitColor: textOnBrand,
    stepSuccessNumberBgColor: addAlpha(brand, 0.3),
    avatarBackgroundColor: INVERSE_TEXT,
    tabIndicatorMaxWidth: '1000px',
    ...buildRadiusVars(radius),
  };
}

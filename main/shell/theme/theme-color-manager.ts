/*
 * Holds the chosen colour and derives from it the shades, the CSS variables of the page and the
 * variables of the component kit. A computed palette follows the colour and the dark flag, but the
 * page and the listeners get its values only through `setPrimaryColor`.
 */
import { computed, ref } from 'vue';
import { addAlpha } from './color';
import { DarkModeManager } from './dark-mode-manager';
import { fontFaceLoader } from './font-face-loader';
import { generateDarkPalette, generateLightPalette } from './palette';
import { ThemeStyle } from './theme-style';
import { defaultThemeVars, verelThemeVars } from './theme-vars';

const DEFAULT_COLOR = '#0050f4';
const VEREL_COLOR = '#ff4f00';
const DEFAULT_RADIUS = 8;

export interface ThemeColorOptions {
  themeStyle?: string;
  brandColor?: string;
  componentRadius?: number;
}

const primaryColor = ref(DEFAULT_COLOR);
const currentThemeStyle = ref('');
const currentBrandColor = ref(DEFAULT_COLOR);
const currentComponentRadius = ref(DEFAULT_RADIUS);

/**
 * Cached by Vue and calculated again only after the colour or the appearance changes.
 */
const colorPalette = computed(() => {
  const color = primaryColor.value;
  const isDark = DarkModeManager.isDarkMode.value;
  const primary = isDark ? generateDarkPalette(color) : generateLightPalette(color);
  const colorMap: Record<string, string> = {
    '--color-brand-default': color,
    '--color-brand-subtlest': addAlpha(color, isDark ? 0.1 : 0.06),
  };
  primary.forEach((shade, index) => {
    // Index 0 becomes 100 and index 9 becomes 1000.
    colorMap[`--color-primary-${(index + 1) * 100}`] = shade;
  });
  return { primary, primaryColor: color, colorMap };
});

/** The brand colour, its shades, and the values that the component kit needs from them. */
export const ThemeColorManager = {
  primaryColor,
  currentThemeStyle,
  currentBrandColor,
  currentComponentRadius,
  colorPalette,
  shopThemeColor: computed(() =>
    currentThemeStyle.value === ThemeStyle.VEREL ? VEREL_COLOR : currentBrandColor.value || '#0050F4',
  ),

  init({ themeStyle = '', brandColor, componentRadius = DEFAULT_RADIUS }: ThemeColorOptions = {}): void {
    currentThemeStyle.value = themeStyle;
    currentComponentRadius.value = componentRadius;
    // The Verel style has a fixed colour and ignores the brand's. A missing or empty brand colour
    // gives the default.
    currentBrandColor.value = themeStyle === ThemeStyle.VEREL ? VEREL_COLOR : brandColor || DEFAULT_COLOR;
    this.setPrimaryColor(currentBrandColor.value);
  },

  /** Must also be called after a change of appearance, as only this sets the page's colours. */
  setPrimaryColor(color: string): void {
    // Must come first, since the steps below read the palette that depends on it. The page is
    // updated before the event, so listeners already find the new variables there.
    primaryColor.value = color;
    this.applyThemeColor();
    const detail = { color, themeVars: this.getThemeVars() };
    window.dispatchEvent(new CustomEvent('theme-color-change', { detail }));
  },

  applyThemeColor(): void {
    for (const [name, value] of Object.entries(colorPalette.value.colorMap)) {
      document.documentElement.style.setProperty(name, value);
    }
  },

  // The font isn't reactive. After a change of font, this must be called again to get the new
  // name.
  getThemeVars(): Record<string, string> {
    const input = {
      brand: colorPalette.value.colorMap['--color-brand-default']!,
      shades: colorPalette.value.primary,
      baseFont: fontFaceLoader.getBaseFont(),
      isDark: DarkModeManager.isDarkMode.value,
      radius: currentComponentRadius.value,
    };
    return currentThemeStyle.value === ThemeStyle.VEREL ? verelThemeVars(input) : defaultThemeVars(input);
  },

  getColorByLevel(level: number): string | undefined {
    // Level 100 reads index 0. Levels outside 100 to 1000 or between the hundreds give undefined.
    return colorPalette.value.primary[level / 100 - 1];
  },

  addAlpha,
};

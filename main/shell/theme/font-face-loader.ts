import { createLogger } from '@/main/bridge/logger';
import { ThemeStyle } from './theme-style';

const logger = createLogger('[FontFaceLoader]');

export interface FontFaceRecord {
  family: string;
  style: 'normal' | 'italic';
  weight: number;
  /** "url(address)" */
  src: string;
  ascentOverride?: string;
  descentOverride?: string;
}

/** A font in the app's configuration, with its file name and remote address. */
export interface CustomFont {
  name?: string;
  url?: string;
}

export interface FontOptions {
  themeStyle?: string;
  brandFont?: CustomFont[];
  ctaType?: string;
}

const MONOGRAM_FONT = 'verelsans-light';
const SYSTEM_FONTS =
  '-apple-system, BlinkMacSystemFont, "Helvetica Neue", Helvetica, "Segoe UI", Arial, Roboto, "PingFang SC", "miui", "Hiragino Sans GB", "Microsoft Yahei", sans-serif';

const FONTS_ID = 'dynamic-fonts';
const MONOGRAM_ID = 'dynamic-fonts-monogram';
const CTA_ID = 'cta-text-transform';

/** How long the page waits for its fonts. After that, texts are shown in the system's font. */
const FONT_WAIT_MS = 1000;
/**
 * Matched by position: the first font gets 400, the second 500 and the third 700. Further fonts
 * are ignored.
 */
const CUSTOM_WEIGHTS = [400, 500, 700];

/**
 * Removing the old element first keeps one element per id. The new one goes to the end of the
 * head, so it wins over earlier rules of equal specificity.
 */
function replaceStyle(id: string, text: string): void {
  document.getElementById(id)?.remove();
  const style = document.createElement('style');
  style.id = id;
  style.textContent = text;
  document.head.append(style);
}

/**
 * Fields without a value are left out, so a face without overrides keeps the metrics of its file.
 */
function faceRule(face: FontFaceRecord): string {
  const fields: [string, string | number | undefined][] = [
    ['font-family', `'${face.family}'`],
    ['font-style', face.style],
    ['font-weight', face.weight],
    ['font-display', 'swap'],
    ['ascent-override', face.ascentOverride],
    ['descent-override', face.descentOverride],
    ['src', face.src],
  ];
  const lines = fields
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `  ${name}: ${value};`);
  return `@font-face {\n${lines.join('\n')}\n}\n`;
}

/** Loads the page's font: the brand's, the default one, or that of a shop. */
class FontFaceLoader {
  /**
   * Families whose rules were injected. It must be cleared before the main style element is
   * rebuilt, or `loadFamily` would skip a family that is needed again.
   */
  readonly loadedFonts = new Set<string>();
  customFonts: CustomFont[] = [];
  currentThemeStyle: string | undefined;

  async init({ themeStyle, brandFont, ctaType }: FontOptions = {}): Promise<void> {
    this.loadedFonts.clear();
    this.customFonts = [];
    this.currentThemeStyle = themeStyle;
    this.clearAllDynamicFonts();
    logger.log('brandFont from config:', brandFont);
    if (brandFont?.length) {
      this.customFonts = brandFont;
      await this.loadCustomFonts();
    } else {
      await this.loadDefaultFonts(themeStyle);
    }
    // Comes after the wait, so the page normally switches to a family whose files are ready.
    this.applyFontFamily();
    await this.loadVerelFontsMonogram();
    this.applyCTATextTransform(themeStyle, ctaType);
  }

  async reload(options: FontOptions = {}): Promise<void> {
    document.getElementById(CTA_ID)?.remove();
    await this.init(options);
  }

  /**
   * An empty list brings back the default font of the current style. The monogram faces and the
   * button rule stay as they are.
   */
  async setCustomFonts(fonts: CustomFont[]): Promise<void> {
    this.customFonts = fonts;
    this.loadedFonts.clear();
    if (fonts.length > 0) await this.loadCustomFonts();
    else await this.loadDefaultFonts(this.currentThemeStyle);
    this.applyFontFamily();
  }

  loadDefaultFonts(style?: string): Promise<void> {
    return style === ThemeStyle.VEREL ? this.loadVerelFonts() : this.loadInterFonts();
  }

  loadVerelFonts(): Promise<void> {
    // The import runs only when these faces are requested, so the module isn't needed at startup.
    return this.loadFamily(async () => (await import('./font-faces')).verelFaces);
  }

  loadInterFonts(): Promise<void> {
    return this.loadFamily(async () => (await import('./font-faces')).interFaces);
  }

  loadVerelFontsMonogram(): Promise<void> {
    return this.loadFamily(async () => (await import('./font-faces')).monogramFaces, MONOGRAM_ID);
  }

  async loadCustomFonts(): Promise<void> {
    if (this.customFonts.length === 0) return;
    const font = this.getFirstValidFont();
    if (!font) {
      logger.warn('No valid custom font found');
      return;
    }
    // All weights share one family name, taken from the first font with both a name and an
    // address. "Brand.woff2" gives "Brand", the same name that `getBaseFont` builds.
    await this.loadFamily(async () => this.generateCustomFontFaces(this.extractFontFamily(font.name!)));
  }

  getFirstValidFont(): CustomFont | undefined {
    return this.customFonts.find(({ name, url }) => name && url);
  }

  extractFontFamily(name: string): string {
    return name.replace(/\.(ttf|otf|woff2?|ttc)$/i, '');
  }

  async generateCustomFontFaces(family: string): Promise<FontFaceRecord[]> {
    const { getStoreResourceUrl } = await import('../app/local-resources');
    // An entry without an address gives no face but still uses up its weight. If the second of
    // three is empty, the result has the weights 400 and 700.
    return this.customFonts.slice(0, CUSTOM_WEIGHTS.length).flatMap(({ url }, index) => {
      if (!url) return [];
      const address = getStoreResourceUrl(this.getStoreId(), url) || url;
      return [{ family, style: 'normal' as const, weight: CUSTOM_WEIGHTS[index]!, src: `url(${address})` }];
    });
  }

  getStoreId(): string {
    return localStorage.getItem('storeId') ?? '';
  }

  clearAllDynamicFonts(): void {
    document.getElementById(FONTS_ID)?.remove();
  }

  async injectFontFaces(faces: FontFaceRecord[], elementId = FONTS_ID): Promise<void> {
    // The rules must be in the page before the wait, as `document.fonts.load` only finds faces
    // that are already declared.
    replaceStyle(elementId, faces.map(faceRule).join('\n'));
    await this.waitForFontsToLoad(faces);
  }

  async waitForFontsToLoad(faces: FontFaceRecord[]): Promise<void> {
    // Each face catches its own error, so one broken file neither rejects the whole wait nor stops
    // the others.
    const settled = faces.map(async (face) => {
      try {
        await this.loadFontWithDocumentFonts(face);
        logger.log('Font ready promise resolved: ', face.family, face.weight, face.style);
      } catch (error) {
        logger.warn('Font loading failed for: ', face.family, error);
      }
    });
    // The timeout ends only the wait, not the loading. Because of `font-display: swap`, a font
    // that arrives later still replaces the fallback.
    await Promise.race([Promise.all(settled), new Promise((resolve) => setTimeout(resolve, FONT_WAIT_MS))]);
  }

  async loadFontWithDocumentFonts({ family, weight, style }: FontFaceRecord): Promise<void> {
    try {
      await document.fonts.load(`${weight} ${style} 16px "${family}"`);
    } catch (error) {
      logger.warn('Failed to load font via fonts.load(): ', family, weight, style);
      // Thrown again so that the caller doesn't log this face as ready.
      throw error;
    }
  }

  /**
   * The browser goes through this list for each character, so the later families fill in what the
   * first one lacks.
   */
  getBaseFont(): string {
    const custom = this.getFirstValidFont();
    if (custom) return `"${this.extractFontFamily(custom.name!)}", ${MONOGRAM_FONT}, ${SYSTEM_FONTS}`;
    if (this.currentThemeStyle === ThemeStyle.VEREL)
      return `CS Verel Sans, ${MONOGRAM_FONT}, ${SYSTEM_FONTS}`;
    return `Inter, ${MONOGRAM_FONT},  ${SYSTEM_FONTS}`;
  }

  applyFontFamily(): void {
    const { style } = document.documentElement;
    style.removeProperty('font-family');
    style.fontFamily = this.getBaseFont();
    style.setProperty('--ovd-base-font', this.getBaseFont());
  }

  applyCTATextTransform(style?: string, ctaType?: string): void {
    // A configured value wins over the style. An empty string counts as not configured.
    const transform = ctaType || (style === ThemeStyle.VEREL ? 'uppercase' : 'none');
    replaceStyle(CTA_ID, `.ovd-button, .ovd-tab--segment { text-transform: ${transform}; }`);
  }

  updateCTATextTransform(style?: string, ctaType?: string): void {
    this.applyCTATextTransform(style, ctaType);
  }

  private async loadFamily(getFaces: () => Promise<FontFaceRecord[]>, elementId = FONTS_ID): Promise<void> {
    const faces = await getFaces();
    const family = faces[0]?.family;
    // An empty list has no family and is skipped too. The name is added below even after a failed
    // or slow load, as `injectFontFaces` doesn't report either.
    if (!family || this.loadedFonts.has(family)) return;
    await this.injectFontFaces(faces, elementId);
    this.loadedFonts.add(family);
  }
}

export const fontFaceLoader = new FontFaceLoader();

import { createTaggedLogger } from '@/common/log';
import type { FontData } from './font-data';
import { sampleFontData } from './sample-font';
import type { FontName, TextStyle } from './text-style';

const log = createTaggedLogger('[text]');

export type FontRequest = FontName & {
  text: string;
  /** Millimetres. */
  fontSize: number;
  isUppercase: boolean;
};

/** The functions that provide fonts. The application replaces them by its own. */
export interface FontHooks {
  /** The font data with at least the text's glyphs. Undefined until the font is loaded. */
  measureText(request: FontRequest): FontData | null | undefined;
  /** Resolves when the glyphs are loaded, or can't be. */
  preloadFontAndGlyphs(texts: string[], style: FontName & Pick<TextStyle, 'isUppercase'>): unknown;
  fuzzyMatchFontByCssStyle(style: CSSStyleDeclaration): FontName | null;
  /** Whether the glyphs are mere lines, without an area to merge. */
  isSingleLineFont(fontFamily: string, fontSubfamily: string): boolean | undefined;
  isFontAvailable(text: unknown): boolean;
  /** Called for a text that is being typed. If the font lacks its signs, the provider handles that. */
  checkAndHandleFontAvailable(text: unknown): boolean;
  setAndPreloadCurrentFont(font: unknown): unknown;
  setCurrentFont(font: unknown): void;
  clearCurrentFont(): void;
}

let isMissingTold = false;

/** Logged only once, as texts call this at every change. */
function missing<T>(answer: T): T {
  if (!isMissingTold) log.warn('abstract method should be implement');
  isMissingTold = true;
  return answer;
}

const defaultFontHooks: Readonly<FontHooks> = {
  measureText: () => sampleFontData,
  preloadFontAndGlyphs: () => missing(undefined),
  fuzzyMatchFontByCssStyle: () => missing(null),
  isSingleLineFont: () => undefined,
  isFontAvailable: () => missing(true),
  checkAndHandleFontAvailable: () => missing(true),
  setAndPreloadCurrentFont: () => missing(undefined),
  setCurrentFont: () => missing(undefined),
  clearCurrentFont: () => missing(undefined),
};

/** The present functions. `TextLayout` is the same object. */
export const fontHooks: FontHooks = { ...defaultFontHooks };

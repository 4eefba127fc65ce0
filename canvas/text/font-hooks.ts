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

/** Where fonts come from: the application puts its own functions in the place of these. */
export interface FontHooks {
  /** At least the glyphs of the text; nothing while the font isn't there. */
  measureText(request: FontRequest): FontData | null | undefined;
  /** Done when the glyphs of the texts can be measured, or never will. */
  preloadFontAndGlyphs(texts: string[], style: FontName & Pick<TextStyle, 'isUppercase'>): unknown;
  fuzzyMatchFontByCssStyle(style: CSSStyleDeclaration): FontName | null;
  /** Whether the glyphs are bare lines, which have no area that could be united. */
  isSingleLineFont(fontFamily: string, fontSubfamily: string): boolean | undefined;
  isFontAvailable(text: unknown): boolean;
  /** For a text that is being typed; the provider deals with a font that lacks its signs. */
  checkAndHandleFontAvailable(text: unknown): boolean;
  setAndPreloadCurrentFont(font: unknown): unknown;
  setCurrentFont(font: unknown): void;
  clearCurrentFont(): void;
}

let isMissingTold = false;

/** Told once: texts ask at every change. */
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

/** The ones in force. `TextLayout` is the same object. */
export const fontHooks: FontHooks = { ...defaultFontHooks };

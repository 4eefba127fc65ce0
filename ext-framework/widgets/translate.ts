import { escapeTexts } from '@/common/escape-html';
import type { Translate } from '../contract/app-context';

/** The application's translator, set by the first extension. */
export const translator: { translate: Translate } = { translate: (key) => key };

/** Answers an empty text without a key. A text that isn't a key is returned as it is. */
export function translate(key = '', args?: Record<string, unknown>): string {
  return key && translator.translate(key, args);
}

/** For places that take HTML. The texts of the catalogue may contain some, but the arguments are escaped. */
export function translateMarkup(key?: string, args: Record<string, unknown> = {}): string {
  return translate(key, escapeTexts(args));
}

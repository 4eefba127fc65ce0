import { escapeHtml } from '@/common/escape-html';
import type { Translate } from '../contract/app-context';

/** The application's translator, from the first extension on. */
export const translator: { translate: Translate } = { translate: (key) => key };

/** Nothing for no key; a text that is no key comes back as it is. */
export function translate(key = '', args?: Record<string, unknown>): string {
  return key && translator.translate(key, args);
}

/** For places that take markup: the catalogue may bring some, the arguments may not. */
export function translateMarkup(key?: string, args: Record<string, unknown> = {}): string {
  const harmless = Object.entries(args).map(([name, value]) => [
    name,
    typeof value === 'string' ? escapeHtml(value) : value,
  ]);
  return translate(key, Object.fromEntries(harmless));
}

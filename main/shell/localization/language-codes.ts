import { ownEntry } from '@/common/records';

export const DEFAULT_LANGUAGE = 'en';

/** Language codes of web views, and the pack that is used for each. */
const LANGUAGE_ALIASES: Record<string, string> = {
  'zh-TW': 'zh',
  'zh-HK': 'zh',
  'zh-MO': 'zh',
  'ja-JP': 'ja',
  'ko-KR': 'ko',
  'uk-UA': 'uk',
};

/** The full language codes that the component kit uses for its packs. */
export const fullLanguageCodes: Record<string, string> = {
  zh: 'zh-CN',
  en: 'en-US',
  fr: 'fr-FR',
  de: 'de-DE',
  it: 'it-IT',
  es: 'es-ES',
  ja: 'ja-JP',
  ko: 'ko-KR',
  ru: 'ru-RU',
  pt: 'pt-PT',
  uk: 'uk-UA',
  th: 'th-TH',
  tr: 'tr-TR',
  pl: 'pl-PL',
  ro: 'ro-RO',
  kk: 'kk-KZ',
  'zh-hant': 'zh-TW',
};

export function mapToFullLanguageCode(lang: string): string {
  if (lang.includes('-') && lang !== 'zh-hant') return lang;
  return ownEntry(fullLanguageCodes, lang) ?? lang;
}

/** The code of the pack for the language that the user or the web view wants. */
export function resolveLanguage(asked: string, supported: readonly string[]): string {
  const alias = ownEntry(LANGUAGE_ALIASES, asked);
  if (alias) return alias;
  return !supported.includes(asked) && asked.includes('-') ? asked.split('-')[0]! : asked;
}

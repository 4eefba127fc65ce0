import { afterEach, expect, test, vi } from 'vitest';
import { localization } from './localization';

afterEach(() => vi.restoreAllMocks());

test('of two quick changes of language the last one wins', async () => {
  const waits: Record<string, number> = { de: 50, fr: 0 };
  vi.spyOn(localization, 'getLocalMessages').mockImplementation(async (lang) => {
    await new Promise((resolve) => setTimeout(resolve, waits[lang]));
    return {};
  });
  vi.spyOn(localization, 'updateLanguageToNative').mockResolvedValue();
  await Promise.all(['de', 'fr'].map((lang) => localization.updateLocal(lang)));
  expect([localStorage.LANG_KEY, document.documentElement.lang]).toEqual(['fr', 'fr']);
});

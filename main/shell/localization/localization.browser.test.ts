import { afterEach, expect, test, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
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

test('texts that link to each other across two languages are shown as they stand', async () => {
  const packs = {
    de: { help: 'siehe @:guide', fine: 'oder @:more' },
    en: { help: 'Help', guide: 'see @:help', more: 'more' },
  };
  vi.spyOn(QoApi.fileHelper, 'readString').mockImplementation(async (path) => {
    if (path.endsWith('manifest.json')) return JSON.stringify({ supportLangs: packs });
    return JSON.stringify(packs[path.includes('/de/') ? 'de' : 'en']);
  });
  vi.spyOn(localization, 'writeJsonToNative').mockRejectedValue('full');
  localStorage.LANG_KEY = 'de';
  await localization.setup();
  expect(['help', 'guide', 'fine'].map((key) => localization.text(key))).toEqual([
    'siehe @:guide',
    'see @:help',
    'oder more',
  ]);
});

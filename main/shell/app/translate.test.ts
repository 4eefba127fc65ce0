/*
 * Checks that the app's text wins and that the page's own texts fill the gaps, whichever way the
 * app reports a missing key.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { localization } from '../localization/localization';
import { translateViaHost } from './translate';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it.each([
  ['nothing', () => ''],
  ['the key', (key: string) => key],
])('finds the texts of an extension on the page when the app answers %s', (_, miss) => {
  const packs: Record<string, string> = { 'device.cancel': 'Stop' };
  // Only "device.cancel" is known to the app. Other keys get the answer of the current test row.
  vi.stubGlobal('LinkNative', { i18n: (key: string) => packs[key] ?? miss(key) });
  const texts: Record<string, string> = { 'device.end_it': 'End it', 'device.cancel': 'Cancel' };
  vi.spyOn(localization, 'text').mockImplementation((key) => texts[key] ?? key);
  // The first key is in both sources and takes the app's "Stop". The last is in neither and comes
  // back unchanged.
  expect(['device.cancel', 'device.end_it', 'Plain text'].map((key) => translateViaHost(key))).toEqual([
    'Stop',
    'End it',
    'Plain text',
  ]);
});

/*
 * Checks the message tables through a real vue-i18n translator that uses the app's own resolver
 * for dotted keys.
 */
import { expect, it } from 'vitest';
import { createI18n } from 'vue-i18n';
import { resolveMessage } from '@/common/messages';
import { mergeCatalogues } from './catalogue';
import { sharedMessages } from './shared-messages';

/** A translator such as the host's. */
function translatorOf(messages: Record<string, object>) {
  // Warnings are off because one test asks for a missing key on purpose.
  const options = {
    legacy: false,
    locale: 'en',
    messages,
    messageResolver: resolveMessage,
    missingWarn: false,
  };
  return createI18n(options as object).global.t as unknown as (
    key: string,
    args?: Record<string, unknown>,
  ) => string;
}

it('finds a text whose key is the stem of others, in the later catalogue first', () => {
  const own = { en: { 'device.error.qx14': 'Axis', 'device.common.next': 'Go on' }, de: { a: 'b' } };
  const t = translatorOf(mergeCatalogues(sharedMessages, own));
  expect(t('device.error.qx14')).toBe('Axis');
  expect(t('device.error.qx14.title')).toBe('Motion axis limit error');
  expect(t('device.common.next')).toBe('Go on');
  // A key that only begins other keys has no text, so the translator returns the key itself.
  expect(t('device.error')).toBe('device.error');
});

it('has only texts that the translator reads as they are written', () => {
  const t = translatorOf(sharedMessages);
  const args = { deviceName: 'Name', mask: 'a1b2', filter: 'Filter', power: 40 };
  for (const [key, text] of Object.entries(sharedMessages.en!)) {
    // Fills the placeholders by plain replacement, so a text with characters that vue-i18n reads
    // as syntax, such as "|" or "@", would differ. A new placeholder name needs a value in `args`.
    const filled = text.replace(/\{(\w+)\}/g, (_, name: keyof typeof args) => String(args[name]));
    expect(t(key, args)).toBe(filled);
  }
});

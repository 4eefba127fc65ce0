/*
 * Reads the English film texts through a real vue-i18n translator with the app's own
 * `resolveMessage`, so dotted keys and escapes of the message format are tried along with the
 * texts.
 */
import { expect, it } from 'vitest';
import { createI18n } from 'vue-i18n';
import { resolveMessage } from '@/common/messages';
import { SUPPORT_EMAIL } from '../installation';
import { filmMessages } from './film-messages';

const texts = filmMessages.en!;
const options = { legacy: false, locale: 'en', messages: filmMessages, messageResolver: resolveMessage };
const t = createI18n(options as object).global.t as unknown as (key: string, args?: object) => string;

it('has a text for every name, which the translator reads as it is written', () => {
  for (const [key, text] of Object.entries(texts)) {
    const names = [...text.matchAll(/\{ ?(\w+) ?\}/g)].map(([, name]) => name);
    // What the translator should print: each `{name}` filled with `<name>`, and the escaped
    // `{'@'}` as a plain @.
    const filled = text.replace("{'@'}", '@').replace(/\{ ?(\w+) ?\}/g, '<$1>');
    // The key is passed as the message, so a failure names the text concerned.
    expect(t(key, Object.fromEntries(names.map((name) => [name, `<${name}>`]))), key).toBe(filled);
  }
});

it('brings the texts of machines that have no extension of their own', () => {
  expect(t('device.lr340-class-4.wobble')).toBe('Wobble');
  expect(t('device.marrels.qx31_2_4.content')).toContain(SUPPORT_EMAIL);
});

it('finds an alarm under its older names too', () => {
  expect(t('device.pv210.film_full_content')).toBe(t('device.pv210.HEATER_FILM_FULL.content'));
  expect(t('device.pv210.oops_ambient_humidity')).toContain('20% – 80%');
});

import { expect, it } from 'vitest';
import { createI18n } from 'vue-i18n';
import { resolveMessage } from '@/common/messages';
import { filmMessages } from './film-messages';

const texts = filmMessages.en!;
const options = { legacy: false, locale: 'en', messages: filmMessages, messageResolver: resolveMessage };
const t = createI18n(options as object).global.t as unknown as (key: string, args?: object) => string;

it('has a text for every name, which the translator reads as it is written', () => {
  const args = {
    second: 20,
    X: 'Cyan',
    maxnum: 3,
    day: 30,
    deviceName: 'A',
    mask: 'B',
    filter: 'C',
    power: 4,
  };
  for (const [key, text] of Object.entries(texts)) {
    const filled = text
      .replace("{'@'}", '@')
      .replace(/\{ ?(\w+) ?\}/g, (_, name: keyof typeof args) => String(args[name]));
    expect(t(key, args), key).toBe(filled);
  }
});

it('finds an alarm under its older names too', () => {
  expect(t('device.pv210.film_full_content')).toBe(t('device.pv210.HEATER_FILM_FULL.content'));
  expect(t('device.pv210.oops_ambient_humidity')).toContain('20% – 80%');
});

import { expect, test } from 'vitest';
import { createI18n } from 'vue-i18n';
import { toReadableMessage } from './message-syntax';

test.each([
  ['Write to info@orvel.com', 'Write to info@orvel.com'],
  ['Hi {name | {0', 'Hi {name | {0'],
  ['Hi {name}', 'Hi Ann'],
  ["orvel{'@'}orvel.com", 'orvel@orvel.com'],
])('"%s" shows as "%s"', (text, shown) => {
  const messages = { en: { text: toReadableMessage(text) } };
  const { global } = createI18n({ legacy: false, locale: 'en', messages });
  expect(global.t('text', { name: 'Ann' })).toBe(shown);
});

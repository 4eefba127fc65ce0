/*
 * Passes the results of `toReadableMessage` through a real vue-i18n instance, so the expected
 * values are what a page shows, not the quoted message.
 */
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

test.each([
  ['a.self', '@:a.self'],
  ['a.there', 'go @:a.back'],
  ['a.fine', 'see Help or HELP'],
])('the text of %s is "%s", though others link to themselves', (key, shown) => {
  // `a.there` and `a.back` link to each other and `a.self` to itself, so their signs are quoted
  // and appear literally. Both links of `a.fine` end at `a.help`, so they are resolved, the second
  // in capitals.
  const texts: Record<string, string> = {
    'a.self': '@:a.self',
    'a.there': 'go @:a.back',
    'a.back': "and @:{'a.there'}",
    'a.fine': 'see @:a.help or @.upper:a.help',
    'a.help': 'Help',
  };
  const find = (name: string) => texts[name];
  const { global } = createI18n({
    legacy: false,
    locale: 'en',
    messages: { en: {} },
    messageResolver: (_, name) => (texts[name] ? toReadableMessage(texts[name], find) : null),
  });
  expect(global.t(key)).toBe(shown);
});

/*
 * Checks the finished message tables against the code that uses them. Some texts are resolved
 * through vue-i18n with the app's own resolver, as this also fills in placeholders; the others are
 * looked up directly in the English table. English is the yardstick: the other languages are only
 * compared with its keys, not with its wording.
 */
import { expect, test } from 'vitest';
import { createI18n } from 'vue-i18n';
import { resolveMessage } from '@/common/messages';
import { uvBusyMessages } from '../model/busy-messages';
import { uvMessages } from './uv-messages';

const texts = uvMessages.en!;
const options = { legacy: false, locale: 'en', messages: uvMessages, messageResolver: resolveMessage };
const t = createI18n(options as object).global.t as unknown as (key: string, args?: object) => string;
const key = (name: string | number) => `device.pv220.${name}`;

// The codes cover both kinds of slot and the far end of a block. 5106 is 5100 + 6, so path 2, slot
// 1; 5141 is 5130 + 11, so path 2, slot 6, the last cartridge.
test.each([
  [5100, 'Insufficient UV Cyan ink', 'Replace the UV Cyan ink cartridge in ink path 1, slot 1.'],
  [
    5106,
    'Insufficient Fluorescent Yellow / DTG Cyan ink',
    'Replace the corresponding ink cartridge in ink path 2, slot 1 (Fluorescent Yellow / DTG Cyan).',
  ],
  [
    5118,
    'Low Fluorescent Yellow / DTG Cyan ink',
    'Prepare a replacement ink cartridge for ink path 2, slot 1 (Fluorescent Yellow / DTG Cyan) to avoid interrupting printing.',
  ],
  [
    5141,
    'Rigid White / DTG White ink cartridge not in place (ink path 2, slot 6)',
    'The Rigid White / DTG White ink cartridge in ink path 2, slot 6 is not in place. Reinstall the corresponding cartridge and make sure it clicks into place, then try again. If the issue persists, replace the cartridge or check the cartridge detection contacts.',
  ],
])('alarm %i names its cartridge', (code, title, content) => {
  expect([t(key(code)), t(key(`${code}.content`))]).toEqual([title, content]);
});

test('each alarm has a title and a text, and each refusal has one', () => {
  // Matches keys that end in a number, which leaves out their '.content' partners. Adding or
  // removing an alarm means changing the count below.
  const codes = Object.keys(texts).filter((name) => /\.\d+$/.test(name));
  expect(codes).toHaveLength(95);
  expect(codes.filter((name) => !texts[`${name}.content`])).toEqual([]);
  const refusals = Object.values(uvBusyMessages).flatMap((row) => Object.values(row));
  expect(refusals.filter((name) => !texts[name])).toEqual([]);
  expect(t(key('white_stir_cooldown_toast'), { remainSec: 12 })).toContain('12 seconds');
});

test('each key that the code names has a text', () => {
  const sources = import.meta.glob<string>('../**/*.{ts,vue}', {
    query: '?raw',
    import: 'default',
    eager: true,
  });
  // Finds only whole keys in single quotes. Keys put together in template strings, like those of
  // the ink alarms, go unnoticed here.
  const named = Object.values(sources).flatMap(
    (source) => source.match(/(?<=')device\.pv220\.[\w.]+(?=')/g) ?? [],
  );
  // Without this, a pattern or glob that matches nothing would let the next check pass on an empty
  // list.
  expect(named.length).toBeGreaterThan(50);
  expect(named.filter((name) => !texts[name])).toEqual([]);
});

test('every language has the same texts', () => {
  const { en, ...others } = uvMessages;
  // Sorted, because the order of the keys may differ between languages.
  const keys = Object.keys(en!).sort();
  expect(Object.keys(others)).toHaveLength(8);
  for (const table of Object.values(others)) expect(Object.keys(table).sort()).toEqual(keys);
});

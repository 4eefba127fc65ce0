/*
 * Compares the English and Chinese texts by their keys and placeholder names, so a text that only
 * one language has, or that expects another argument, fails the test.
 */
import { expect, it } from 'vitest';
import english from '@/main/lang/kTranslator/en/language.json';
import chinese from '@/main/lang/kTranslator/zh/language.json';

/** The names of the placeholders of each text, by its key. */
function placeholders(texts: object, path = ''): Record<string, string[]> {
  const entries = Object.entries(texts).flatMap(([key, text]) => {
    if (typeof text === 'object') return Object.entries(placeholders(text, `${path}${key}.`));
    const names = [...String(text).matchAll(/\{\s*(.+?)\s*\}/g)].map(([, name]) => name!);
    // Sorted, as word order differs between languages: "{b} of {a}" gives a, b.
    return [[path + key, names.sort()]];
  });
  return Object.fromEntries(entries);
}

it('has every text in both languages, filled by the same arguments', () => {
  expect(placeholders(chinese)).toEqual(placeholders(english));
});

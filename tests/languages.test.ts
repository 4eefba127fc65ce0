/*
 * Holds the texts of each supported language against the English ones: the same keys, the same
 * placeholders, and a rendering by vue-i18n that matches the text as written. The languages come
 * from the manifest, and the paths with "/en/" decide which files are compared. Two shorter tests
 * cover a warning that stands in two laser files and the language packs of the component kit.
 */
import { expect, test } from 'vitest';
import { createI18n } from 'vue-i18n';
import manifest from '@/main/lang/kTranslator/manifest.json';
import { kitLocalePacks } from '@/main/shell/localization/kit-locales';
import { mapToFullLanguageCode } from '@/main/shell/localization/language-codes';

// One file of texts in each language has all the keys of the English one, and each text can be filled in.

type Texts = Record<string, unknown>;

const files: Record<string, Texts> = {
  ...import.meta.glob<Texts>('/main/lang/kTranslator/*/language.json', { eager: true, import: 'default' }),
  ...import.meta.glob<Texts>(['/ext-framework/messages/*/*.json', '/exts/*/messages/*/*.json'], {
    eager: true,
    import: 'default',
  }),
};

/**
 * A language that is added to the manifest is tested from then on without a change here.
 */
const languages = Object.keys(manifest.supportLangs);
const inEnglish = Object.keys(files).filter((path) => path.includes('/en/'));

/** The texts by their whole keys, with dots. */
function flat(texts: Texts, stem = ''): Record<string, string> {
  // Nesting becomes one level: `{ a: { b: 'x' } }` gives `{ 'a.b': 'x' }`, because the stem that
  // is handed down already ends with its dot.
  const entries = Object.entries(texts).map(([key, value]) =>
    typeof value === 'object' ? flat(value as Texts, `${stem}${key}.`) : { [stem + key]: String(value) },
  );
  return Object.assign({}, ...entries);
}

/**
 * Sorted, because languages may order the words differently: '{b} of {a}' and '{a}: {b}' both give
 * ['a', 'b']. Repeats are kept, so a value that English uses twice must appear twice.
 */
const placeholders = (text: string) => [...text.matchAll(/\{\s*(\w+)\s*\}/g)].map(([, name]) => name!).sort();

/** The filled-in text as the message format renders it. There "@" and "|" have a special meaning. */
function filledIn(text: string): string {
  const options = { legacy: false, locale: 'any', messages: { any: { text } } };
  const { t } = createI18n(options as object).global as unknown as { t(key: string, args: object): string };
  return t('text', Object.fromEntries(placeholders(text).map((name) => [name, `<${name}>`])));
}

const asWritten = (text: string) =>
  text.replace(/\{'(.)'\}/g, '$1').replace(/\{\s*(\w+)\s*\}/g, (_, name) => `<${name}>`);

test.each(languages)('%s has every text, filled in by the same values', (language) => {
  for (const path of inEnglish) {
    const english = flat(files[path]!);
    // A file that is missing counts as empty, so the comparison of the keys fails with its path.
    const translated = flat(files[path.replace('/en/', `/${language}/`)] ?? {});
    expect(Object.keys(translated).sort(), path).toEqual(Object.keys(english).sort());
    for (const [key, text] of Object.entries(translated)) {
      const where = `${language} ${path} ${key}`;
      expect(placeholders(text), where).toEqual(placeholders(english[key]!));
      expect(filledIn(text), where).toBe(asWritten(text));
    }
  }
});

test.each(languages)(
  'in %s, a user who puts a tool into a laser is told to take its key out first',
  (language) => {
    const textsOf = (file: string) => flat(files[`/exts/laser/messages/${language}/${file}.json`]!);
    const ownWords = textsOf('calibration')['t7k_app.back_device_disable'];
    expect(ownWords).toBe(textsOf('other-models')['device.lr320.red_blue_text.calibration_5_1']);
  },
);

test.each(languages)('calendars and buttons of the component kit speak %s, too', (language) => {
  // The array makes the code a single key; a plain string would be read as a path.
  expect(kitLocalePacks).toHaveProperty([mapToFullLanguageCode(language)]);
});

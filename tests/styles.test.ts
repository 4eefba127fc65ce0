/*
 * Compares the style variables that the sources read with those they set, by searching the text of
 * all their css, vue and ts files.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

const sources = ['canvas', 'ext-framework', 'exts', 'main', 'ui'].flatMap((folder) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.(css|vue|ts)$/.test(file))
    .map((file) => readFileSync(`${folder}/${file}`, 'utf8')),
);
/** The names that the pattern finds. One that ends with a dash is the beginning of several. */
const namesBy = (pattern: RegExp) =>
  new Set(sources.flatMap((source) => [...source.matchAll(pattern)].map(([, name]) => name!)));

test('styles read only variables that there are: a browser silently ignores a misspelt one', () => {
  // Finds names before a colon or an equals sign, and quoted ones before a comma. Of `--row-${n}`:
  // it keeps --row-, which then covers --row-3.
  const written = [...namesBy(/(--[\w-]+)(?:\$\{[^`]*\}`)?(?:['"`\]]*\s*[:=]|',)/g)];
  const isWritten = (name: string) =>
    written.some((known) => (known.endsWith('-') ? name.startsWith(known) : name === known));
  // Only reads without a fallback are found, as the bracket must close right after the name.
  const read = [...namesBy(/var\((--[\w-]+)\)/g)];
  expect(read.filter((name) => !isWritten(name))).toEqual([]);
});

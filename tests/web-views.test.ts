/*
 * Searches the sources of seven folders for functions and syntax that older web views lack, and
 * fails with the paths of the files that hold any.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

test('nothing that runs on phones uses functions, patterns and units that iOS 15.4 or Chromium 100 lacks', () => {
  // Without the g flag, test() starts at the beginning of each file's text.
  const missing = /\.(toSorted|toReversed|toSpliced)\(|\.with\([\w.-]+, |\(\?<[=!]|\ddvh\b/;
  const found = ['common', 'ui', 'canvas', 'gcode', 'ext-framework', 'exts', 'main'].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((file) => /\.(ts|vue|css)$/.test(file) && !file.endsWith('.test.ts'))
      .map((file) => `${folder}/${file}`)
      .filter((file) => missing.test(readFileSync(file, 'utf8'))),
  );
  expect(found).toEqual([]);
});

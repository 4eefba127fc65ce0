import { expect, test } from 'vitest';
import { isCutShort } from './machine-document';

const whole = JSON.stringify({ name: 'a "{" in \\', heads: [{ x: 1 }, { x: 2 }] }, null, 2);

test('a document counts as cut off wherever it ends too early, and only then', async () => {
  const isCut = (text: string) => isCutShort(new Blob([text]));
  for (let end = 0; end < whole.length; end++) {
    expect(await isCut(whole.slice(0, end)), whole.slice(0, end)).toBe(true);
    expect(await isCut(whole.slice(0, end).padEnd(whole.length, '\0'))).toBe(true);
  }
  // A document that can't be read for another reason must not be replaced by the default one.
  for (const text of [whole, `\uFEFF${whole}\r\n`, `${whole}\0`, `${whole} #5f3a`, '[{', 'null', 'sealed:x{'])
    expect(await isCut(text), text).toBe(false);
});

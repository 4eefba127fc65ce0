/*
 * Covers how a file's kind and name are found, and how a text becomes the modules and path of a QR
 * code.
 */
import { expect, test } from 'vitest';
import { kindOf, nameOf } from './media-file/media-file';
import { qrSymbol, symbolPath } from './qr-code/qr-symbol';

// Each row has a trap, such as an image ending in a video's query, or a name that is empty but
// given.
test.each([
  [{ url: 'https://a.test/x/clip.MP4?token=a.png' }, 'video', 'clip.MP4'],
  [{ url: 'data:image/png;base64,AAAA', name: 'a' }, 'image', 'a'],
  [{ url: 'data:image/svg+xml,%3Csvg/%3E' }, 'image', ''],
  [{ url: 'https://a.test/manual.pdf#page=2' }, 'file', 'manual.pdf'],
  [{ file: new File([], 'photo', { type: 'image/heic' }) }, 'image', 'photo'],
  [{ url: 'blob:4711', isVideo: true, name: '' }, 'video', ''],
])('%o', (item, kind, name) => {
  expect([kindOf(item), nameOf(item)]).toEqual([kind, name]);
});

test('a symbol is drawn from its dark modules', () => {
  const symbol = qrSymbol('-', 'M');
  expect(symbol.count).toBe(21);
  // The smallest symbol has 21 modules on each side.
  const side = 72 / 21;
  expect(symbolPath(symbol, 72)).toMatch(`M0,0h${side}v${side}h-${side}zM${side},0h`);
  // Three corners have the finder pattern. The fourth one is used for data.
  const isDark = (column: number, row: number) =>
    symbol.dark.some((module) => module.column === column && module.row === row);
  // Column 17 is the centre of the right pattern, and (1, 1) lies in its light ring.
  expect([isDark(3, 3), isDark(17, 3), isDark(3, 17), isDark(1, 1)]).toEqual([true, true, true, false]);
});

test('an unknown level and too long a text fail', () => {
  expect(() => qrSymbol('a', 'X')).toThrow(RangeError);
  // No symbol holds more than 2953 bytes, even at level L.
  expect(() => qrSymbol('a'.repeat(3000), 'H')).toThrow();
});

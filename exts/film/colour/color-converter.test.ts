/*
 * Runs the converter with the real engine and profile, first for CMYK and then for RGB samples,
 * and checks the reduction to bytes separately.
 */
import { expect, test } from 'vitest';
import { ColorConverter, toBytes } from './color-converter';

test('print images are shown in the colours of a screen', async () => {
  const converter = new ColorConverter();
  // Four zeros mean no ink, which is the white of the paper.
  const white = new Uint8Array(4);
  expect(() => converter.convertProfile2sRGBICC(white, 1, 1, 4, undefined, 'cmyk')).toThrow('未初始化');
  await converter.initialize();
  expect([...converter.convertProfile2sRGBICC(white, 1, 1, 4, undefined, 'cmyk')]).toEqual([255, 255, 255]);
  const [red, green, blue] = converter.convertProfile2sRGBICC(
    Uint8Array.of(255, 0, 0, 0),
    ...([1, 1, 4, undefined, 'cmyk'] as const),
  );
  // Pure cyan is checked only by the order of its channels, as the exact bytes depend on the
  // profile.
  expect(blue! > green! && green! > red!).toBe(true);
  const translucent = Uint8Array.of(10, 200, 30, 128, 255, 255, 255, 0);
  expect([...converter.convertProfile2sRGBICC(translucent, 2, 1, 4)]).toEqual([10, 200, 30, 255, 255, 255]);
});

test('16 bits a sample become 8', () => {
  // 32768 / 65535 × 255 is about 127.5 and rounds up to 128; the sample 128 gives about 0.498 and
  // rounds down to 0.
  expect([...toBytes(Uint16Array.of(65_535, 32_768, 257, 128))]).toEqual([255, 128, 1, 0]);
});

/*
 * Checks the colour, palette, contrast and radius helpers on which the theme is built. The cases
 * are independent and call the helpers directly, without a page.
 */
import { expect, it } from 'vitest';
import { hexToHsv, hsvToHex } from './color';
import { ContrastUtil } from './contrast-util';
import { generateDarkPalette, generateLightPalette } from './palette';
import { buildRadiusVars } from './radius';

// Compares exact strings, so the colours are written in upper case, as `hsvToHex` returns them.
// White, black and their lack of a hue are the edge cases.
it.each(['#0050F4', '#FF4F00', '#123456', '#FFFFFF', '#000000'])('keeps %s through HSV and back', (color) => {
  expect(hsvToHex(hexToHsv(color))).toBe(color);
});

it.each(['#0050f4', '#ff4f00', '#2e9d5b'])('makes ten ordered shades around %s', (color) => {
  const brightness = (hex: string) => {
    const { r, g, b } = ContrastUtil.hexToRgb(hex)!;
    return ContrastUtil.getRelativeLuminance(r, g, b);
  };
  const light = generateLightPalette(color);
  const dark = generateDarkPalette(color);
  // The given colour itself is shade 600, at index 5 of both palettes, and comes back in upper
  // case.
  expect([light.length, dark.length, light[5], dark[5]]).toEqual([
    10,
    10,
    color.toUpperCase(),
    color.toUpperCase(),
  ]);
  // Light shades go from bright to dark, dark ones the other way. `sort` works on a second, fresh
  // array, so the first keeps the order under test; equal neighbours pass.
  expect(light.map(brightness)).toEqual(light.map(brightness).sort((a, b) => b - a));
  expect(dark.map(brightness)).toEqual(dark.map(brightness).sort((a, b) => a - b));
});

it('comes close to the designed blue palette', () => {
  const designed = ['#E6ECFA', '#C1D2F4', '#9FBBF4', '#759FF4', '#3B77F4'];
  generateLightPalette('#0050f4')
    .slice(0, 5)
    .forEach((shade, index) => {
      const made = ContrastUtil.hexToRgb(shade)!;
      const wanted = ContrastUtil.hexToRgb(designed[index]!)!;
      for (const channel of ['r', 'g', 'b'] as const) {
        // Each channel may be off by up to 25 of 255.
        expect(Math.abs(made[channel] - wanted[channel])).toBeLessThan(26);
      }
    });
});

it('chooses readable text', () => {
  expect(ContrastUtil.getContrastInfo('#0050F4')).toMatchObject({
    ratio: expect.closeTo(6.08, 1),
    level: '良好 (AA)',
    textColor: '#fcfcfc',
  });
  expect(['#FF4F00', '#fff'].map(ContrastUtil.getTextColor)).toEqual(['#202020', '#202020']);
  // The short form #fff yields no contrast info, though `getTextColor` still answers it with the
  // dark text.
  expect(ContrastUtil.getContrastInfo('#fff')).toBeUndefined();
});

it('scales the corner radii', () => {
  expect(buildRadiusVars(8)).toMatchObject({
    buttonBorderRadiusTiny: '0.35rem',
    buttonBorderRadiusLarge: '0.55rem',
    selectRadius: '0.275rem',
    inputBorderRadiusLarge: '0.325rem',
    tabSegmentActiveBorderRadiusSmall: '0.275rem',
    tagRadiusMedium: '0.225rem',
    dialogRadius: '0.5rem',
  });
  // A radius above 24 counts as 24.
  expect(buildRadiusVars(30)).toEqual(buildRadiusVars(24));
  expect(new Set(Object.values(buildRadiusVars(0)))).toEqual(new Set(['0rem']));
});

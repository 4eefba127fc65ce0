/*
 * Checks how a style patch is merged, and how gradients and strokes are turned into numbers for a
 * canvas. The tests share one style and one stop, so a merge that wrote into its input would also
 * disturb the tests after it. The geometry functions get plain boxes and stops, and their results
 * are compared as numbers, so no real canvas is needed.
 */
import { expect, test } from 'vitest';
import type { DisplayStyle, GradientStop } from '../vocab/display-style';
import { isPaintVisible, mergeDisplayStyle } from './display-style';
import {
  addSpacedColorStops,
  colorWithAlpha,
  gradientTextureScale,
  strokeReach,
  toCanvasLinearGradient,
  toCanvasRadialGradient,
} from './gradient-geometry';

const style: DisplayStyle = {
  fill: { paintType: 'color', visible: true, color: 0xff0000, alpha: 0.5 },
  refId: 'x',
};
const stop = { offset: 0.5, color: 0, alpha: 1 };

test('a style patch merges, and leaves the old style as it was', () => {
  const before = structuredClone(style);
  const merged = mergeDisplayStyle(style, { fill: { color: 0x00ff00 } });
  // A patch that changes something also removes the refId. With the same colour as before it
  // stays, and an empty patch returns the very same object.
  expect(merged).toEqual({ fill: { ...style.fill, color: 0x00ff00 } });
  expect(style).toEqual(before);
  expect(mergeDisplayStyle(style, { fill: { color: 0xff0000 } })!.refId).toBe('x');
  expect(mergeDisplayStyle(style, {})).toBe(style);
});

test("a replacing patch drops what it doesn't name", () => {
  const stroke = { visible: true };
  const merged = mergeDisplayStyle(style, { stroke, _setStyleMode: 'replace' });
  // The fill is gone, and the new stroke gets colour 0 and alpha 1, which the patch left open.
  expect(merged).toEqual({ stroke: { visible: true, color: 0, alpha: 1 }, _setStyleMode: 'replace' });
});

test('gradients lose stops that cannot be drawn, and without any they are colours', () => {
  const bad = { ...stop, color: 'red' } as unknown as GradientStop;
  const withStops = (stops: GradientStop[]) =>
    mergeDisplayStyle(style, { fill: { paintType: 'gradient', gradient: { stops } } })!.fill!;
  expect(withStops([stop, bad]).gradient!.stops).toEqual([stop]);
  // With no usable stop left, the paint falls back to the colour and alpha of the old fill.
  expect(withStops([bad])).toMatchObject({ paintType: 'color', color: 0xff0000, alpha: 0.5 });
  expect(isPaintVisible(withStops([{ ...stop, alpha: 0 }]))).toBe(false);
});

test('the picture of a gradient is as fine as its box needs', () => {
  const scale = (width: number, height: number) => gradientTextureScale({ width, height });
  expect(scale(100, 50)).toBeCloseTo(5.12);
  expect(scale(2000, 500)).toBeCloseTo(0.0512);
  expect(scale(500, 300)).toBe(1);
  // A tiny height must not ask for a picture that is kilometres long.
  expect(scale(300, 0.001) * 300).toBeLessThanOrEqual(2048);
});

test('the axis of a linear gradient follows the shape of the box', () => {
  const box = { width: 200, height: 100 };
  const stops = [stop];
  expect(toCanvasLinearGradient({ stops }, box)).toMatchObject({ x1: 0, y1: 50, x2: 200, y2: 50 });
  const { x1, y1, x2, y2 } = toCanvasLinearGradient({ stops, angle: 45 }, box);
  // The axis is at right angles to the box's other diagonal: atan(200 / 100) is 63.43 degrees, not
  // 45.
  expect((Math.atan2(y2 - y1, x2 - x1) * 180) / Math.PI).toBeCloseTo(63.43, 2);
});

test('a radial gradient lies in the box and turns about its middle', () => {
  const box = { width: 100, height: 50 };
  // Applies a matrix in canvas order: a, b, c, d, e, f.
  const at = (matrix: number[], x: number, y: number) => [
    matrix[0]! * x + matrix[2]! * y + matrix[4]!,
    matrix[1]! * x + matrix[3]! * y + matrix[5]!,
  ];
  const { matrix } = toCanvasRadialGradient({ stops: [stop], angle: 90 }, 2, box);
  const [x, y] = at(matrix, 1, 0.5);
  expect(x).toBeCloseTo(100);
  expect(y).toBeCloseTo(150);
});

test('colour stops that lie too near are moved apart', () => {
  const added: [number, string][] = [];
  const gradient = { addColorStop: (offset: number, color: string) => added.push([offset, color]) };
  addSpacedColorStops(gradient, [stop, { ...stop, alpha: 0.5 }], { width: 100, height: 20 });
  // Both stops were at 0.5. The first gives way to 0.45, so their order is kept.
  expect(added).toEqual([
    [0.45, '#000000ff'],
    [0.5, '#00000080'],
  ]);
  expect(colorWithAlpha(0xff, 2)).toBe('#0000ffff');
});

test('a stroke reaches as far as its longest miter', () => {
  const stroke = { width: 1, miterLimit: 4, alignment: 0.5 } as Parameters<typeof strokeReach>[0];
  // Half the width times the miter limit is 2 points, or 2 * 25.4 / 72 = 0.7056 mm.
  expect(strokeReach(stroke)).toBeCloseTo(0.7056, 4);
});

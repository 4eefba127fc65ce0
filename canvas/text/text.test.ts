/*
 * Checks font names, the conversion of older text records, and the layout of straight and curved
 * texts with sampleFontData. Two of the layout tests place plain objects with
 * updateGlyphPositions, then compare them with the metrics of measureTextJSON or with copies bent
 * by updateTextCurveEffect.
 */
import { describe, expect, it } from 'vitest';
import { applyMatrix } from '../geometry/matrix';
import { updateTextCurveEffect } from './curve';
import { converStyleToSubFamily, splitFontFamily } from './font-names';
import { measureTextJSON } from './metrics';
import { updateGlyphPositions } from './placement';
import { sampleFontData } from './sample-font';
import { adaptMText } from './text-records';

const style = { letterSpacing: 0, leading: 0, align: 'left', curveX: 56, curveY: 0 };
/**
 * Makes a new object for each place, as the layout functions write into them. One shared object
 * would end up with the last position.
 */
const glyphs = (count: number) => Array.from({ length: count }, () => ({ x: 0, y: 0, rotation: 0 }));

// A weight word at the start, as in 'Black Ops One', stays in the family. The empty subfamily of
// plain 'Lato' lets adaptMText fall back to weight and style.
describe('the name of a font', () => {
  it.each([
    ['Lato Bold Italic', 'Lato', 'Bold Italic'],
    ['Lato', 'Lato', ''],
    ['Noto Sans Thin', 'Noto Sans', 'Thin'],
    ['Black Ops One', 'Black Ops One', ''],
  ])('%s', (name, fontFamily, fontSubfamily) => {
    expect(splitFontFamily(name)).toEqual({ fontFamily, fontSubfamily });
  });

  it('follows weight and style', () => {
    expect(converStyleToSubFamily(700, 'italic')).toBe('Bold Italic');
    expect(converStyleToSubFamily(400, 'normal')).toBe('Regular');
  });
});

// Of the height of 10, the signs keep 0.8, which is 8. The other 2 move y from 7 to 9, and at
// angle 0 x stays.
it('takes over a text of an older design where it stood', () => {
  const old = { type: 'TEXT', text: 'A\nB', x: 5, y: 7, height: 10, angle: 0, scale: { x: 2, y: 1 } };
  const adapted = adaptMText({ ...old, style: { lineSize: 3, fontFamily: 'Lato Bold' } });
  expect(adapted).toMatchObject({ x: 5, y: 9, height: 8 });
  expect(adapted.style).toMatchObject({ fontFamily: 'Lato', fontSubfamily: 'Bold', letterSpacing: 0 });
  // A height of 8 mm over two lines is 4 mm each, and 4 / 25.4 * 72 is about 11.34 points.
  expect(adapted.style!.fontSize).toBeCloseTo(11.34, 2);
  // The size at which it is shown: signs of 4 mm, stretched to twice their width.
  expect(adapted.scale!.y * 25.4).toBeCloseTo(4);
  expect(adapted.scale!.x * 25.4).toBeCloseTo(8);
  // isTextNeededAdapt looks for this field, so a record that kept it would be adapted again.
  expect(adapted.style).not.toHaveProperty('lineSize');
});

describe('a straight text', () => {
  const { H, E, L } = sampleFontData.glyphData;

  it('gives no room to a sign without an outline, where it is drawn as where it is measured', () => {
    const placed = glyphs(3);
    const spaced = { ...style, letterSpacing: 1, align: 'right' };
    updateGlyphPositions(placed, ['H?E', 'L'], sampleFontData, spaced);
    // A letterSpacing of 1 is a tenth of 25.4 mm, so 2.54. It counts once, as '?' adds no gap and
    // the one after E is removed.
    const width = H.advanceWidth + 2.54 + E.advanceWidth;
    expect(placed.map(({ x }) => x)).toEqual([
      0,
      expect.closeTo(H.advanceWidth + 2.54),
      expect.closeTo(width - L.advanceWidth),
    ]);

    const metrics = measureTextJSON('H?E\r\nL', spaced, sampleFontData, undefined, true)!;
    expect(metrics.advWidth).toBeCloseTo(width);
    const at = (line: number, index: number) =>
      applyMatrix(metrics.lineMetrics[line]!.charMetrics.get(index)!.emBox.matrix!, { x: 0, y: 0 }).x;
    // The L has index 4, not 5, so '\r\n' counts as one sign in the metrics.
    expect([at(0, 0), at(0, 2), at(1, 4)]).toEqual(placed.map(({ x }) => expect.closeTo(x)));
  });

  it('has a place for the caret at the end of every line, also of an empty one', () => {
    const { lineMetrics } = measureTextJSON('HE\n\nL', style, sampleFontData)!;
    // Keys are indexes in the whole text: 2 is the caret after 'HE', 3 the empty line, and 5 the
    // end of the text.
    expect(lineMetrics.map(({ charMetrics }) => [...charMetrics.keys()])).toEqual([[0, 1, 2], [3], [4, 5]]);
    expect(lineMetrics[1]!.height).toBeCloseTo(sampleFontData.fontInfo.capHeight);
  });
});

describe('a curved text', () => {
  it.each([
    ['down', 1],
    ['up', -1],
  ])('bends %s about one centre, and stays at its anchor', (_name, direction) => {
    const lines = ['HHH', 'HHH'];
    const centred = { ...style, align: 'center' };
    const straight = glyphs(6);
    updateGlyphPositions(straight, lines, sampleFontData, centred);
    // Copies, as the curve is written into the glyphs and the straight places are needed for
    // comparison.
    const bent = straight.map((glyph) => ({ ...glyph }));
    const curve = updateTextCurveEffect(bent, { ...centred, curveY: direction * 10 }, lines, sampleFontData);

    // With half a chord of 56 and a rise of 10, the radius is (3136 + 100) / 20 = 161.8, negative
    // when bent up.
    expect(curve.curveRadius).toBeCloseTo((direction * (56 ** 2 + 10 ** 2)) / 20);
    const [first, second] = curve.linePaths!;
    expect(second!.c.y).toBeCloseTo(first!.c.y);
    expect(Math.sign(first!.c.y - curve.curveAnchor.y)).toBe(direction);
    for (const middle of [1, 4]) {
      expect(bent[middle]!.rotation).toBeCloseTo(0);
      expect(bent[middle]!.x).toBeCloseTo(straight[middle]!.x);
      expect(bent[middle]!.y).toBeCloseTo(straight[middle]!.y);
    }
    expect(Math.sign(bent[2]!.rotation)).toBe(direction);
    expect(bent[0]!.rotation).toBeCloseTo(-bent[2]!.rotation);
  });
});

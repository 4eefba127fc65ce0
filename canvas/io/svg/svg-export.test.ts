/*
 * Checks the export to SVG at two levels. The writer, the frame computation and the CSS filter are
 * called directly with plain values. The tests for print and laser views instead load records into
 * a canvas driver of their own, export them and search the resulting text with patterns, so they
 * depend on the attributes' exact order and spelling.
 */
import { expect, test } from 'vitest';
import { CanvasDriver } from '../../testing/driver';
import { harmlessCss } from './harmless-css';
import { computeSvgFrame } from './svg-frame';
import { renderSvgDocument, serializeSvgNode } from './svg-writer';

// Null, undefined and the empty string leave an attribute out, while `false` and 0 are written, so
// a check for truthiness in the writer would fail here.
test('elements are written whole, and values cannot break out of them', () => {
  const attrs = { a: null, b: undefined, c: '', d: false, e: 0, f: '"><script>&' };
  expect(serializeSvgNode({ tag: 'g', attrs, children: [{ tag: 'path' }, 'text'] })).toBe(
    '<g d="false" e="0" f="&quot;&gt;&lt;script&gt;&amp;"><path></path>\ntext</g>',
  );
});

test('a document names its size in millimetres, unless a template writes another one', () => {
  const props = { content: 'C', contentWidth: 20, contentHeight: 10, viewBox: [0, 0, 20, 10] };
  const lines = renderSvgDocument(props).split('\n');
  expect(lines[0]).toBe('<?xml version="1.0"?>');
  expect(lines[2]).toMatch(
    / version="1.1" preserveAspectRatio="xMinYMin meet" width="20mm" height="10mm" viewBox="0 0 20 10"><style><\/style>$/,
  );
  expect(lines[3]).toBe('C</svg>');
  // The template overrides only the width it names. The height still comes from the props, with
  // its unit.
  expect(renderSvgDocument(props, (_props, { svg }) => svg({ width: 1 }))).toContain(
    ' width="1" height="10mm"',
  );
});

test.each([
  [{}, { width: 100, height: 50, viewBox: [10, 20, 100, 50], viewScale: 1 }],
  [{ width: 200 }, { width: 200, height: 100, viewBox: [10, 20, 100, 50], viewScale: 2 }],
  [
    { width: 100, height: 100 },
    { width: 100, height: 100, viewBox: [10, -5, 100, 50], viewScale: 1 },
  ],
  [
    { scale: 2, padding: 4 },
    { width: 208, height: 108, viewBox: [8, 18, 104, 54], viewScale: 2 },
  ],
  [{ clipBox: { x: 90, width: 50 } }, { width: 10, height: 50, viewBox: [100, 20, 10, 50], viewScale: 1 }],
])('the frame %j around what is exported', (options, frame) => {
  // In the third case the scale is min(100 / 100, 100 / 50) = 1, which leaves 50 units of spare
  // height. Half of it goes above the content, so y is 20 - 25 = -5. In the last, the clip box
  // starts at 10 + 90 = 100 and is cut at the content's right edge, 110, so 10 remain.
  expect(computeSvgFrame({ x: 10, y: 20, width: 100, height: 50 }, options)).toEqual(frame);
});

const STROKE = { visible: true, width: 1 };

test('strokes have their width in millimetres, and those on one side a mask', () => {
  const driver = new CanvasDriver();
  driver.canvas.updateDisplayConfig({ viewType: 'print' });
  const shape = { type: 'RECT', width: 20, height: 10, scale: { x: 2, y: 2 } };
  driver.load([
    { ...shape, id: 'centred', x: 10, y: 10, stroke: STROKE },
    { ...shape, id: 'outside', x: 50, y: 10, stroke: { ...STROKE, alignment: 1 }, fill: { visible: true } },
  ]);
  const { data, objTypeCounts } = driver.canvas.exportSVG();
  expect(objTypeCounts).toEqual(new Map([['RECT', 2]]));
  // The space at the start of the pattern keeps `data-stroke-width` from matching.
  const strokes = [...data.matchAll(/ stroke-width="([^"]*)"/g)].map(([, width]) => Number(width));
  // A width of 1 is a point, 25.4 / 72 mm, and the shape's scale of 2 doesn't change it. The
  // outside stroke is written twice as wide, as the mask leaves only its outer half.
  expect(strokes).toEqual([25.4 / 72, (2 * 25.4) / 72]);
  expect(data).toContain('data-stroke-width="1" data-stroke-alignment="1"');
  expect(data.match(/<mask id="obj-outside-stroke-mask-outside"/g)).toHaveLength(1);
  // The mask would hide the fill.
  expect(data).toMatch(/<path class="fill-path"[^>]* fill="#000000"><\/path>/);
  driver.destroy();
});

test('the laser view exports layers, and a failing display only loses itself', () => {
  const driver = new CanvasDriver();
  const shape = { type: 'RECT', width: 20, height: 10, layerColor: '#ff0000' };
  const records = ['a', 'b', 'c'].map((id, at) => ({ ...shape, id, x: 30 * at, y: 0, isFill: id === 'b' }));
  driver.load([...records, { ...shape, x: 90, y: 0, layerColor: '' }]);
  // Only this one display gets the failing method, as it is set on the object and not on its
  // class.
  const [broken] = driver.canvas.getViewportDisplayObjects(['c']);
  Object.assign(broken!, {
    getSVGShape() {
      throw new Error('broken');
    },
  });
  const { data } = driver.canvas.exportSVG();
  // Four records are loaded and `c` is lost. The one without a layer colour is still drawn, in
  // black.
  expect(data.match(/<rect/g)).toHaveLength(3);
  expect(data).toContain('stroke="#000000" fill="none"');
  expect(data).toContain('stroke="#ff0000" fill="none" vector-effect="non-scaling-stroke"');
  expect(data).toContain('stroke="none" fill="#ff0000"');
  driver.destroy();
});

// References to ids stay, and other addresses get a `#` in front, so that they point into the
// document itself. Backslashes are dropped, which turns `u\72l`, an escaped `url`, into an unknown
// name.
test.each([
  ['fill:url(#a)', 'fill:url(#a)'],
  ["url( '#a' )", "url( '#a' )"],
  ['url(https://x/#a)', 'url(#https://x/#a)'],
  ['u\\72l("//x")', 'u72l("//x")'],
  ['\\url("//x")', 'url("#//x")'],
  ['@import "//x"', '@none "//x"'],
  ['image-set("//x" 1x)', 'none("//x" 1x)'],
  ['transform:rotate(3deg)', 'transform:rotate(3deg)'],
])('%s becomes harmless', (css, harmless) => expect(harmlessCss(css)).toBe(harmless));

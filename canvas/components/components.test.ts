/*
 * Pins down the arithmetic and edge cases of the component helpers with inputs small enough to
 * work out by hand. Each test builds its own data, and only the placeholder test uses the shared
 * props. The grid test keeps one creator for two calls, so it reads that creator's results before
 * the second call.
 */
import { expect, test } from 'vitest';
import { BatchCreator } from './batch-creator';
import type { ComponentProps } from './component-record';
import { processDisplayReferences } from './display-references';
import { coerceParamsByPropTypes, substituteProps } from './placeholders';
import { findTemplateItemInArray } from './template-items';
import { anchorsInTopBand, anchorsOnRays } from './top-anchors';
import { wrapLayout } from './wrap-layout';

const PROPS: ComponentProps = {
  name: { value: 'A "B"\n\\' },
  size: { value: { width: 30 } },
  on: { value: false, type: 'boolean' },
  count: { value: 3, type: 'number' },
};

test('placeholders become the text of a prop wherever they stand, and nothing without one', () => {
  // `size` has no `height`, and no prop is called `constructor`, so both must leave an empty text.
  const template = [
    { text: '{{ name }}!', style: { label: ['{{size.width}}', '{{size.height}}', '{{constructor}}'] } },
  ];
  expect(substituteProps(template, PROPS)).toEqual([
    { text: 'A "B"\n\\!', style: { label: ['30', '', ''] } },
  ]);
  // The type is looked up by the parameter's name, not by the prop that filled it: `count` becomes
  // 3, but `other` stays "3". The text "false" must become false although it is truthy.
  const params = substituteProps({ on: '{{on}}', count: '{{count}}', other: '{{count}}' }, PROPS);
  expect(coerceParamsByPropTypes(params, PROPS)).toEqual({ on: false, count: 3, other: '3' });
});

test('references name the displays of the template, but no text of the user is one', () => {
  // "$3" reads index 2. "$0" reads index -1, "$9" lies past the end and "$x" gives NaN, so these
  // three become null.
  const params = { displays: ['$1', '$3', '$0', '$9', '$x'], deep: { at: '$2' }, text: '$1' };
  expect(processDisplayReferences(params, ['a', 'b', 'c'])).toEqual({
    displays: ['a', 'c', null, null, null],
    deep: { at: 'b' },
    text: '$1',
  });
});

test('finds items inside of components', () => {
  const inner = { id: 'inner' };
  const items = [
    { id: 'a' },
    { id: 'b', type: 'COMPONENT', template: [{ id: 'c', type: 'COMPONENT', template: [inner] }] },
  ];
  // `toBe` demands the very object from the template, not an equal copy.
  expect(findTemplateItemInArray(items, 'inner')).toBe(inner);
});

test('a grid moves every copy by its cell, and has its labels around it for a single source', () => {
  const creator = new BatchCreator();
  const source = { id: 'source', type: 'RECT', x: 5, y: 6, offsetX: 7, offsetY: 8 };
  const rect = { x: 5, y: 6, width: 10, height: 5 };
  const grid = { colNum: 3, colSpace: 2, rowNum: 2, rowSpace: 1 };
  const axis = (direction: number) => ({ direction, title: 'axis', label: ['1', '2'] });
  const label = {
    fontSizeScale: 0.5,
    subTitleScale: 1,
    coordinateSpace: 1,
    coordinateLabelSpace: 1,
    minFontSize: 1,
    minSubTitleSize: 1,
  };
  const labelled = { ...grid, title: 'title', xCoordinate: axis(1), yCoordinate: axis(0), label };
  const copies = creator.create('createLinerArrays', [source], rect, labelled);
  // Copy 4 is in the second column and second row: it moves by 10 + 2 and 5 + 1, and its origin
  // moves by the same amounts.
  expect(copies[4]![0]).toMatchObject({ x: 17, y: 12, offsetX: 19, offsetY: 14, sourceId: 'source' });
  expect(creator.matrixResult.map(({ length }) => length)).toEqual([3, 3]);
  // Seven texts follow the six copies: two labels and a title for the columns, the same for the
  // rows, then the main title.
  const [column, , columnTitle, , , rowTitle, main] = copies.slice(6).map(([text]) => text!);
  // Below the grid, which ends at 17, the title further down, the main one above.
  expect([column!.y, columnTitle!.y, rowTitle!.angle]).toEqual([18, 21.5, 270]);
  expect(main!.y).toBeLessThan(6);
  expect(creator.descriptionResult).toHaveLength(7);
  expect(creator.create('createLinerArrays', [source, source], rect, labelled)).toHaveLength(6);
});

test('copies around a point keep their angle or turn along, wherever their origin lies', () => {
  // The box of a heart or a pie lies around its origin.
  const source = { id: 'source', x: 9, y: -1, width: 2, height: 2, offsetX: 10, offsetY: 0, angle: 5 };
  // The box's centre is (10, 0), so a quarter turn around (0, 0) brings it to (0, 10).
  const rect = { x: 9, y: -1, width: 2, height: 2 };
  const around = { x: 0, y: 0, copies: 4, start: 0, step: 90 };
  const place = (rotateSelf: boolean) => {
    const [, quarter] = new BatchCreator().create('createRadialArrays', [source], rect, {
      ...around,
      rotateSelf,
    });
    const { x, y, offsetX, offsetY, angle } = quarter![0]!;
    // Rounding removes the noise of sine and cosine, and adding 0 turns -0 into 0, which `toEqual`
    // tells apart.
    return [x, y, offsetX, offsetY, angle].map((value) => Math.round(value! * 1e6) / 1e6 + 0);
  };
  expect(place(false)).toEqual([-1, 9, 0, 10, 5]);
  // Here the corner itself is turned, from (9, -1) to (1, 9), and the angle grows from 5 to 95.
  expect(place(true)).toEqual([1, 9, 0, 10, 95]);
});

test('rows are closed by the item that no longer fits', () => {
  // The second item ends at 90, the third would end at 140. The height counts the spacing after
  // the last row too: 2 * (10 + 10) = 40.
  const items = [40, 40, 40].map((width) => ({ width, height: 10 }));
  expect(wrapLayout(100, 10, items)).toEqual({
    positions: [
      { x: 0, y: 0 },
      { x: 50, y: 0 },
      { x: 0, y: 20 },
    ],
    height: 40,
  });
});

test('anchors for hanging holes lie at the top of each side', () => {
  const bounds = { minX: -10, minY: 0, maxX: 10, maxY: 10 };
  const points = [-4, -3, -2, -1, 1, 2, 3, 4].map((x) => ({ x, y: x % 2 === 0 ? 0.5 : 0 }));
  // Farthest out on the right, but 3 below the top and so outside the band of 1.
  const low = { x: 9, y: 3 };
  const xs = (position: string) => {
    const { leftMinYPoint, rightMinYPoint } = anchorsInTopBand([...points, low], {
      bounds,
      band: 1,
      position,
    });
    return [leftMinYPoint!.x, rightMinYPoint!.x];
  };
  // Each half has four candidates. "center" takes index 2 in both, "third" takes 1 on the left and
  // 2 on the right, and an unknown name falls back to index 0.
  expect([xs('side'), xs('center'), xs('third'), xs('first')]).toEqual([
    [-4, 4],
    [-2, 3],
    [-3, 3],
    [-4, 1],
  ]);
  const roof = [
    { x: -10, y: 10 },
    { x: 0, y: 0 },
    { x: 10, y: 10 },
  ];
  expect(anchorsOnRays(roof, bounds, 45)).toEqual({
    leftMinYPoint: { x: -5, y: expect.closeTo(5) },
    rightMinYPoint: { x: 5, y: expect.closeTo(5) },
  });
});

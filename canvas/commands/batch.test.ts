/*
 * Runs the batch commands against a canvas driver that is loaded afresh for each test with two
 * rectangles, low at order 1 and top at order 2, with low selected. The tests cover copies that
 * are tried out on a temporary layer and then dropped or taken over, wrapping a selection in a
 * component, and adding found shapes. They compare the driver's records before and after, so a
 * leftover display shows up as a difference.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CanvasDriver } from '../testing/driver';

const LAYER = { layerTag: '#000000', layerColor: '#000000' };
const DESIGN = [
  { ...LAYER, id: 'low', type: 'RECT', x: 10, y: 10, width: 10, height: 10, isFill: true, zOrder: 1 },
  { ...LAYER, id: 'top', type: 'RECT', x: 200, y: 200, width: 10, height: 10, zOrder: 2 },
];
/**
 * Six copies of the source, which is 10 wide and high, at a distance of 15: columns at x 10, 25
 * and 40, rows at y 10 and 25.
 */
const GRID = { colNum: 3, colSpace: 5, rowNum: 2, rowSpace: 5 };

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
  driver.load(DESIGN).canvas.selectSpecDisplays(['low']);
});
afterEach(() => driver.destroy());

const shown = () => {
  const { tempLayer } = driver.canvas.viewport;
  return tempLayer.children.length;
};

test('copies are tried out and dropped without a trace', () => {
  const { canvas } = driver;
  const start = driver.records();
  const [source] = canvas.selected;
  canvas.batchCreateOnTemp('createLinerArrays', GRID);
  canvas.batchCreateOnTemp('createLinerArrays', { ...GRID, rowNum: 1 });
  // Three, not nine: the second try replaces the six copies of the first. The source is hidden
  // meanwhile.
  expect([shown(), source!.renderable]).toEqual([3, false]);
  expect(driver.records()).toEqual(start);
  // Without arguments the trial ends and nothing is taken over, so there is nothing to undo
  // either.
  expect(canvas.finishBatchCreate().res).toEqual([]);
  expect([shown(), source!.renderable, canvas.canUndo]).toEqual([0, true, false]);
});

// The six copies get the orders 1 to 6 in place of the source, or 2 to 7 as a group, since only
// top is left below them.
test.each([
  ['in place of the source', false, [1, 2, 3, 4, 5, 6]],
  ['as a group above everything', true, [2, 3, 4, 5, 6, 7]],
])('copies are taken %s, as one step', (_, isGrouped, orders) => {
  const { canvas } = driver;
  const start = driver.records();
  canvas.batchCreateOnTemp('createLinerArrays', GRID);
  const { res, matrixResult } = canvas.finishBatchCreate(false, isGrouped);
  expect(matrixResult).toEqual([res.slice(0, 3).map(({ id }) => id), res.slice(3).map(({ id }) => id)]);
  expect(res.map(({ x, y }) => [x, y])).toContainEqual([40, 25]);
  expect(res.map(({ zOrder }) => zOrder)).toEqual(orders);
  expect(canvas.selected.map(({ id }) => id)).toEqual(res.map(({ id }) => id));
  expect(canvas.getSelectedGroupTags()).toHaveLength(isGrouped ? 1 : 0);
  const end = driver.records();
  canvas.undo();
  expect(driver.records()).toEqual(start);
  expect(canvas.canUndo).toBe(false);
  canvas.redo();
  expect(driver.records()).toEqual(end);
});

test('a selection becomes one component, which lies where its last display was', () => {
  const { canvas } = driver;
  canvas.selectAll();
  canvas.batchComponent({ props: { gap: { value: 5 } }, operations: [] });
  expect(driver.records()).toMatchObject([{ type: 'COMPONENT', props: { gap: { value: 5 } } }]);
  const { x, y, width } = canvas.viewport.getGroupBounds(canvas.selected, true);
  // The first rectangle starts at 10 and the other ends at 210, so the width is 200.
  expect([x, y, width].map(Math.round)).toEqual([10, 10, 200]);
  // Wrapping runs with needRecord false, so the canvas has no step to undo.
  expect(canvas.canUndo).toBe(false);
});

test('a component gets the layer and the place in the stack of what it is made of', () => {
  const { canvas } = driver;
  const layer = { layerTag: '#fe0002', layerColor: '#fe0002' };
  canvas.selectSpecDisplays(['top']);
  canvas.updateSelectedAttributes(layer);
  canvas.batchComponent({ props: {}, operations: [] });
  expect(driver.records()).toMatchObject([{ type: 'RECT' }, { type: 'COMPONENT', ...layer }]);
});

test('shapes that were found in a photo come on top, in their order', () => {
  const { canvas } = driver;
  const [one, other] = DESIGN;
  const found = canvas.addShapeMatchResult([one!, [other!, other!]], true);
  // Orders 1 and 2 are taken, so the first shape gets 3 and the two of the nested list get 4 and
  // 5.
  expect(found.map((records) => records.map(({ zOrder }) => zOrder))).toEqual([[3], [4, 5]]);
  canvas.undo();
  expect(driver.records()).toHaveLength(2);
});

test('a design keeps its order on other pieces and in a component, whatever was selected first', () => {
  const { canvas } = driver;
  canvas.selectAll();
  const records = canvas.getMultiDisplayJSON('selected');
  expect(records.map(({ id }) => id)).toEqual(['top', 'low']);
  const [found] = canvas.addShapeMatchResult([records], true);
  // The results come back in the sequence of the selection, top first, but their orders follow the
  // old stack, with low below top.
  expect(found!.map(({ sourceId, zOrder }) => [sourceId, zOrder])).toEqual([
    ['top', 4],
    ['low', 3],
  ]);
  canvas.batchComponent({ props: {}, operations: [] });
  const component = driver.records().find(({ type }) => type === 'COMPONENT');
  expect(component).toMatchObject({ template: [{ id: 'low' }, { id: 'top' }] });
});

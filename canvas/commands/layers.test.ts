/*
 * Checks the order, groups, visibility, locks and pasting of layers. Most tests load small squares
 * into a canvas through a driver and compare the records it gives back. The order rules are tested
 * on `reorder` alone, with drawings written as short strings. Changes made through
 * `expectUndoable` are also undone and redone, and stay applied afterwards, so later steps of a
 * test build on earlier ones. Two tests guard against slow handling of large designs.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { KCanvas } from '../k-canvas';
import { CanvasDriver } from '../testing/driver';
import type { LayerOrderAction } from '../vocab/tools';
import { type Ordered, reorder } from './layer-order';

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
});
afterEach(() => driver.destroy());

/**
 * One square per letter, numbered from 1, so the first letter lies at the bottom. They are 10 wide
 * and 20 apart, so none overlap.
 */
const squares = (ids: string) =>
  [...ids].map((id, index) => ({
    id,
    type: 'RECT',
    x: 20 * index,
    y: 0,
    width: 10,
    height: 10,
    isFill: true,
    zOrder: index + 1,
    layerTag: '#000000',
    layerColor: '#000000',
  }));

/** The ids from the bottom up. */
const order = () =>
  driver
    .records()
    .map(({ id }) => id)
    .join('');

/**
 * `visible` and `enableTransform` are the combined results, `visibleState` and `lockState` the
 * display's own switches.
 */
const states = () =>
  driver
    .records()
    .map(({ id, visible, visibleState, enableTransform, lockState }) => [
      id,
      { visible, visibleState, enableTransform, lockState },
    ]);

/** After each change, goes back to the first state and forth again. */
function expectUndoable(change: () => void) {
  const { canvas } = driver;
  // Kept as text, so that later changes to the map can't alter the state noted before.
  const groups = () => JSON.stringify(canvas.getGroupMap());
  const before = [driver.records(), groups()];
  change();
  const after = [driver.records(), groups()];
  // A single undo has to bring everything back, so the change must be recorded as one step.
  canvas.undo();
  expect([driver.records(), groups()]).toEqual(before);
  canvas.redo();
  expect([driver.records(), groups()]).toEqual(after);
}

/**
 * Selected displays are capitals. Letters in brackets are a group, which is selected as a whole if the brackets are curly.
 */
function arrange(text: string, action: LayerOrderAction) {
  const items: (Ordered & { letter: string })[] = [];
  const wholeGroups: string[] = [];
  let tag = '';
  for (const letter of text) {
    // The tag is made from the number of letters so far, which differs between groups: in
    // `aB[cde]f`, c, d and e get `g-2`. Letters outside brackets get a tag of their own.
    if ('[{'.includes(letter)) tag = `g-${items.length}`;
    if (letter === '{') wholeGroups.push(tag);
    if (']}'.includes(letter)) tag = '';
    if (/\w/.test(letter)) items.push({ letter, groupTag: tag || `own-${letter}`, zOrder: items.length + 1 });
  }
  // Capitals sort before all small letters, so this finds the selected ones.
  const selected = items.filter(({ letter }) => letter < 'a');
  return reorder(items, selected, wholeGroups, action)
    .map(({ letter }) => letter)
    .join('');
}

// A display outside a group passes a whole group in one step, as B passes cde. One inside moves
// only within its group, even with TOP, and stays put at its end. A group in curly brackets moves
// as a block.
test.each([
  ['abCd', 'UP', 'abdC'],
  ['aB[cde]f', 'UP', 'acdeBf'],
  ['aBCd', 'UP', 'adBC'],
  ['abC', 'UP', 'abC'],
  ['[aBc]d', 'UP', 'acBd'],
  ['[abC]d', 'UP', 'abCd'],
  ['{AB}cd', 'UP', 'cABd'],
  ['[abc]Def', 'DOWN', 'Dabcef'],
  ['aBCd', 'DOWN', 'BCad'],
  ['AbCd', 'TOP', 'bdAC'],
  ['[ABcd]e', 'TOP', 'cdABe'],
  ['{AB}cd', 'TOP', 'cdAB'],
  ['abCD', 'END', 'CDab'],
  ['e[abCD]', 'END', 'eCDab'],
] as const)('%s goes %s: %s', (from, action, to) => expect(arrange(from, action)).toBe(to));

test.each(['UP', 'DOWN'] as const)(
  'a large drawing that has nothing to pass is moved %s quickly',
  (action) => {
    // Counts reads of `zOrder` instead of time, so the speed of the machine doesn't matter. The
    // limit allows fewer than 200,000 reads for 2000 displays, where comparing each with each
    // would take millions.
    let looks = 0;
    const place = (zOrder: number) => ({
      groupTag: 'g-map',
      get zOrder() {
        looks++;
        return zOrder;
      },
    });
    const drawing = Array.from({ length: 2000 }, (_, at) => place(at));
    expect(reorder(drawing, drawing, ['g-map'], action)).toEqual(drawing);
    expect(looks / drawing.length).toBeLessThan(100);
  },
);

test('displays are placed below a target and its group, into the group, or on top', () => {
  const { canvas } = driver.load(squares('abcde'));
  canvas.createGroup(['b', 'c']);
  canvas.clearSelected();
  const tagOf = (wanted: string) => driver.records().find(({ id }) => id === wanted)!.groupTag;

  expectUndoable(() => canvas.updateDisplaysZOrderAfterZOrder(['e', 'd'], 'c'));
  expect(order()).toBe('adebc');
  expectUndoable(() => canvas.updateDisplaysZOrderAfterZOrder(['a'], 'c', true));
  expect(order()).toBe('debac');
  expect(tagOf('a')).toBe(tagOf('b'));
  // Without a target, b goes on top and leaves the group.
  expectUndoable(() => canvas.updateDisplaysZOrderAfterZOrder(['b']));
  expect(order()).toBe('deacb');
  expect(tagOf('b')).not.toBe(tagOf('c'));
  const groups = Object.values(canvas.getGroupMap());
  // The order is now d, e, a, c, b. The group holds a and c, and its zOrder is that of c, its
  // upper member, at 4.
  expect(groups).toEqual([expect.objectContaining({ groupTag: tagOf('c'), zOrder: 4 })]);
});

test('a group is hidden and locked as one, and its members keep their own switches', () => {
  const { canvas } = driver.load(squares('abc'));
  const tag = canvas.createGroup(['a', 'b'])!;
  expectUndoable(() => canvas.toggleVisibleState());
  expect(states()).toMatchObject([
    ['a', { visible: false, visibleState: true }],
    ['b', { visible: false, visibleState: true }],
    ['c', { visible: true }],
  ]);
  canvas.selectSpecDisplays(['c']);
  // b is hidden only by its group and its own switch is still on, as is that of c. So both are
  // switched off, and the result is false.
  expect(canvas.toggleVisibleStateByIds(['b', 'c'])).toBe(false);
  expectUndoable(() => canvas.showInvisible());
  expect(states()).toMatchObject([
    ['a', { visible: true }],
    ['b', { visible: true }],
    ['c', { visible: true }],
  ]);
  expectUndoable(() => canvas.editGroupById(tag, { enableTransform: false, groupName: 'Sign' }));
  expect(canvas.getGroupMap()[tag]!.groupName).toBe('Sign');
  // The group's lock stops a from being moved, while its own lock stays off.
  expect(states()[0]).toMatchObject(['a', { enableTransform: false, lockState: false }]);
  expect(canvas.toggleLockStateByIds(['c'])).toBe(true);
});

test.each<[string, (canvas: KCanvas, ids: string[]) => void]>([
  ['locks all groups', (canvas) => canvas.toggleLockState()],
  [
    'turns to another mode',
    (canvas, ids) => canvas.updateMultiDisplayConfig(ids.map((id) => ({ id, config: { isFill: false } }))),
  ],
])('the canvas takes less than two seconds when the user %s of a large design', (_, change) => {
  const ids = Array.from({ length: 4000 }, (_, at) => `id${at}`);
  const [square] = squares('a');
  // Four squares per group make 1000 groups. Selecting them comes before the clock starts, so only
  // the change is timed.
  const { canvas } = driver.load(
    ids.map((id, at) => ({ ...square, id, zOrder: at, groupTag: `g-${Math.floor(at / 4)}` })),
  );
  canvas.selectAll();
  const start = performance.now();
  change(canvas, ids);
  expect(performance.now() - start).toBeLessThan(1500);
});

test('copies lie right above the selection, in its group, or keep a group of their own', () => {
  const { canvas } = driver.load(squares('abc'));
  canvas.createGroup(['a', 'b']);
  const records = canvas.exportSelectedJSON();
  // Read while the group is still selected, as the next line selects b alone.
  const groups = { groupTags: canvas.getSelectedGroupTags(), pasteGroupMap: canvas.getPasteGroupMap() };
  canvas.selectSpecDisplays(['b']);
  expectUndoable(() => canvas.importCopyPasteData(records.slice(0, 1), { autoSelected: false }));
  // The copy of a lies right above b, the selected display. It joins b's group, so there are still
  // just two different tags.
  expect(driver.records().map(({ sourceId, id }) => sourceId ?? id)).toEqual(['a', 'b', 'a', 'c']);
  expect(new Set(driver.records().map(({ groupTag }) => groupTag)).size).toBe(2);

  canvas.clearSelected();
  expectUndoable(() => canvas.importCopyPasteData(records, groups));
  expect(canvas.isSelectGroup()).toBe(true);
  // From the top: the pasted group, c, and the first group, which now also holds the single copy.
  expect(canvas.exportCanvasJSONTree().map(({ type }) => type)).toEqual(['GROUP', 'RECT', 'GROUP']);
  expect(canvas.importCopyPasteData([])).toEqual([]);
});

/*
 * Checks that displays turn into paths, fall apart again, combine by boolean operations and report
 * their outlines, all through the canvas of a fresh driver. The tests start from the same four
 * displays, and some load further ones. Positions are compared as rounded boxes, and history is
 * checked by undoing and redoing a single step. The path kit is loaded once, while fonts and
 * driver are set up and torn down around each test.
 */
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { boolOp } from '../geometry/bool-op';
import { loadPathGeometryKit } from '../kit/path-kit';
import { CanvasDriver } from '../testing/driver';
import { createTestFonts } from '../testing/fonts';
import type { DisplayPatch } from '../vocab/display-json';

const LAYER = { layerTag: '#000000', layerColor: '#000000' };
/**
 * The last spread wins, so a test can override any of the defaults, such as the width.
 */
const rect = (id: string, x: number, zOrder: number, more: DisplayPatch = {}) => ({
  ...LAYER,
  ...{ id, type: 'RECT', x, y: 10, width: 20, height: 20, zOrder },
  ...more,
});
const style = { fontFamily: 'Noto', fontSubfamily: 'Regular', fontSize: 72 };
/**
 * Display a covers x 10 to 30 and b covers 20 to 40, so they overlap by 10, while c stands apart
 * at 100 to 120. Only a is filled, and a and b share a group. Several expected numbers below
 * follow from this layout.
 */
const DESIGN = [
  rect('a', 10, 1, { isFill: true, groupTag: 'g-1' }),
  rect('b', 20, 2, { groupTag: 'g-1' }),
  rect('c', 100, 3),
  { ...LAYER, id: 'text', type: 'TEXT', text: 'A B\u{13000}\nC', style, x: 150, y: 50, angle: 90, zOrder: 4 },
];

let driver: CanvasDriver;
let uninstall: () => void;
// The result is returned, so that Vitest waits for the kit if it loads asynchronously.
beforeAll(() => loadPathGeometryKit());
beforeEach(async () => {
  // Fonts come before the design, because a text without its font has no size yet and its box
  // would be useless.
  const fonts = createTestFonts();
  uninstall = fonts.install();
  await fonts.load('ABC');
  driver = new CanvasDriver();
  driver.canvas.updateDisplayConfig({ groupData: { 'g-1': { groupTag: 'g-1', visible: true } as never } });
  driver.load(DESIGN);
});
afterEach(() => {
  // Reverses the set-up: the canvas goes before the fonts that it uses.
  driver.destroy();
  uninstall();
});

/**
 * Without IDs the box spans all displays of the viewport. Rounding to thousandths keeps
 * floating-point noise out of the exact comparisons.
 */
const box = (ids?: string[]) => {
  const { canvas } = driver;
  const displays = canvas.getViewportDisplayObjects().filter(({ id }) => !ids || ids.includes(id));
  const { x, y, width, height } = canvas.viewport.getGroupBounds(displays, true);
  return [x, y, width, height].map((value) => Math.round(value * 1000) / 1000);
};

/** Undoes and redoes one step. */
function expectOneStep(start: unknown): void {
  // The command under test must be the only entry in the history: if it had recorded two steps,
  // canUndo would still be true after one undo. The canvas is left in the redone state, so a test
  // can go on from there.
  const { canvas } = driver;
  const end = driver.records();
  canvas.undo();
  expect(canvas.canUndo).toBe(false);
  expect(driver.records()).toEqual(start);
  canvas.redo();
  expect(driver.records()).toEqual(end);
}

test('displays become one path with holes, and it falls apart again', () => {
  const { canvas } = driver;
  const start = driver.records();
  // One display isn't enough for a compound path.
  expect(canvas.makeCompoundPath(['a'])).toBeNull();
  const compound = canvas.makeCompoundPath(['c', 'a', 'b'])!;
  const record = { type: 'PATH', isFill: true, fillRule: 'evenodd', isCompoundPath: true, x: 10, y: 10 };
  expect(canvas.getDisplayJSON(compound)).toMatchObject(record);
  // From the left edge of a at 10 to the right edge of c at 120, hence 110 wide.
  expect(box([compound.id])).toEqual([10, 10, 110, 20]);
  expectOneStep(start);
  // The step has been undone and redone, so the path is taken from the restored selection and not
  // from the variable above.
  const parts = canvas.releaseCompoundPath([canvas.selected[0]!]);
  expect(parts.map(({ id }) => box([id])[0])).toEqual([10, 20, 100]);
});

test('a display becomes a path in its group; nothing moves', () => {
  const before = box();
  const start = driver.records();
  const [path] = driver.canvas.toPath(['b'])!;
  // The path keeps the group and the order of b, and names it as its source.
  expect(path).toMatchObject({ type: 'PATH', groupTag: 'g-1', sourceId: 'b', zOrder: 2 });
  expect(box()).toEqual(before);
  expectOneStep(start);
});

test.each([
  ['texts', 'releaseText'],
  ['paths', 'releaseCompoundPath'],
] as const)('a text falls apart into %s, each where its sign was', (_, release) => {
  const { canvas } = driver;
  const before = box(['text']);
  const start = driver.records();
  const parts = canvas[release](['text']);
  // The text has six characters, counting the space, the line break and U+13000, but gives only
  // three parts.
  expect(parts).toHaveLength(3);
  // Taken together, the parts must fill the same box as the whole text, including its turn by 90
  // degrees.
  expect(box(parts.map(({ id }) => id))).toEqual(before);
  expectOneStep(start);
});

test('a text that waits for its font stays when all else becomes paths', () => {
  const { canvas } = driver;
  // No font of this family is loaded, so the text has no outline to convert.
  const waiting = { ...DESIGN[3], id: 'late', style: { ...style, fontFamily: 'Late' } };
  const template = [rect('plate', 0, 1, { isFill: true }), { ...waiting, id: 'part' }];
  canvas.addDisplayToContainerByJSON([waiting, { ...LAYER, id: 'sign', type: 'COMPONENT', template }]);
  // Refusing gives an empty list here, not null.
  expect(canvas.releaseText(['late'])).toEqual([]);
  expect(canvas.releaseCompoundPath(['late'])).toEqual([]);
  // The text isn't part of what this step makes yet.
  const operations = [{ key: 'offset', params: { offset: 1 } }];
  canvas.addDisplayToContainerByJSON([{ ...LAYER, id: 'grown', type: 'COMPONENT', template, operations }]);
  canvas.toPath(['c', 'late', 'sign', 'grown']);
  expect(canvas.explodeComponent({ query: ['sign', 'grown'] })).toEqual([]);
  for (const id of ['late', 'grown']) {
    canvas.selectSpecDisplays(['a', id]);
    // One display that can't be outlined is enough to refuse the operation, although a alone could
    // take part.
    expect(canvas.getBoolEleInfo('union')).toEqual({});
  }
  // The waiting text is left out, and a and b suffice for a compound path.
  expect(canvas.makeCompoundPath(['a', 'b', 'late'])).not.toBeNull();
  // Four displays plus three added ones make seven, and a and b became one, which leaves six. The
  // two paths are c and that compound; both texts and both components are still what they were.
  const types = driver.records().map(({ type }) => type);
  expect(types).toEqual(['COMPONENT', 'PATH', 'PATH', 'TEXT', 'TEXT', 'COMPONENT']);
});

test('a component that shows a picture becomes no path: only the frame of the picture would be left', () => {
  const { canvas } = driver;
  const picture = { type: 'BITMAP', base64: 'data:image/png;base64,AAAA', originWidth: 9, originHeight: 9 };
  canvas.addDisplayToContainerByJSON([{ ...LAYER, id: 'code', type: 'COMPONENT', template: [picture] }]);
  // Null, as opposed to a list, says that nothing was converted.
  expect(canvas.toPath(['code'])).toBeNull();
  canvas.selectSpecDisplays(['a', 'code']);
  expect(canvas.getBoolEleInfo('union')).toEqual({});
});

// The boxes follow from a at 10 to 30 and b at 20 to 40. The union is 30 wide, the overlap starts
// at 20 and is 10 wide, and the difference keeps the left 10 of a. Xor has the box of the union,
// as only the middle is missing. The fill of a survives only in the difference.
test.each([
  ['union', false, [10, 10, 30, 20]],
  ['difference', true, [10, 10, 10, 20]],
  ['intersection', false, [20, 10, 10, 20]],
  ['xor', false, [10, 10, 30, 20]],
] as const)('the %s of two displays takes their place', (op, isFill, expected) => {
  const { canvas } = driver;
  const start = driver.records();
  canvas.selectSpecDisplays(['a', 'b']);
  // The three steps of a caller: collect the info, compute the path from its skiaData, then draw
  // with the same info.
  const info = canvas.getBoolEleInfo(op, undefined, { mode: 'skia' });
  const result = canvas.drawBoolResult(op, boolOp(info.skiaData!).dPath, info)!;
  expect(canvas.getDisplayJSON(result)).toMatchObject({
    isFill,
    zOrder: 1,
    groupTag: 'g-1',
    fillRule: 'evenodd',
  });
  expect(box([result.id])).toEqual(expected);
  expectOneStep(start);
});

test('an empty result leaves nothing', () => {
  // An empty path text stands for displays that don't overlap: a and c are removed, and one undo
  // brings both back.
  driver.canvas.drawBoolResult('intersection', '', { selectedIDs: ['a', 'c'] });
  expect(driver.records().map(({ id }) => id)).toEqual(['b', 'text']);
  driver.canvas.undo();
  expect(driver.records()).toHaveLength(4);
});

test('lines found in the picture of a text lie over it', () => {
  const { canvas } = driver;
  const text = canvas.getViewportDisplayObjects().find(({ id }) => id === 'text')!;
  const { width, height } = text.getLocalBounds();
  // Runs from the top left to the bottom right of the text within its picture: the padding of 10,
  // then the size times the scale of 2. A text 50 wide would end at x 110.
  const path = `M10,10L${10 + 2 * width},${10 + 2 * height}`;
  canvas.addSingleLineTextToVp([{ id: 'text', path, scale: { x: 2, y: 2 }, padding: 10 }]);
  const [line] = canvas.selected;
  expect(line).toMatchObject({ type: 'PATH', sourceId: 'text' });
  expect(box([line!.id])).toEqual(box(['text']));
});

// The first case asks with a single ID and gets a string, the second asks with a list and gets a
// list.
test.each([
  ['a', 'M10,10L30,10L30,30L10,30Z'],
  [['c'], ['M100,10L120,10L120,30L100,30Z']],
])('the way around %s', (query, expected) => {
  const way = driver.canvas.getDisplayBoundsPath(query as string);
  // Strips white space, so that the test fixes the points and not the spacing.
  const plain = (path: string) => path.replace(/\s/g, '');
  expect([way].flat().map(plain)).toEqual([expected].flat());
});

test('a component becomes a path that is filled as its parts were', () => {
  const { canvas } = driver;
  const template = [rect('part', 0, 1, { isFill: true })];
  driver.load([{ ...LAYER, id: 'component', type: 'COMPONENT', template, offsetX: 12, offsetY: 12 }]);
  canvas.selectSpecDisplays(['a', 'component']);
  // Both a and the part are filled, so the union is too. In the earlier union b had no fill, and
  // the result had none.
  expect(canvas.getBoolEleInfo('union', undefined, { mode: 'skia' }).isFill).toBe(true);
  expect(canvas.toPath(['component'])).toMatchObject([{ type: 'PATH', isFill: true }]);
});

test('a plate with a text on it becomes paths of which only the text is filled', () => {
  const { canvas } = driver;
  const text = { ...DESIGN[3], angle: 0, isFill: true };
  // A blank text leaves no path.
  const template = [rect('plate', 0, 1, { width: 60 }), text, { ...text, id: 'blank', text: ' ' }];
  driver.load([{ ...LAYER, id: 'component', type: 'COMPONENT', template, groupTag: 'g-1' }]);
  const paths = canvas.toPath(['component'])!;
  // The plate comes first and stays unfilled, then the filled text. Both name the component as
  // their source and keep its group.
  expect(paths).toMatchObject([
    { isFill: false, groupTag: 'g-1', sourceId: 'component' },
    { isFill: true, groupTag: 'g-1', sourceId: 'component' },
  ]);
});

// A mirrored part runs the other way.
const OVERLAPPING = ['M0,0H30V30H0Z', 'M10,10V40H40V10Z'];
// Contours are counted together with c, which the component doesn't touch. The square with a hole
// has two, which makes three. The overlapping squares merge into one, which makes two by either
// fill rule.
test.each([
  ['the holes in its parts stay open', 'evenodd', ['M0,0H30V30H0ZM10,10H20V20H10Z'], 3],
  ['there are none where its parts overlap', 'nonzero', OVERLAPPING, 2],
  ['there are none by the other fill rule', 'evenodd', OVERLAPPING, 2],
])('in what a component is united to, %s', (_, fillRule, paths, contours) => {
  const { canvas } = driver;
  const template = paths.map((dPath) => ({ type: 'PATH', dPath, fillRule }));
  driver.load([{ ...LAYER, id: 'component', type: 'COMPONENT', template, offsetX: 200, offsetY: 200 }]);
  canvas.selectSpecDisplays(['c', 'component']);
  const { skiaData } = canvas.getBoolEleInfo('union', undefined, { mode: 'skia' });
  expect(canvas.getPathPoints(boolOp(skiaData!).dPath)).toHaveLength(contours);
});

test('a component that shows nothing stays when all others become paths', () => {
  const { canvas } = driver;
  const template = [rect('one', 0, 1, { visible: false, visibleState: false })];
  driver.load([{ ...LAYER, id: 'component', type: 'COMPONENT', template }]);
  // Here c can be converted, so the command has something to do and must pass over the component.
  canvas.toPath(['c', 'component']);
  expect(driver.records()).toContainEqual(expect.objectContaining({ id: 'component' }));
});

test('parts on several layers become paths that stay there', () => {
  const { canvas } = driver;
  const template = [rect('one', 0, 1), rect('other', 50, 2)];
  driver.load([{ ...LAYER, id: 'component', type: 'COMPONENT', template }]);
  const red = { layerTag: '#fe0002', layerColor: '#fe0002' };
  canvas.updateSubEditMode('COMPONENT_EDIT', { target: 'component' });
  // Skips the first entry of the scope, so that only the rest moves to the red layer.
  canvas.selected = canvas.modeManager.curSubEditMode!.selectScope.slice(1) as typeof canvas.selected;
  canvas.updateSelectedAttributes(red);
  canvas.onEsc();
  // One path for each layer, with the unchanged part first.
  expect(canvas.toPath(['component'])).toMatchObject([LAYER, red]);
});

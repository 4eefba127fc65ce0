/*
 * Loads component records and checks the parts that come out of them. Props fill the placeholders
 * in template and operations, the operations then run in order over the template's parts, and the
 * outcome is in resultDisplay, with failures listed in problems. The first tests look at this
 * computation alone, the later ones at how its parts behave on a canvas: undo, saving, layers,
 * hiding, and hosts that change a component or its parts. Path geometry and a test font are loaded
 * once before all tests, while the driver is new for each.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import type { ComponentOperation, ComponentPatch } from '../components/component-record';
import type { KComponent } from '../displays/component/component-display';
import { rectOfDisplays } from '../displays/component/frame';
import { loadPathGeometryKit } from '../kit/path-kit';
import { CanvasDriver } from './driver';
import { createTestFonts } from './fonts';

const fonts = createTestFonts();
/**
 * The offsets count from the component. With the component at 100, 50 this rectangle lies at 110,
 * 70 in the design.
 */
const RECT = { type: 'RECT', id: 'rect', offsetX: 10, offsetY: 20, width: 30, height: 10 };

beforeAll(async () => {
  fonts.install();
  // Both have to be there before the first component is loaded, as its parts are computed during
  // the load. The letters cover the signs of HELLO and Tag.
  await Promise.all([loadPathGeometryKit(), fonts.load('HELO Tag')]);
});

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
});

/** Placed away from the origin, as no result may depend on the place. */
function load(content: Partial<ComponentPatch>) {
  const record = {
    type: 'COMPONENT',
    id: 'component',
    layerTag: '#000000',
    offsetX: 100,
    offsetY: 50,
    ...content,
  };
  driver.load([record]);
  // Takes the first display of the canvas, so this helper is for a driver that has nothing loaded
  // yet.
  return driver.canvas.getViewportDisplayObjects('all')[0] as KComponent;
}

const step = (key: string, params: Record<string, unknown> = {}): ComponentOperation => ({ key, params });

/**
 * Gives x, y, width and height of each part, in order and measured from the component, so the 100,
 * 50 of its place does not appear. Rounding to thousandths removes the noise of floating point but
 * still tells 8.333 from 8.
 */
const boxes = ({ resultDisplay }: KComponent) =>
  resultDisplay.map((display) => {
    const { x, y, width, height } = rectOfDisplays([display]);
    return [x, y, width, height].map((value) => Math.round(value * 1000) / 1000);
  });

test('a changed prop changes template and steps, and undo, redo, saving and loading restore the same', () => {
  // The second column starts at 10 + 30 + 5 = 45. With a width of 5 and three columns, the starts
  // become 10, 20 and 30.
  const component = load({
    props: { width: { value: 30, type: 'number' }, count: { value: 2, type: 'number' } },
    template: [{ ...RECT, width: '{{width}}' }],
    operations: [step('linearArray', { colNum: '{{count}}', rowNum: 1, colSpace: 5 })],
  });
  expect(boxes(component)).toEqual([
    [10, 20, 30, 10],
    [45, 20, 30, 10],
  ]);
  const { canvas } = driver;
  const before = driver.records();
  canvas.selected = [component];
  // The patch has only the values. The type of each prop is not repeated.
  canvas.updateDisplayObjectsAttributes({ props: { width: { value: 5 }, count: { value: 3 } } });
  expect(boxes(component)).toEqual([
    [10, 20, 5, 10],
    [20, 20, 5, 10],
    [30, 20, 5, 10],
  ]);
  const after = driver.records();
  // The record gives the place in the design: 100 + 10 and 50 + 20. Three parts of 5 with two gaps
  // of 5 make the width of 25.
  expect(after[0]).toMatchObject({ x: 110, y: 70, width: 25, height: 10 });
  canvas.undo();
  expect(driver.records()).toEqual(before);
  canvas.redo();
  expect(driver.records()).toEqual(after);

  // Sent through JSON as a saved design would be, which also drops undefined fields. Both sides of
  // the comparison go the same way, so only real differences count.
  const other = new CanvasDriver().load(JSON.parse(JSON.stringify(after)));
  expect(JSON.parse(JSON.stringify(other.records()))).toEqual(JSON.parse(JSON.stringify(after)));
  canvas.removeSelected();
  canvas.undo();
  expect(driver.records()).toEqual(after);
});

test('a step that fails is named, and the next one goes on with what there was', () => {
  // No prop is called corners, so step 0 cannot run. The second step still gets the rectangle from
  // the template and puts a container before it, from 20 - 5 = 15 and with a height of 15.
  const component = load({
    template: [RECT],
    operations: [
      step('star', { count: '{{corners}}', innerScale: 0.5 }),
      step('createBoundingContainer', { padding: { top: 5 } }),
    ],
  });
  expect(component.problems).toEqual([{ step: 0, key: 'star', reason: 'The parameter "count" is missing' }]);
  expect(boxes(component)).toEqual([
    [10, 15, 30, 15],
    [10, 20, 30, 10],
  ]);
  // An unknown key is a problem of its step, not an exception. As this is the only step, the
  // result is empty, not the bare template.
  component.parseJSON({ operations: [step('magic')] });
  expect(component.problems[0]!.reason).toContain('magic');
  expect(component.resultDisplay).toEqual([]);
});

const BOX = { materialThickness: 3, width: 60, depth: 60, height: 60 };

// The arrays would have 1000 x 101 = 101,000 and 100,001 copies. The box has a tab so narrow that
// 60 / 0.0001 = 600,000 of them fit along one edge.
test.each([
  step('linearArray', { colNum: 1000, rowNum: 101 }),
  step('radialArray', { copies: 100_001 }),
  step('boxWithFingerJoints', { ...BOX, tabWidth: 0.0001 }),
])('a step that would make more than a phone can hold fails: $key', (operation) => {
  const { problems } = load({ template: [RECT], operations: [operation] });
  expect(problems).toEqual([expect.objectContaining({ reason: expect.stringContaining('too many parts') })]);
});

/**
 * The boxes are 30 x 10 at 0, 0, then 10 x 10 at 3, 50, then 100 x 50 at 70, 9. In the steps
 * below, $1, $2 and $3 name them by their place in this list, counted from 1.
 */
const ITEMS = [
  { ...RECT, id: 'a', offsetX: 0, offsetY: 0 },
  { ...RECT, id: 'b', offsetX: 3, offsetY: 50, width: 10, selectTempId: 'small' },
  { ...RECT, id: 'c', offsetX: 70, offsetY: 9, width: 100, height: 50 },
];

// In autoLayout the third item is the sheet: 30 + 80 + 10 is wider than 100, so b goes to the next
// row at 9 + 10 + 80 = 99. In the first fitWithinBox, a and b together are 30 x 60 and have to go
// into 100 x 50, so the factor is 50 / 60. That makes a 25 wide and puts b at 70 + 3 x 0.8333 =
// 72.5. With keepContainer, a fits as it is and is centred: 70 + (100 - 30) / 2 = 105.
test.each<[string, Record<string, unknown>, number[][]]>([
  ['select', { shape: 'small' }, [[3, 50, 10, 10]]],
  ['select', { shape: 'none' }, [[0, 0, 30, 10]]],
  [
    'horizontalVertically',
    { displays: ['$1', '$2'], spacing: 4 },
    [
      [0, 0, 30, 10],
      [34, 0, 10, 10],
    ],
  ],
  [
    'arrangeVertically',
    { displays: ['$1', '$2'], spacing: '4' },
    [
      [0, 0, 30, 10],
      [10, 14, 10, 10],
    ],
  ],
  [
    'autoLayout',
    { displays: ['$3', '$1', '$2'], spacing: 80 },
    [
      [70, 9, 30, 10],
      [70, 99, 10, 10],
    ],
  ],
  // Shrinks only what doesn't fit, and holds both together at the corner.
  [
    'fitWithinBox',
    { align: 'left', verticalAlign: 'top' },
    [
      [70, 9, 25, 8.333],
      [72.5, 50.667, 8.333, 8.333],
    ],
  ],
  [
    'fitWithinBox',
    { displays: ['$1', '$3'], keepContainer: true },
    [
      [105, 29, 30, 10],
      [70, 9, 100, 50],
    ],
  ],
  ['bool', { displays: ['$1', '$2'], op: 'union' }, [[0, 0, 30, 60]]],
  [
    'offset',
    { displays: ['$1'], offset: 2, reserveOneSelf: true },
    [
      [-2, -2, 34, 14],
      [0, 0, 30, 10],
    ],
  ],
  [
    'execOptAndReturnInp',
    { displays: ['$1'], key: 'bool', op: 'union' },
    [
      [0, 0, 30, 10],
      [0, 0, 30, 10],
    ],
  ],
  [
    'radialArray',
    { displays: ['$1'], copies: 2, step: 180, rotateSelf: true },
    [
      [0, 0, 30, 10],
      [-30, -10, 30, 10],
    ],
  ],
  ['trapezoid', { height: 2, top: 0.5, bottom: 0.8 }, [[0.1, 0, 0.8, 2]]],
  ['hole', { holeRadius: '0', x: '0', double: true }, [[0, 0, 30, 30]]],
  [
    'genBorderOfOddDisplays',
    { circleRadius: 3 },
    [
      [0, 0, 30, 10],
      [-7, 40, 30, 30],
      [70, 9, 100, 50],
    ],
  ],
])('%s %j', (key, params, expected) => {
  // Numbers given as text, such as a spacing of '4', have to work like numbers: b starts at 10 + 4
  // = 14, centred below a. In the last case only the second item changes; its box grows from 10 to
  // 30 around the same middle, 8, 55.
  expect(boxes(load({ template: ITEMS, operations: [step(key, params)] }))).toEqual(expected);
});

test('a box has its panels side by side, and asks for what it lacks', () => {
  const sizes = { width: 60, depth: 40, height: 30, materialThickness: 3, kerf: 0.1, tabWidth: 10 };
  const component = load({ operations: [step('closedBox', sizes)] });
  expect(component.resultDisplay).toHaveLength(6);
  // A tab width of 0 counts as not given. The step has to say so instead of dividing an edge by
  // it.
  component.parseJSON({ operations: [step('closedBox', { ...sizes, tabWidth: 0 })] });
  expect(component.problems[0]!.reason).toMatch('tab width');
});

/**
 * A component inside of a component. It has no prop called name itself, so the placeholder is
 * filled from the props of the component around it.
 */
const TAG = {
  ...{ type: 'COMPONENT', id: 'tag', offsetX: 5, offsetY: 5 },
  template: [{ type: 'TEXT', id: 'text', text: '{{name}}', style: { fontFamily: 'Noto', isWeld: false } }],
};

test('a name gets a ring above its first sign, and none where a record does not show it', () => {
  const component = load({ props: { name: { value: 'HELLO' } }, template: [TAG] });
  // Measured without rings, to compare with after the step has run.
  const [[, top, width]] = boxes(component) as [[number, number, number]];
  // Only the left ring has show, and as text. The right one lacks it and must not appear.
  const rings = { leftHoleParams: { holeRadius: 5, show: 'true' }, rightHoleParams: { holeRadius: 5 } };
  component.parseJSON({ operations: [step('generateVectorTopHoles', rings)] });
  expect(component.problems).toEqual([]);
  // One path with the text. It extends half a millimetre into the text, and as much outwards.
  const [welded, ...others] = boxes(component);
  expect(others).toEqual([]);
  // A precision of 0 lets the value differ by less than half a millimetre, as the exact outline
  // depends on the signs of the font.
  expect(welded![1]).toBeCloseTo(top - 4.5, 0);
  expect(welded![2]).toBeCloseTo(width + 3, 0);
});

test('a font that loads late completes the component and everything computed from it', async () => {
  const late = { ...TAG.template[0]!, style: { fontFamily: 'Late' }, text: 'Tag' };
  const component = load({ template: [late], operations: [step('createBoundingContainer', { padding: 1 })] });
  // The problem has no step number, since it comes from the template and not from an operation.
  expect(component.problems).toEqual([{ reason: 'The font Late is not there' }]);
  const { width } = rectOfDisplays(component.resultDisplay);
  // Until this call the test fonts hold Late back. The component then completes by itself some
  // time later, hence the polling.
  fonts.letGo();
  await expect.poll(() => component.problems).toEqual([]);
  // The measured box includes the container that the step made, so the step must have run again
  // with the real text.
  expect(rectOfDisplays(component.resultDisplay).width).toBeGreaterThan(width);
});

test('a job waits for the font of a name on a plate', async () => {
  // The shared fonts may have let Late go in an earlier test. A set of its own holds it back
  // again.
  const own = createTestFonts();
  const uninstall = own.install();
  const name = { type: 'TEXT', text: 'Tag', offsetX: 50, offsetY: 20, style: { fontFamily: 'Late' } };
  const component = load({ template: [RECT, name], operations: [step('offset', { offset: 1 })] });
  const read = () => driver.canvas.getCanvasData({ imageData: false });
  // Not awaited here: the job has to be waiting already when the font is let go, and awaiting it
  // first would never end.
  const job = read();
  own.letGo();
  const [{ width } = { width: 0 }] = await job;
  // The rectangle alone would be 30 + 2 x 1 = 32 wide. More than 40 is only possible with the
  // text, which starts at 50.
  expect(width).toBeGreaterThan(RECT.width + 10);
  // This font never arrives. The job has to fail, as a plate without its name would be a wrong
  // product.
  component.parseJSON({ template: [RECT, { ...name, style: { fontFamily: 'Lost' } }] });
  await expect(read()).rejects.toThrow('font');
  uninstall();
});

// The counterpart of the rejected job: a font is only needed where its text would be made. Blank
// and hidden texts leave just the plate, so one entry comes out.
test.each([
  ['an empty text', { text: ' ' }, [step('offset', { offset: 1 })]],
  ['a hidden text', { visible: false }, []],
])('%s with a missing font does not prevent the plate from being made', async (_, own, operations) => {
  const name = { type: 'TEXT', text: 'Tag', offsetX: 50, offsetY: 20, style: { fontFamily: 'Lost' }, ...own };
  load({ template: [RECT, name], operations });
  expect(await driver.canvas.getCanvasData({ imageData: false })).toHaveLength(1);
});

test.each([
  ['in capitals', 'hello'],
  ['with a sign that the font lacks', 'HELLO\u200b'],
])('a saved text %s shows where its font is missing', (_name, text) => {
  const style = { fontFamily: 'Noto', isUppercase: true, isWeld: false };
  load({ template: [{ ...TAG.template[0]!, style, text }] });
  // The font is renamed in the saved text, so the design that is loaded asks for one that is not
  // there. The shape can then only come from what was saved along with it.
  const saved = JSON.stringify(driver.canvas.exportCanvasProjectJSON()).replaceAll('Noto', 'Gone');
  driver = new CanvasDriver();
  driver.canvas.importCanvasProjectJSON(JSON.parse(saved));
  const [component] = driver.canvas.getViewportDisplayObjects('all') as KComponent[];
  expect(component!.problems).toEqual([]);
  // Having no problems is not enough, as an empty part would have none either. The width shows
  // that there are signs.
  expect(rectOfDisplays(component!.resultDisplay).width).toBeGreaterThan(9);
});

test('every change of a part can be undone and redone with its component, and is kept by saving and loading', () => {
  load({ template: [RECT, { ...RECT, id: 'other', offsetX: 60 }] });
  const { canvas } = driver;
  // A part that was wrongly treated as a display of its own would be here, too.
  const design = () => canvas.getMultiDisplayJSON('all', undefined, { scope: 'all', includeChildren: false });
  const states = [design()];
  // Keeps the design after each change. With the one from the start that makes five states for
  // four changes.
  const change = (work: () => void) => {
    work();
    states.push(design());
  };
  const red = { layerTag: '#fe0002', layerColor: '#fe0002' };
  canvas.updateSubEditMode('COMPONENT_EDIT', { target: 'component', willRecord: true });
  const top = canvas.operationStack.top!;
  // The step that opens the editing covers the component and both of its parts.
  expect(top.curIDs!.size).toBe(3);
  const [part] = canvas.modeManager.curSubEditMode!.selectScope as KComponent[];
  canvas.selected = [part!];
  change(() => canvas.updateSelectedAttributes(red));
  change(() => canvas.updateSelectedAttributes({ x: 150 }));
  change(() => canvas.align('alignToTop'));
  change(() => canvas.toggleVisibleState());
  canvas.onEsc();
  const after = driver.records();
  expect(after).toMatchObject([{ childrenJSON: [{ ...red, visible: false }, { layerTag: '#000000' }] }]);
  // Layers are counted by the parts: one is on the new layer, the other still on the old one.
  expect(Object.keys(canvas.getLayerMapData()).sort()).toEqual(['#000000', '#fe0002']);

  // Takes back the leaving of the part editing, which has a step of its own. After it the design
  // is at the last state, so the loop starts with the one before.
  canvas.undo();
  for (const state of states.slice(0, -1).reverse()) {
    canvas.undo();
    expect(design()).toEqual(state);
  }
  while (canvas.canRedo) canvas.redo();
  expect(driver.records()).toEqual(after);

  const loaded = new CanvasDriver();
  loaded.canvas.importCanvasProjectJSON(canvas.exportCanvasProjectJSON());
  expect(loaded.records()).toMatchObject([{ childrenJSON: [{ ...red, visible: false }, {}] }]);
  loaded.destroy();
  // The parts follow when the whole component gets another layer.
  canvas.selectAll();
  canvas.updateSelectedAttributes({ layerTag: '#2366ff', layerColor: '#2366ff' });
  // The old layers are gone from the map only if both parts took the new one, also the part that
  // had a layer of its own.
  expect(Object.keys(canvas.getLayerMapData())).toEqual(['#2366ff']);
});

test.each<Record<string, unknown>>([{ isFill: true }, { stroke: { customZ: 7 } }])(
  'all parts have %o of their component, also when they are made again, until it is undone',
  async (change) => {
    const other = { ...RECT, id: 'other', offsetX: 60 };
    const component = load({
      props: { width: { value: 20 } },
      template: [{ ...RECT, width: '{{width}}' }, other],
    });
    const { canvas } = driver;
    const read = async () =>
      (await canvas.getCanvasData({ imageData: false })) as unknown as Record<string, unknown>[];
    const before = await read();
    canvas.selectAll();
    canvas.updateSelectedAttributes(change);
    expect(await read()).toMatchObject([change, change]);
    // New props make the parts again. What was set on the component has to reach the new parts,
    // too, not just those that were there at the time.
    component.parseJSON({ props: { width: { value: 30 } } });
    expect(await read()).toMatchObject([change, change]);
    // One undo is enough, because calling parseJSON directly adds no step to the history.
    canvas.undo();
    // Only fill and stroke are compared: the width stays at 30, so whole records would differ.
    const look = ({ isFill, stroke }: Record<string, unknown>) => ({ isFill, stroke });
    expect((await read()).map(look)).toEqual(before.map(look));
  },
);

test.each<[string, (canvas: CanvasDriver['canvas'], part: string) => unknown]>([
  [
    'copies',
    ({ batchCreateOnTemp, finishBatchCreate }) => {
      // Both functions were taken off the canvas object and are called without it, so they must
      // not depend on being called as its methods.
      batchCreateOnTemp('createLinerArrays', { colNum: 2, rowNum: 1, colSpace: 1, rowSpace: 1 });
      finishBatchCreate(false);
    },
  ],
  ['paths', (canvas) => canvas.toPath()],
  ['signs', (canvas) => canvas.releaseText()],
  ['a component', (canvas) => canvas.batchComponent({ props: {}, operations: [] })],
  ['what a host removes', (canvas) => canvas.removeElements('selected')],
  [
    'other nodes',
    (canvas, display) => {
      canvas.updateSubEditMode('VECTOR_EDITOR', { display });
      canvas.updateCurEditorPath({ path: 'M0,0L9,0L9,9Z' }, { needRecord: true });
    },
  ],
])('a part is not turned into %s, as the design could not be saved without the part', (_, change) => {
  load({ template: [RECT, { ...TAG.template[0]!, text: 'HELLO', offsetX: 60 }] });
  const { canvas } = driver;
  // Lists the number of saved parts for each display at the top. A part that was lost would change
  // the number, and a display that was made beside the component would lengthen the list.
  const parts = () =>
    (canvas.exportCanvasProjectJSON().displays as ComponentPatch[]).map(
      (record) => record.childrenJSON?.length,
    );
  expect(parts()).toEqual([2]);
  canvas.updateSubEditMode('COMPONENT_EDIT', { target: 'component', willRecord: true });
  const [, text] = canvas.modeManager.curSubEditMode!.selectScope as KComponent[];
  // The text is chosen because each of these changes, releasing signs among them, could apply to
  // it.
  canvas.selected = [text!];
  change(canvas, text!.id);
  canvas.finishCurMode();
  expect(parts()).toEqual([2]);
});

/**
 * The inner component takes its visibility from a prop of the outer one. The placeholder is a text
 * where the type wants a boolean, hence the cast.
 */
const HIDING = {
  props: { isHoled: { value: false, type: 'boolean' } },
  template: [
    RECT,
    {
      type: 'COMPONENT',
      offsetX: 60,
      offsetY: 20,
      visible: '{{isHoled}}' as unknown as boolean,
      template: [{ ...RECT, offsetX: 0, offsetY: 0, isFill: true }],
    },
  ],
};

test.each<[string, (canvas: CanvasDriver['canvas']) => unknown]>([
  ['nothing is done', () => {}],
  ['it becomes paths', (canvas) => canvas.toPath()],
  ['it falls apart', (canvas) => canvas.explodeComponent()],
])('what a prop hides in a component is not made, also when %s', async (_, change) => {
  load(HIDING);
  const { canvas } = driver;
  canvas.selectAll();
  change(canvas);
  const made = await canvas.getCanvasData({ path: true, excludeHidden: true });
  // Only the rectangle at 100 + 10 = 110 is made. The hidden one, at 100 + 60 = 160, must not
  // reappear when paths or single displays replace the component.
  expect(made.map(({ x, width }) => [x, width])).toEqual([[110, 30]]);
});

test('a part that the user has hidden stays hidden with other props', () => {
  load({ props: { width: { value: 30 } }, template: [{ ...RECT, width: '{{width}}' }, ITEMS[2]!] });
  const { canvas } = driver;
  canvas.updateSubEditMode('COMPONENT_EDIT', { target: 'component', willRecord: true });
  const [part] = canvas.modeManager.curSubEditMode!.selectScope as KComponent[];
  canvas.selected = [part!];
  canvas.toggleVisibleState();
  canvas.onEsc();
  // The first rectangle is made again with a width of 9. Its hidden state was set on the part and
  // is not in the template, so it has to be carried over, while the second part stays visible.
  canvas.updateDisplayObjectsAttributes(
    { props: { width: { value: 9 } } },
    { displayObjectsQuery: ['component'] },
  );
  expect(driver.records()).toMatchObject([{ childrenJSON: [{ visible: false }, { visible: true }] }]);
});

test('copies of a component in a component are parts of their own, and stay hidden with other props', async () => {
  const component = load({
    props: { count: { value: 2 } },
    template: [{ type: 'COMPONENT', id: 'inner', offsetX: 0, offsetY: 0, template: [RECT] }],
    operations: [step('linearArray', { colNum: '{{count}}', rowNum: 1 })],
  });
  const { canvas } = driver;
  const made = await canvas.getCanvasData();
  // Copies with the same id could not be told apart when one of them is hidden or changed.
  expect(new Set(made.map(({ id }) => id)).size).toBe(2);
  canvas.toggleVisibleState(component.getFlattenDisplay());
  const displayObjectsQuery = ['component'];
  canvas.updateDisplayObjectsAttributes({ props: { count: { value: 3 } } }, { displayObjectsQuery });
  // Also the third copy, which did not exist when the others were hidden, must not be made.
  expect(await canvas.getCanvasData()).toEqual([]);
});

test('a hidden part takes no room and no taps until it is shown again', () => {
  const isHidden = { visible: false, visibleState: false };
  // One lies inside of the component's visible part, the other one beside it.
  const inside = { ...RECT, isFill: true, ...isHidden };
  const beside = { ...RECT, offsetX: 100, ...isHidden };
  const component = load({ template: [{ ...RECT, offsetX: 0, width: 60, height: 40 }, inside, beside] });
  const { canvas } = driver;
  const state = () => {
    // Cleared first, so that a selection after the tap can only come from the tap. The point 210,
    // 75 lies in the part beside, which spans x 200 to 230; 125, 75 lies in the one inside, at 110
    // to 140.
    canvas.selected = [];
    driver.tap(210, 75);
    return {
      width: Math.round(canvas.viewport.getGroupBounds([component], true).width),
      isInsideHit: canvas.getMinDistElementByPoint({ x: 125, y: 75 }) === component,
      isBesideHit: canvas.selected.length > 0,
    };
  };
  expect(state()).toEqual({ width: 60, isInsideHit: false, isBesideHit: false });
  canvas.updateSubEditMode('COMPONENT_EDIT', { target: 'component' });
  // Leaves out the first part, which is visible already, as toggling would hide it.
  canvas.selected = canvas.modeManager.curSubEditMode!.selectScope.slice(1) as KComponent[];
  canvas.toggleVisibleState();
  canvas.onEsc();
  // The part beside ends at 100 + 30 = 130, and the bounds now reach that far.
  expect(state()).toEqual({ width: 130, isInsideHit: true, isBesideHit: true });
});

test('a part that is switched on under a hidden layer shows with that layer', () => {
  const component = load({ template: [RECT] });
  const { canvas } = driver;
  const showLayer = (visible: boolean) =>
    canvas.updateDisplayObjectsAttributes(
      { layerAttributes: { layerTag: '#000000', visible } },
      { displayObjectsQuery: 'all' },
    );
  showLayer(false);
  // Toggling twice brings the part's own switch back to where it was, now under a hidden layer.
  // Showing the layer must then show the part and its component.
  for (let times = 0; times < 2; times++) canvas.toggleVisibleState(component.getFlattenDisplay());
  showLayer(true);
  expect(driver.records()).toMatchObject([{ visible: true, childrenJSON: [{ visible: true }] }]);
});

test.each<[string, (canvas: CanvasDriver['canvas']) => unknown]>([
  ['that is hidden', (canvas) => canvas.toggleVisibleStateByIds(['component'])],
  [
    'of a hidden group',
    (canvas) => {
      canvas.selectAll();
      canvas.createGroup();
      // There is just one group, so the first key is the right one. Here the component is hidden
      // through its group and not by a change of its own.
      canvas.editGroupById(Object.keys(canvas.getGroupMap())[0]!, { visible: false });
    },
  ],
])('a component %s stays hidden when it falls apart', (_, hide) => {
  load({ template: [RECT] });
  const { canvas } = driver;
  hide(canvas);
  canvas.explodeComponent({ query: ['component'] });
  expect(driver.records()).toMatchObject([{ type: 'RECT', visible: false, visibleState: false }]);
});

test.each<[string, (canvas: CanvasDriver['canvas']) => unknown]>([
  ['removed', (canvas) => canvas.removeElements(['component'], true)],
  ['replaced by paths', (canvas) => canvas.toPath(['component'])],
  ['taken apart', (canvas) => canvas.explodeComponent({ query: ['component'] })],
])('a host may have a component %s whose parts are edited: undo brings both back', (_, change) => {
  load({ template: [RECT] });
  const { canvas } = driver;
  const start = driver.records();
  canvas.updateSubEditMode('COMPONENT_EDIT', { target: 'component', willRecord: true });
  // The editing of the parts is still open. The change has to close it first, as the parts that it
  // works on go away with the component.
  change(canvas);
  expect(canvas.modeManager.curSubEditModeName).toBeUndefined();
  const end = driver.records();
  // Goes through the whole history in both directions, so the steps of opening and closing the
  // editing have to fit together with the change as well.
  while (canvas.canUndo) canvas.undo();
  expect(driver.records()).toEqual(start);
  while (canvas.canRedo) canvas.redo();
  expect(driver.records()).toEqual(end);
});

test('a change of a part is reported to the host as a change of its component', () => {
  const component = load({ template: [RECT] });
  const { canvas } = driver;
  let heard: unknown;
  canvas.on('SELECTED_TRANSFORM_COMMIT', (_payload, { selectedJSON }) => (heard = selectedJSON));
  // The change names the part by its own id. The event has to name the component, whose record is
  // the one that holds the part.
  canvas.updateMultiDisplayConfig([{ id: component.resultDisplay[0]!.id, config: { lockRatio: true } }]);
  expect(heard).toMatchObject([{ id: 'component', type: 'COMPONENT' }]);
});

test('a component may make its parts again while many displays are changed', () => {
  const component = load({ props: { width: { value: 30 } }, template: [{ ...RECT, width: '{{width}}' }] });
  // The id of the part is read before the call. The first entry makes the parts again, so the part
  // behind the second entry may be a different one by the time its turn comes.
  driver.canvas.updateMultiDisplayConfig([
    { id: 'component', config: { props: { width: { value: 5 } } } },
    { id: component.resultDisplay[0]!.id, config: { lockRatio: true } },
  ]);
  expect(boxes(component)).toEqual([[10, 20, 5, 10]]);
});

test('a component without a size that is placed does not take the design away', () => {
  // A blank text has no outline, so the component has neither a width nor a height.
  const blank = load({ template: [{ type: 'TEXT', id: 'blank', text: ' ' }] });
  const { canvas } = driver;
  driver.load([{ ...RECT, x: 10, y: 20 }]);
  canvas.selected = [blank];
  // No finite factor turns a width of zero into 40. An infinite one would spread from here to the
  // common box of the selection and, with the next change, to the rectangle's place.
  canvas.placeDisplay({ width: 40, offsetX: 'center' });
  canvas.selectAll();
  canvas.updateSelectedAttributes({ x: 5, y: 5 });
  for (const { x, y } of driver.records()) expect([x, y].every(Number.isFinite)).toBe(true);
});

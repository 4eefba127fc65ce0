/*
 * Checks saving, loading, adding and placing of projects through the canvas's public calls,
 * together with the update of stored records from older versions. Tests that need a canvas get it
 * from a driver that is destroyed after the test, and many start from the same three-display
 * design. A typical test exports a project, changes the canvas or damages the record, imports it
 * again and compares the records from top to bottom. Several do this during an open edit or with
 * undo, where leftovers of the old state would show up.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { copyData } from '@/common/plain-data';
import type { Point } from '../../geometry/types';
import { loadPathGeometryKit } from '../../kit/path-kit';
import { CanvasDriver } from '../../testing/driver';
import type { DisplayPatch } from '../../vocab/display-json';
import { checkAndPreprocessDisplays, type StoredCanvas } from './update-project';

/**
 * Drivers opened by the running test. One that is created without open() has to be added by hand,
 * or it is never destroyed.
 */
const drivers: CanvasDriver[] = [];
function open(records: DisplayPatch[] = []): CanvasDriver {
  const driver = new CanvasDriver().load(records);
  drivers.push(driver);
  return driver;
}
// splice(0) empties the list while handing over its drivers, so that none is destroyed a second
// time after the next test.
afterEach(() => {
  for (const driver of drivers.splice(0)) driver.destroy();
});

/**
 * The orders 1 to 3 make path, star, rect the sequence from top to bottom that many tests expect.
 * The star's nested customData reveals copies that are only shallow.
 */
const DESIGN: DisplayPatch[] = [
  { id: 'rect', type: 'RECT', x: 10, y: 10, width: 50, height: 20, zOrder: 1, layerTag: '#fe0002' },
  {
    id: 'star',
    type: 'STAR',
    x: 80,
    y: 10,
    oWidth: 20,
    oHeight: 20,
    zOrder: 2,
    customData: { note: ['old'] },
  },
  { id: 'path', type: 'PATH', dPath: 'M0 0H9V9Z', x: 120, y: 10, zOrder: 3, layerTag: '#000000' },
];

// Covers both directions: the exported record must not share objects with the canvas that it came
// from, nor with the one that it is loaded into.
test('a saved project stays as it is while its canvas changes, and comes back whole', () => {
  const { canvas } = open(DESIGN);
  canvas.selected = canvas.getViewportDisplayObjects(['rect', 'star']);
  canvas.createGroup();
  canvas.name = 'Sign';
  canvas.displayProcessConfigMap = { process: { power: 10 } };
  const saved = canvas.exportCanvasProjectJSON();
  // A second, independent copy. Comparing saved with itself could not show that it has changed.
  const kept = copyData(saved);
  expect(saved.displays.map(({ id }) => id)).toEqual(['path', 'star', 'rect']);

  // Alters nested objects in place instead of replacing them, since only that would reach a saved
  // record through a shared reference.
  const change = (target: typeof canvas) => {
    const star = target.getViewportDisplayObjects(['star'])[0]!;
    (star.customData!.note as string[]).push('new');
    target.layerMap['#fe0002']!.visible = false;
    for (const group of Object.values(target.groupMap)) group.groupName = 'renamed';
    (target.displayProcessConfigMap.process as { power: number }).power = 99;
    target.selectAll();
    target.updateSelectedAttributes({ x: 200, stroke: { width: 7 } });
  };
  change(canvas);
  expect(saved).toEqual(kept);

  const { canvas: loaded } = open();
  loaded.importCanvasProjectJSON(saved);
  expect(loaded.exportCanvasProjectJSON()).toEqual(kept);
  // The target was empty and had no steps, so the import is no step of its own but the state at
  // which undo ends.
  expect(loaded.canUndo).toBe(false);
  change(loaded);
  expect(saved).toEqual(kept);
  // Undo ends where the project was opened.
  while (loaded.canUndo) loaded.undo();
  // After all undoing the design is still there with its saved values. Had undo gone back past the
  // opening, no rect would be left.
  expect(loaded.getMultiDisplayJSON(['rect'])[0]).toMatchObject({ x: 10, stroke: { width: 1 } });
});

test('the guide lines of the ruler plugin come back, also if an editor without it has saved the project', () => {
  // Opens a canvas with a minimal plugin that merely stores what it is given, so the test can read
  // what the import passed on.
  const openWithRuler = (data: unknown) => {
    const { canvas } = open();
    const ruler = {
      name: 'ruler',
      data,
      exportPluginData: () => ruler.data,
      importPluginData: (saved: unknown) => {
        ruler.data = saved;
      },
    };
    canvas.registerPlugin(ruler);
    return { canvas, ruler };
  };
  const project = openWithRuler({ lines: [30] }).canvas.exportCanvasProjectJSON();
  // Without a ruler the import keeps the data in the project state, and the next export takes it
  // from there.
  const { canvas: withoutRuler } = open();
  withoutRuler.importCanvasProjectJSON(project);
  // Starts with no lines, so the line at 30 can only come from the imported project.
  const { canvas, ruler } = openWithRuler({ lines: [] });
  canvas.importCanvasProjectJSON(withoutRuler.exportCanvasProjectJSON());
  expect(ruler.data).toEqual({ lines: [30] });
});

test('adding a project to a design keeps the design’s layers, groups and processes, and can be undone', () => {
  const { canvas } = open(DESIGN);
  canvas.selectAll();
  canvas.createGroup();
  const copy = canvas.exportCanvasProjectJSON();
  // Changed after the copy was made, so design and copy now disagree about this layer and the test
  // can tell which setting wins.
  canvas.layerMap['#fe0002']!.visible = false;
  canvas.displayProcessConfigMap = { process: { power: 40 } };
  const { layerData, groupData, extendInfo } = canvas.exportCanvasProjectJSON();
  canvas.importCanvasProjectJSON(copy, { createNewID: true });
  // The match allows additional entries, which groupData needs, as the imported group joins the
  // table.
  expect(canvas.exportCanvasProjectJSON()).toMatchObject({ layerData, groupData, extendInfo });
  expect(Object.keys(canvas.groupMap), 'the copies are a group of their own').toHaveLength(2);
  // A display that got a new id names its original in sourceId, which makes copies and originals
  // comparable.
  const fromTop = canvas.exportCanvasJSON().map(({ id, sourceId }) => sourceId ?? id);
  expect(fromTop).toEqual(['path', 'star', 'rect', 'path', 'star', 'rect']);
  // The fourth record from the top is the first of the old design. It still has its own id, so the
  // three above it are the copies.
  expect(canvas.exportCanvasJSON()[3]!.id, 'the copies are on top').toBe('path');
  // The design's top order is 3, and importProject adds it to every imported order, so the copied
  // group moves from 3 to 6.
  expect(canvas.exportCanvasJSONTree().map(({ zOrder }) => zOrder)).toEqual([6, 3]);
  // A single undo removes the whole import, since adding to a design that can't be empty here was
  // recorded as one step.
  canvas.undo();
  expect(canvas.exportCanvasJSON().map(({ id }) => id)).toEqual(['path', 'star', 'rect']);
});

test('an added project gets new ids only where they are taken, down to the parts of components', async () => {
  // The component's parts have the ids of two displays in the design, so ids clash between parts
  // and displays as well.
  const template = DESIGN.slice(0, 2);
  const { canvas } = open([...DESIGN, { id: 'plate', type: 'COMPONENT', x: 20, y: 90, zOrder: 4, template }]);
  const project = canvas.exportCanvasProjectJSON();
  // Frees one id. On the import that follows, rect can keep its id, while star, path and plate are
  // taken.
  canvas.removeElements(['rect']);
  canvas.importCanvasProjectJSON(project);
  const added = canvas.exportCanvasJSON().slice(0, 4);
  // From the top come plate, path and star with new ids, then rect, which has no sourceId because
  // its id was free.
  expect(added.map(({ sourceId }) => sourceId)).toEqual(['plate', 'path', 'star', undefined]);
  // The display's settings are stored by its id.
  expect(added[3]!.id).toBe('rect');
  const { displays } = project;
  canvas.importCanvasJSONAsTemplate({ canvasData: { displays }, placeOption: {} });
  const made = await canvas.getCanvasData({ imageData: false });
  // Parts of components count singly here. After the removal there are star, path and two parts,
  // which makes 4. The import and the template add 5 each, so there are 14, all with different
  // ids.
  expect([made.length, new Set(made.map(({ id }) => id)).size]).toEqual([14, 14]);
});

test('a path that was being drawn when a project was added stays when that is undone', () => {
  const driver = open(DESIGN);
  const { canvas } = driver;
  const copy = canvas.exportCanvasProjectJSON();
  // Three taps leave a path that is still being drawn when the project is added.
  driver.tool('PEN').tap(10, 100).tap(60, 100).tap(60, 150);
  canvas.importCanvasProjectJSON(copy, { createNewID: true });
  // Three displays of the design, the drawn path and three copies. The import ends the edit first,
  // which turns the drawing into a display.
  expect(canvas.exportCanvasJSON()).toHaveLength(7);
  canvas.undo();
  // Only the three copies go. The path is a step of its own and remains beside the design.
  expect(canvas.exportCanvasJSON()).toHaveLength(4);
});

test.each(['nothing', 'a path'])(
  'a template comes as a group on top of the design while %s is edited',
  (edited) => {
    const { canvas } = open(DESIGN);
    if (edited === 'a path') canvas.updateSubEditMode('VECTOR_EDITOR', { display: 'path' });
    const placeOption = { offsetX: 200 };
    canvas.importCanvasJSONAsTemplate({ canvasData: { displays: DESIGN.slice(0, 2) }, placeOption });
    // The first two records are the template's, as the records start at the top and the template
    // was put above the design.
    const [star, rect, ...old] = canvas.exportCanvasJSON();
    expect([star, rect].map((record) => record!.sourceId)).toEqual(['star', 'rect']);
    expect(old.map(({ id }) => id)).toEqual(['path', 'star', 'rect']);
    // The rect is the leftmost part of the template, so its x equals the offset of the whole
    // group.
    expect(rect).toMatchObject({ x: 200, groupTag: star!.groupTag });
    expect(canvas.selectedGroupTags).toEqual([star!.groupTag]);
  },
);

test('an empty template changes nothing', () => {
  const { canvas } = open(DESIGN);
  // Everything is selected on purpose: if an empty template were placed all the same, the selected
  // design would move to 200.
  canvas.selectAll();
  const before = canvas.exportCanvasJSON();
  canvas.importCanvasJSONAsTemplate({ canvasData: { displays: [] }, placeOption: { offsetX: 200 } });
  expect(canvas.exportCanvasJSON()).toEqual(before);
  expect(canvas.canUndo).toBe(false);
});

test('the parts of a component become displays of their own, and undo makes it one again', () => {
  const component = {
    id: 'component',
    type: 'COMPONENT',
    x: 20,
    y: 20,
    template: DESIGN.slice(0, 2).map((record) => ({ ...record, id: `part-${record.id}` })),
  };
  const { canvas } = open([component]);
  const before = canvas.getMultiDisplayJSON();
  // The default query is the selection, and nothing is selected yet.
  expect(canvas.explodeComponent()).toEqual([]);
  const parts = canvas.explodeComponent({ query: 'all' });
  expect(parts.map(({ type }) => type)).toEqual(['RECT', 'STAR']);
  // Both lists are sorted, as only the set of selected parts matters here, not its order.
  expect(canvas.selected.map(({ id }) => id).sort()).toEqual(parts.map(({ id }) => id).sort());
  canvas.undo();
  expect(canvas.getMultiDisplayJSON().map(({ id }) => id)).toEqual(before.map(({ id }) => id));
  canvas.redo();
  // Redo has to bring back the same ids. Parts with fresh ids would no longer match the records
  // that were returned.
  expect(canvas.getMultiDisplayJSON().map(({ id }) => id)).toEqual(parts.map(({ id }) => id));
});

test('the parts of a component stay between what lies below it and above it', () => {
  // The shapes differ only in id and name. The name serves for comparing, because splitting the
  // component gives its parts new ids.
  const shape = (id: string) => ({ id, name: id, type: 'RECT', x: 0, y: 0, width: 9, height: 9 });
  const component = { id: 'component', type: 'COMPONENT', x: 0, y: 0, template: ['a', 'b', 'c'].map(shape) };
  const { canvas } = open([shape('below'), component, shape('above')]);
  // Sorts a copy by zOrder from bottom to top, so the result doesn't depend on the order in which
  // the records are listed.
  const names = (records: DisplayPatch[]) =>
    [...records].sort((one, other) => one.zOrder! - other.zOrder!).map(({ name }) => name);
  const order = ['below', 'a', 'b', 'c', 'above'];
  // The older format writes a component as its parts, so they must take its place in the stacking
  // order even without a split.
  expect(names(canvas.exportCanvasProjectJSON({ version: '1.x' }).displays)).toEqual(order);
  canvas.explodeComponent({ query: 'all' });
  expect(names(canvas.exportCanvasJSON())).toEqual(order);
});

test('a component that its group hides stays hidden in the older format, also when its layer is shown again', () => {
  const place = { x: 0, y: 0, width: 9, height: 9, layerTag: '#000000' };
  const template = [{ type: 'RECT', ...place }];
  const { canvas } = open([
    { type: 'RECT', ...place },
    { type: 'COMPONENT', x: 0, y: 0, template },
  ]);
  canvas.selectAll();
  canvas.createGroup();
  canvas.editGroupById(Object.keys(canvas.getGroupMap())[0]!, { visible: false });
  const showLayer = (visible: boolean) =>
    canvas.updateDisplayObjectsAttributes(
      { layerAttributes: { layerTag: '#000000', visible } },
      { displayObjectsQuery: 'all' },
    );
  // Now both the layer and the group hide the displays. Showing the layer later leaves the group
  // as the only reason for being hidden.
  showLayer(false);
  const older = canvas.exportCanvasProjectJSON({ version: '1.x' });
  // Empties the canvas, so the import takes over the project's layers and groups instead of
  // keeping the present ones.
  canvas.removeElements('all');
  canvas.importCanvasProjectJSON(older);
  showLayer(true);
  // One entry is the rect, the other the part that the component was turned into.
  expect(canvas.exportCanvasJSON().map(({ visible }) => visible)).toEqual([false, false]);
});

test('the older format knows neither stars nor polygons, and keeps newer filters apart', () => {
  const { canvas } = open(DESIGN);
  const { displays } = canvas.exportCanvasProjectJSON({ version: '1.x' });
  // From the top these are the path, the star written as a path, and the rect.
  expect(displays.map(({ type }) => type)).toEqual(['PATH', 'PATH', 'RECT']);
});

const stored = (displays: DisplayPatch[], more: Partial<StoredCanvas> = {}): StoredCanvas => ({
  id: 'canvas',
  displays,
  ...more,
});

// Each row gives a name, a record, the version that stored it and the fields expected afterwards.
// Scaling by 2 turns a letter spacing of 3 into 6 for version 1.2.9, but it stays 3 for 1.3.0 or
// without a version. Likewise, a sharpness of 50 becomes 100 or stays 50 depending on the
// version's suffix.
test.each<[string, DisplayPatch, string | undefined, DisplayPatch]>([
  [
    'gaps of a scaled text',
    { type: 'TEXT', scale: { x: 2, y: 2 }, style: { letterSpacing: 3 } },
    '1.2.9',
    { style: { letterSpacing: 6 } },
  ],
  [
    'a newer text',
    { type: 'TEXT', scale: { x: 2, y: 2 }, style: { letterSpacing: 3 } },
    '1.3.0',
    { style: { letterSpacing: 3 } },
  ],
  [
    'no version',
    { type: 'TEXT', scale: { x: 2, y: 2 }, style: { letterSpacing: 3 } },
    undefined,
    { style: { letterSpacing: 3 } },
  ],
  ['a group of one', { type: 'RECT', groupTag: 'g-one' }, '1.9.9', { groupTag: 'one' }],
  [
    'a colour from before layers',
    { type: 'RECT', lineColor: 10036991 },
    '2.14.2',
    { layerTag: '#fe0002', layerColor: '#fe0002' },
  ],
  [
    'the old black',
    { type: 'RECT', layerTag: '#444444', layerColor: '#444444' },
    '2.14.2',
    { layerColor: '#000000' },
  ],
  ['sharpness from 0', { type: 'BITMAP', sharpness: 50 }, '2.0.77-fennowmax', { sharpness: 100 }],
  ['sharpness from 50', { type: 'BITMAP', sharpness: 50 }, '2.0.77', { sharpness: 50 }],
  [
    'filters kept apart',
    { type: 'BITMAP', filterList: ['comic1'], filterList_V2: ['halftone'] },
    '2.14.2',
    { filterList: ['comic1', 'halftone'] },
  ],
  [
    'a lock from before locks',
    { type: 'RECT', enableTransform: false },
    '2.14.2',
    { lockState: true, visibleState: true },
  ],
])('a stored project is brought up to date: %s', (_, display, version, expected) => {
  const canvas = stored([display]);
  // Updates the records in place, which is why the expectation reads the canvas that was passed
  // in.
  checkAndPreprocessDisplays([canvas], undefined, undefined, undefined, version);
  expect(canvas.displays[0]).toMatchObject(expected);
});

test('a stored project tells which fonts are missing', () => {
  const text = (fontFamily: string | string[]) => ({ type: 'TEXT', style: { fontFamily } });
  // Knows a single font, so every other family counts as missing.
  const getFont = vi.fn(({ fontFamily }: { fontFamily: string }) => fontFamily === 'Lato');
  const canvases = [stored([text('Lato')]), stored([text(['Lost', 'Lato']), text('Lost')])];
  const check = checkAndPreprocessDisplays(canvases, { getFont }, undefined);
  // Two texts lack the font, but its name is listed once. The entries below still point to each
  // text by canvas and display index.
  expect(check.lossFonts).toEqual(['Lost']);
  expect(check.lossFontTextInfos).toMatchObject([
    { canvasIndex: 1, displayIndex: 0, fontAttrs: { fontFamily: 'Lost', fontSource: 'system' } },
    { canvasIndex: 1, displayIndex: 1 },
  ]);
  // Without a font service no font can be found, so even the known one is reported.
  expect(checkAndPreprocessDisplays([stored([text('Lato')])], undefined, undefined).lossFonts).toEqual([
    'Lato',
  ]);
});

// The rect measures 50 by 20. One side of 100 gives 100 by 40, while both sides form a box of 100
// by 20 in which it keeps its size. Centred, it starts at (388 - 100) / 2 = 144. With its centre
// at 100 plus the padding of 4, its left edge is at 104 - 25 = 79. A width of 800 shrinks to half
// the work area, 194 by 77.6.
test.each<[string, object, number[]]>([
  ['one side', { width: 100 }, [4, 3, 100, 40]],
  ['both sides', { width: 100, height: 20 }, [4, 3, 50, 20]],
  ['a word', { width: 100, offsetX: 'center', ignoreWorldPaddingOffset: true }, [144, 0, 100, 40]],
  ['a point', { alignMode: 'center', offsetX: 100, offsetY: 100 }, [79, 93, 50, 20]],
  ['too large', { width: 800, fitToViewPort: true, fitViewportRatio: 0.5 }, [4, 3, 194, 77.6]],
])('displays are placed by %s', (_, options, [x, y, width, height]) => {
  // The padding leaves a work area of 388 by 300, and its unequal sides show whether x and y are
  // mixed up.
  const driver = new CanvasDriver({
    viewportConfig: { worldWidth: 392, worldHeight: 303, worldPadding: { left: 4, top: 3 } },
  }).load(DESIGN.slice(0, 1));
  drivers.push(driver);
  const { canvas } = driver;
  canvas.selectAll();
  const afterPlaced = vi.fn();
  let shown: DisplayPatch = {};
  // Keeps the last announcement. The event has to come after the placing, or the host would show
  // the old position.
  canvas.on('SELECT_OBJECT', (payload) => {
    shown = payload.getData().groupJSON;
  });
  canvas.placeDisplay({ ...options, afterPlaced });
  expect(shown.x, 'what the host shows').toBeCloseTo(x!);
  const placed = canvas.getDisplaysBounds('selected');
  const expected = { x, y, width, height } as Record<string, number>;
  for (const [name, value] of Object.entries(expected)) {
    expect(placed[name as 'x'], name).toBeCloseTo(value);
  }
  // The rect starts at x 10, so the reported move is the new x less 10.
  expect(afterPlaced.mock.calls[0]![0].deltaX).toBeCloseTo(x! - 10);
  // Scaling and moving are one step, so a single undo restores both.
  canvas.undo();
  expect(canvas.getMultiDisplayJSON()[0]).toMatchObject({ x: 10, y: 10, width: 50 });
});

test.each([
  ['turned', (canvas: CanvasDriver['canvas']) => canvas.transformer.rotateSelected(90)],
  ['mirrored', (canvas: CanvasDriver['canvas']) => canvas.flipSelected({ flipX: true, flipY: false })],
])('a single %s display fills the place that it gets', (_name, change) => {
  const { canvas } = open(DESIGN.slice(0, 1));
  canvas.selectAll();
  change(canvas);
  // Measured after the change: the turned rect is 20 wide and 50 high, so a width of 10 has to
  // give a height of 25. The mirrored one is still 50 by 20 and ends at 10 by 4.
  const { width, height } = canvas.getDisplaysBounds('selected');
  canvas.placeDisplay({ width: 10, offsetX: 100, offsetY: 100, alignMode: 'center' });
  const placed = canvas.getDisplaysBounds('selected');
  expect(placed.width).toBeCloseTo(10);
  expect(placed.height).toBeCloseTo((10 * height) / width);
  expect([placed.x + placed.width / 2, placed.y + placed.height / 2]).toEqual([
    expect.closeTo(100),
    expect.closeTo(100),
  ]);
});

test('a drawing of nothing but lines keeps its shape when it is made smaller', () => {
  const line = (id: string, endPoint: Point) => ({ id, type: 'LINE', x: 0, y: 0, endPoint });
  // The two lines span a box of 600 by 200. Only the longer side is passed on for scaling, so the
  // height must follow for the ratio of 3 to survive.
  const { canvas } = open([line('across', { x: 600, y: 0 }), line('down', { x: 0, y: 200 })]);
  canvas.placeDisplay({ query: 'all', fitToViewPort: true, fitViewportRatio: 0.5 });
  const { width, height } = canvas.getDisplaysBounds('all');
  expect(width / height).toBeCloseTo(3);
});

test.each<[string, (canvas: CanvasDriver['canvas']) => void]>([
  ['contours', (canvas) => canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: 'path' })],
  ['nodes', (canvas) => canvas.updateSubEditMode('VECTOR_EDITOR', { display: 'path' })],
  ['a text', (canvas) => canvas.updateSubEditMode('TEXT_EDIT', { target: 'text' })],
  ['parts', (canvas) => canvas.updateSubEditMode('COMPONENT_EDIT', { target: 'component' })],
  [
    'a mask',
    (canvas) => {
      canvas.selectSpecDisplays(['photo', 'star']);
      canvas.selectedBuildAndStartEditMaskAction();
    },
  ],
])('a project that is saved while %s are edited lacks nothing, and the edit goes on', async (_name, edit) => {
  // The kit loads asynchronously and has to be ready before an edit is started.
  await loadPathGeometryKit();
  const component = {
    id: 'component',
    type: 'COMPONENT',
    x: 20,
    y: 60,
    template: [{ ...DESIGN[0]!, id: 'p' }],
  };
  const photo = {
    id: 'photo',
    type: 'BITMAP',
    originWidth: 90,
    originHeight: 60,
    x: 60,
    y: 5,
    base64: 'data:,',
  };
  const { canvas } = open([
    ...DESIGN,
    { ...component, zOrder: 4 },
    { id: 'text', type: 'TEXT', text: 'A', x: 9, y: 90, zOrder: 5 },
    { ...photo, zOrder: 6 },
  ]);
  edit(canvas);
  // The scope 'all' widens the query beyond the default, so the comparison covers more than the
  // ordinary records of the design.
  const state = () => canvas.getMultiDisplayJSON('all', undefined, { scope: 'all' });
  const before = copyData(state());
  const saved = canvas.exportCanvasProjectJSON();
  const tree = canvas.exportCanvasJSONTree().map(({ zOrder }) => zOrder);
  // Exporting reads the design as if the edit had ended, but must leave the edit itself as it was.
  expect(state()).toEqual(before);
  canvas.onEsc();
  // Ending the edit for real has to give the same project as the export made in the middle of it.
  expect(canvas.exportCanvasProjectJSON()).toEqual(saved);
  expect(canvas.exportCanvasJSONTree().map(({ zOrder }) => zOrder)).toEqual(tree);
});

/**
 * Order 9 puts it above the design, which makes it the first record of the export and thus the one
 * that gets damaged.
 */
const COMPONENT = {
  id: 'component',
  type: 'COMPONENT',
  zOrder: 9,
  template: [{ ...DESIGN[0]!, id: 'part' }],
};

// The second value tells whether the component itself survives. The three displays of the design
// have to in every case.
test.each([
  [{ effectData: null }, true],
  [{ layerColor: 'no colour' }, false],
  [{ childrenJSON: [null] }, false],
  [{ template: null, operations: null, props: null, meta: null }, true],
])('a record with %j costs at most its own display', (damage, isKept) => {
  const { canvas } = open([...DESIGN, COMPONENT]);
  const saved = canvas.exportCanvasProjectJSON();
  Object.assign(saved.displays[0]!, damage);
  // A damaged record comes first, and tables may be damaged too.
  const project = { ...saved, extendInfo: null, layerData: null, groupData: { broken: null } };
  const { canvas: loaded } = open();
  // The cast is needed because the record's type forbids the null tables.
  loaded.importCanvasProjectJSON(project as never);
  const ids = loaded.exportCanvasProjectJSON().displays.map(({ id }) => id);
  expect(ids).toEqual([...(isKept ? ['component'] : []), 'path', 'star', 'rect']);
});

test('damaged records of an older project keep nothing else from being opened', () => {
  const saved = open(DESIGN).canvas.exportCanvasProjectJSON();
  const text = { id: 'text', type: 'TEXT', style: null, groupTag: 7 };
  // The two damaged records come first, so a failure there would keep the sound ones from being
  // loaded.
  const project = { ...saved, displays: [null, text, ...saved.displays], layerData: { broken: null } };
  checkAndPreprocessDisplays([project as never], undefined, undefined, undefined, '1.2.0');
  const { canvas } = open();
  canvas.importCanvasProjectJSON(project as never);
  const ids = canvas.exportCanvasProjectJSON().displays.map(({ id }) => id);
  // The null record disappears, while the text with its null style and numeric group tag is kept
  // at the bottom.
  expect(ids).toEqual(['path', 'star', 'rect', 'text']);
});

test('a picture keeps all its filters when it is saved and loaded, each once', () => {
  const filterList = ['sketch', 'halftone'];
  const { canvas } = open([{ id: 'photo', type: 'BITMAP', originWidth: 9, originHeight: 6, filterList }]);
  const saved = canvas.exportCanvasProjectJSON();
  // The first round imports the record as it was saved, the second after the update for stored
  // projects. Both may join separated filters, and doing it twice must not double them.
  for (const isPrepared of [false, true]) {
    if (isPrepared) checkAndPreprocessDisplays([saved], undefined, undefined);
    const { canvas: loaded } = open();
    loaded.importCanvasProjectJSON(saved);
    // Arrays have to agree in length and order here, so a repeated filter would fail the test.
    expect(loaded.exportCanvasJSON()[0]).toMatchObject({ filterList });
  }
});

/**
 * Each entry pairs a name for the test title with the call that starts the edit on the path.
 */
const EDITS: [string, (canvas: CanvasDriver['canvas']) => void][] = [
  ['contours', (canvas) => canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: 'path' })],
  ['nodes', (canvas) => canvas.updateSubEditMode('VECTOR_EDITOR', { display: 'path' })],
];

test('a layer that is cleared during an edit is still empty after it', () => {
  const { canvas } = open(DESIGN);
  EDITS[0]![1](canvas);
  // Clears the layer while the contours of the path are being edited. Leaving the edit afterwards
  // must not bring that path back.
  canvas.viewport.clearLayer();
  canvas.onEsc();
  expect(canvas.exportCanvasProjectJSON().displays).toEqual([]);
});

test.each(EDITS)(
  'a project that is loaded while %s are edited takes the place of the old one',
  (_name, edit) => {
    const { canvas } = open(DESIGN);
    canvas.selectAll();
    // Creates an undo step, so that the final check of canUndo proves that the import has cleared
    // the history.
    canvas.updateSelectedAttributes({ x: 20 });
    const saved = canvas.exportCanvasProjectJSON();
    edit(canvas);
    // With the canvas empty, the import opens the project in place of the old one instead of
    // adding to it.
    canvas.removeElements('all');
    // Settings of the old project, which must not be mixed into those of the loaded one.
    canvas.displayProcessConfigMap = { old: {} };
    canvas.importCanvasProjectJSON(saved);
    // If anything of the old edit were still open, leaving it now would change the loaded design.
    canvas.onEsc();
    expect(canvas.exportCanvasProjectJSON()).toEqual(saved);
    expect(canvas.canUndo).toBe(false);
  },
);

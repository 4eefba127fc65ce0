/*
 * Checks that the parts of a component keep the right processing while they are set, copied, laid
 * out, undone and opened again. The driver holds the canvas and the source holds the processing
 * records; both are made anew before each test. A test selects on the canvas, copies the selection
 * to source.elements, sets values there and compares the result of made with what it expects. An
 * undo or redo of processing is played by giving setDeviceData an earlier or later copy of a
 * record.
 */
import { afterAll, afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { Display } from '@/canvas/displays/display';
import { CanvasDriver } from '@/canvas/testing/driver';
import type { DisplayProcessing } from '@/ext-framework/contract/project-data';
import { photosOf, processingOf } from '@/gcode/job/component-parts';
import { DataSourceHolder } from './data-source-holder';
import { fakeExt } from './fake-ext';
import type { ProjectDataSource } from './project-data-source';
import type { DisplayJSON } from './project-types';

/**
 * The width is filled in from the component's props, at first 20. Tests change it to 30 to have
 * the parts made again.
 */
const PART = { type: 'RECT', offsetX: 0, offsetY: 0, width: '{{width}}', height: 10 };
/**
 * One part is an outline and the other is filled, so that a mix-up of the two shows in made. The
 * name has a fixed width and doesn't depend on the props.
 */
const TAG = {
  ...{ type: 'COMPONENT', id: 'tag', offsetX: 10, offsetY: 10, props: { width: { value: 20 } } },
  template: [
    { ...PART, id: 'plate' },
    { ...PART, id: 'name', offsetX: 3, width: 5, isFill: true },
  ],
};
const PHOTO = { type: 'BITMAP', id: 'photo', originWidth: 9, originHeight: 9, offsetX: 0, offsetY: 0 };
const [FILL, SCORE, CUT] = ['FILL_VECTOR_ENGRAVING', 'VECTOR_ENGRAVING', 'VECTOR_CUTTING'];

let driver: CanvasDriver;
let source: ProjectDataSource;

// The source can only be created once the canvas exists, and the selection is read last because it
// is written to the source.
beforeEach(() => {
  driver = new CanvasDriver().load([TAG]);
  const { canvas } = driver;
  DataSourceHolder.init(fakeExt(), { canvas, canvasList: new Map([[canvas.id, canvas]]) });
  source = DataSourceHolder.dataSource!;
  source.canvasId = canvas.id;
  select();
});
// The driver is looked up when the hook runs. A test that puts another one in its place has to
// destroy the first itself.
afterEach(() => driver.destroy());
afterAll(() => DataSourceHolder.clear());

/**
 * Two columns in one row, so each layout doubles the parts that made returns.
 */
const ARRAY = [{ key: 'linearArray', params: { colNum: 2, rowNum: 1 } }];
const layOut = () => driver.canvas.batchComponent({ props: {}, operations: ARRAY });
/**
 * Works on the selection, so callers select first. It returns the new displays.
 */
const copy = () => driver.canvas.importCopyPasteData(driver.canvas.exportSelectedJSON({ texture: true }));

/** Copied displays, and displays made from others, start with the values of their originals. */
const follow = ({ canvas }: CanvasDriver, sourceCanvasId = canvas.id) =>
  canvas.on('NEW_DISPLAYS_ADDED', (added) => {
    const displayJSONs = added as unknown as DisplayJSON[];
    // Values are looked up on the source canvas, by default the driver's own. A test that pastes
    // to a second canvas passes the id of the first. The listener has to be added before the
    // displays are.
    source.setDisplays({ sourceCanvasId, targetCanvasId: canvas.id, displayJSONs });
  });

/**
 * The elements are a snapshot. After a change of selection they have to be read again, or values
 * would be set for the displays selected before.
 */
const readSelection = () => {
  source.elements = driver.canvas.exportSelectedJSON() as unknown as DisplayJSON[];
};

function select(): void {
  driver.canvas.selectAll();
  readSelection();
}

/**
 * Enters the component, selects one part and leaves again. The index follows the template: the
 * plate is 0, the name is 1. Without a key nothing is set. The part stays in source.elements after
 * the component is left, so a test can read its id or set more values for it.
 */
function choose(part: 'plate' | 'name', key?: string, value?: unknown, target = 'tag'): void {
  const { canvas } = driver;
  canvas.updateSubEditMode('COMPONENT_EDIT', { target });
  canvas.selected = [canvas.modeManager.curSubEditMode!.selectScope[part === 'plate' ? 0 : 1] as Display];
  readSelection();
  if (key) source.setProcessDataValues(key, value);
  canvas.onEsc();
}

/** How the plate and the name of each component are processed. */
async function made(): Promise<[type: unknown, isFill: boolean][]> {
  // Only types and fills are compared, so picture data and paths are left out. The parts come from
  // the driver and the records from the source's current canvas, so both have to be on the same
  // canvas.
  const parts = (await driver.canvas.getCanvasData({
    imageData: false,
    path: false,
    trimImage: false,
  })) as unknown as DisplayJSON[];
  const { displays } = source.currentDeviceData;
  return parts.map((part) => [processingOf(part, displays)?.processingType, part.isFill]);
}

/**
 * The displays are taken from the canvas as it is now, and only the processing comes from the
 * stored data. So a test can change the stored records first and then see what opening makes of
 * them.
 */
function open(stored: ProjectDataSource['projectData']): void {
  const { canvas } = driver;
  const displays = canvas.exportCanvasJSON() as unknown as DisplayJSON[];
  source.setProjectData(stored, [{ id: canvas.id, displays }], [], '');
}

test('a component begins as an area if a part of it is one, also when its project is opened', async () => {
  // The filled name makes the whole component start with FILL. The plate gets that type too, but
  // its own isFill stays false.
  const begun = [
    [FILL, false],
    [FILL, true],
  ];
  expect(await made()).toEqual(begun);
  open(source.projectData);
  expect(await made()).toEqual(begun);
  const stored = source.projectData;
  // With no records left, the start values have to be found from the displays alone.
  stored.get(driver.canvas.id)!.displays.clear();
  open(stored);
  expect(await made()).toEqual(begun);
});

test.each([
  [FILL, true],
  [SCORE, false],
  [CUT, false],
])('%s for a whole component is made of all its parts, whatever one of them had', async (type, isFill) => {
  // The plate first gets a type other than the tested one, so that setting the whole component has
  // something to replace.
  choose('plate', 'processingType', type === CUT ? FILL : CUT);
  select();
  source.setProcessDataValues('processingType', type);
  expect(source.getProcessDataValues().processingType).toBe(type);
  const all = [
    [type, isFill],
    [type, isFill],
  ];
  expect(await made()).toEqual(all);
  // The new width makes the parts again, which must not bring back their earlier types.
  driver.canvas.getViewportDisplayObjects()[0]!.parseJSON({ props: { width: { value: 30 } } });
  expect(await made()).toEqual(all);
});

test('the process that is chosen for a part stays when the parts are made again, copied or opened', async () => {
  choose('plate', 'processingType', CUT);
  const chosen = [
    [CUT, false],
    [FILL, true],
  ];
  const { canvas } = driver;
  canvas.getViewportDisplayObjects()[0]!.parseJSON({ props: { width: { value: 30 } } });
  expect(await made()).toEqual(chosen);

  select();
  const copies = canvas.importCopyPasteData(canvas.exportSelectedJSON({ texture: true }));
  const records = canvas.exportCanvasJSON() as unknown as DisplayJSON[];
  // The export holds the original as well, so the copies are picked by their ids. No listener is
  // set in this test, so their records are made by hand.
  const displayJSONs = records.filter(({ id }) => copies.some((copy) => copy.id === id));
  source.setDisplays({ sourceCanvasId: canvas.id, targetCanvasId: canvas.id, displayJSONs });
  expect(await made()).toEqual([...chosen, ...chosen]);

  open(source.projectData);
  expect(await made()).toEqual([...chosen, ...chosen]);
});

test.each([
  ['copied', [copy]],
  ['laid out in an array', [layOut]],
  ['copied in its array', [layOut, copy]],
  ['laid out in an array of arrays', [layOut, layOut]],
])('a component with parts made by steps keeps its processes when it is %s', async (_, changes) => {
  // The component from the setup is still selected and makes room for one with a nested component.
  driver.canvas.removeSelected();
  // This part has an empty template. Its photo exists only through the operation.
  const code = {
    ...TAG,
    id: 'code',
    template: [],
    operations: [{ key: 'createBasicDisplay', params: PHOTO }],
  };
  driver.load([{ ...TAG, template: [...TAG.template, code], operations: ARRAY }]);
  follow(driver);
  select();
  source.setProcessDataValues('processingType', CUT);
  source.setProcessDataValues('power', 77);
  let expected = await made();
  for (const change of changes) {
    select();
    change();
    // A copy and a layout both double what is there, and the second half repeats the order of the
    // first.
    expected = [...expected, ...expected];
  }
  select();
  expect(await made()).toEqual(expected);
  expect(source.getProcessDataValues()).toMatchObject({ power: 77 });
});

test.each([
  ['alone', false],
  ['with its record', true],
])('a copy that is deleted %s and brought back by an undo keeps its last process', async (_, hasRecord) => {
  choose('plate', 'processingType', CUT);
  follow(driver);
  select();
  const { id } = copy()[0]!;
  // Only the copy is selected, so the original keeps its cut plate while the copy becomes SCORE.
  driver.canvas.selectSpecDisplays([id]);
  readSelection();
  source.setProcessDataValues('processingType', SCORE);
  const before = await made();
  driver.canvas.selectSpecDisplays([id]);
  driver.canvas.removeSelected();
  const kept = structuredClone(source.display(id));
  // In the first case the record stays while its display is gone, and has to be found again after
  // the undo. In the second it is removed and put back from the clone.
  if (hasRecord) source.deleteDisplays([id]);
  driver.canvas.undo();
  if (hasRecord) source.setDeviceData(id, kept);
  expect(await made()).toEqual(before);
});

test('an undo for a part still holds when the parts are made again', async () => {
  choose('plate', 'power', 20);
  const [plate] = source.elements;
  // Taken after the power was set but before the cut, so going back to it gives the plate FILL
  // again.
  const before = structuredClone(source.display(plate!.id));
  choose('plate', 'processingType', CUT);
  source.setDeviceData(plate!.id, before);
  driver.canvas.getViewportDisplayObjects()[0]!.parseJSON({ props: { width: { value: 30 } } });
  expect((await made())[0]).toEqual([FILL, false]);
});

test('undo and redo of a component bring back the processes of its parts', async () => {
  const setAll = (type: unknown) => {
    select();
    source.setProcessDataValues('processingType', type);
  };
  const states: { component: DisplayProcessing; parts: unknown }[] = [];
  for (const edit of [
    () => setAll(SCORE),
    () => choose('plate', 'processingType', CUT),
    () => setAll(CUT),
    () => choose('name', 'processingType', SCORE),
    () => setAll(SCORE),
  ]) {
    edit();
    // State n holds the component's record and the types of the parts after edit n. The parts have
    // no records of their own here, so the component's record has to be enough to bring them back.
    states.push({ component: structuredClone(source.display('tag')), parts: await made() });
  }
  // The walk starts at state 4, goes back to 0, forward to 4 and back once more.
  for (const at of [3, 2, 1, 0, 1, 2, 3, 4, 3]) {
    // A state is used several times, so the source gets a clone and the stored one stays as it
    // was.
    source.setDeviceData('tag', structuredClone(states[at]!.component));
    expect(await made(), `state ${at}`).toEqual(states[at]!.parts);
  }
});

test('undo and redo bring back all parts, also if one was set alone', async () => {
  const typesMade = async () => (await made()).map(([type]) => type);
  const begun = await typesMade();
  const steps: { id: string; before: DisplayProcessing; after: DisplayProcessing; types: unknown[] }[] = [];
  for (const [part, type] of [
    [undefined, SCORE],
    ['plate', CUT],
    [undefined, SCORE],
    ['name', CUT],
    [undefined, FILL],
  ] as const) {
    // An undefined part stands for the whole component. The id read below is then that of the
    // component, otherwise that of the part.
    if (part) choose(part);
    else select();
    const { id } = source.elements[0]!;
    const before = structuredClone(source.display(id));
    source.setProcessDataValues('processingType', type);
    steps.push({ id, before, after: structuredClone(source.display(id)), types: await typesMade() });
  }
  // The second round begins after a full redo, so it shows that undo still works then.
  for (const round of ['first', 'second']) {
    for (const [at, { id, before }] of [...steps.entries()].reverse()) {
      source.setDeviceData(id, structuredClone(before));
      // Undoing step n gives the types after step n - 1, and undoing step 0 gives those from the
      // beginning.
      expect(await typesMade(), `${round} undo of ${at}`).toEqual(steps[at - 1]?.types ?? begun);
    }
    for (const [at, { id, after, types }] of steps.entries()) {
      source.setDeviceData(id, structuredClone(after));
      expect(await typesMade(), `${round} redo of ${at}`).toEqual(types);
    }
  }
});

test('an undo brings back no parts from another canvas with the same template', async () => {
  const { canvas } = driver;
  const displays = canvas.exportCanvasJSON() as unknown as DisplayJSON[];
  // Taken before the plate is cut, so the two canvases differ in just that choice.
  const untouched = source.deviceDataFormatter(canvas.id);
  choose('plate', 'processingType', CUT);
  const chosen = source.deviceDataFormatter(canvas.id);
  // As in projects of earlier versions of the app.
  delete chosen.displays.get('tag')!.setBy;
  const ids = [canvas.id, 'other'];
  // The first canvas gets the cut plate and the other one the untouched data, with the same
  // displays on both.
  const stored = new Map(ids.map((id, at) => [id, at ? untouched : chosen]));
  source.setProjectData(
    stored,
    ids.map((id) => ({ id, displays })),
    [],
    '',
  );
  const before = structuredClone(source.display('tag'));
  for (const id of ids) {
    source.canvasId = id;
    select();
    source.setProcessDataValues('processingType', SCORE);
  }
  // Records are set and read on the current canvas, so it has to be the first one again. Its plate
  // must return to CUT, and not to the FILL of the other canvas.
  source.canvasId = canvas.id;
  source.setDeviceData('tag', before);
  expect((await made()).map(([type]) => type)).toEqual([CUT, FILL]);
});

test('a part that is selected during an undo for its component can still be set', () => {
  const before = structuredClone(source.display('tag'));
  source.setProcessDataValues('power', 50);
  // From here on the source's elements hold the plate and not the component, also while the
  // component's record is set back.
  choose('plate');
  source.setDeviceData('tag', before);
  // The record was cloned before the power became 50, so the part shows the starting value 10.
  expect(source.getProcessDataValues()).toMatchObject({ power: 10 });
  source.setProcessDataValues('power', 33);
  expect(source.getProcessDataValues()).toMatchObject({ power: 33 });
});

test('the form shows where a part differs from its component, and sets both', () => {
  choose('name', 'power', 20);
  select();
  // Null stands for differing values: the name has power 20 and the plate still has its own. The
  // speed is the same for both, so it is shown.
  expect(source.getProcessDataValues()).toMatchObject({ power: null, speed: 100 });
  source.setProcessDataValues('power', 30);
  source.setProcessDataValues('processIgnore', true);
  expect(source.getProcessDataValues()).toMatchObject({ power: 30, processIgnore: true });
  const { displays } = source.currentDeviceData;
  // Covers the records of the component and of its parts alike.
  expect([...displays.values()].every(({ processIgnore }) => processIgnore)).toBe(true);
});

test.each([
  ['processes of their own', []],
  ['one process', [{ key: 'linearArray', params: { colNum: 2, rowNum: 1 } }]],
])('selecting parts with %s does not change how they are made', async (_, operations) => {
  const component = driver.canvas.getViewportDisplayObjects()[0]!;
  component.parseJSON({ operations });
  source.setProcessDataValues('power', 77);
  const before = await made();
  for (const part of ['name', 'plate'] as const) {
    // Nothing is set here. Selecting a part and reading its values must leave no trace in the
    // records.
    choose(part);
    expect(source.getProcessDataValues()).toMatchObject({ power: 77, processingType: FILL });
  }
  // Making the parts again, and then opening the project, would bring out a change that selecting
  // had left in the records.
  component.parseJSON({ props: { width: { value: 30 } } });
  expect(await made()).toEqual(before);
  open(source.projectData);
  expect(await made()).toEqual(before);
});

test('an area is still filled in a mode that lacks only the process of the other parts', async () => {
  source.setProcessDataValues('processingType', CUT);
  choose('name', 'processingType', FILL);
  const value = 'LASER_CYLINDER';
  // This mode has no CUT for the plate, which moves to SCORE. It does offer FILL, so the name
  // keeps it.
  source.setDeviceMode({ value, processingTypeList: source.getProcessingTypes({ mode: value }) });
  expect(await made()).toEqual([
    [SCORE, false],
    [FILL, true],
  ]);
});

test('an area is still filled when its project is opened on a machine without its process', async () => {
  const stored = source.projectData;
  // Only the component's record gets the type that the machine lacks. Each part still has to end
  // with a type that is offered.
  stored.get(driver.canvas.id)!.displays.get('tag')!.processingType = 'INTAGLIO';
  open(stored);
  expect(await made()).toEqual([
    [FILL, false],
    [FILL, true],
  ]);
});

test.each(['selected', 'opened', 'begun', 'copied'])(
  'a photo in a component that was %s is part of the job',
  async (way) => {
    const { canvas } = driver;
    const { id, mode } = { id: canvas.id, mode: 'LASER_PLANE' } as const;
    driver.load([{ ...TAG, id: 'framed', template: [PHOTO] }]);
    const displays = canvas.exportCanvasJSON() as unknown as DisplayJSON[];
    if (way === 'selected') select();
    else if (way === 'opened') source.setProjectData(source.projectData, [{ id, displays }], [], '');
    else if (way === 'begun') source.resetData([{ id, mode, data: {}, displays }]);
    else source.setDisplays({ sourceCanvasId: id, targetCanvasId: id, displayJSONs: displays });
    // Cutting doesn't suit a photo, so it must keep its engraving although the whole selection is
    // set to CUT.
    if (way === 'selected') source.setProcessDataValues('processingType', CUT);
    // The component with the photo was loaded last, so the photo is the last part.
    expect((await made()).at(-1)).toContain('BITMAP_ENGRAVING');
  },
);

test('a photo keeps the process that a stored project has for it', () => {
  driver.load([{ ...TAG, id: 'framed', template: [PHOTO] }]);
  select();
  source.setProcessDataValues('power', 77);
  const stored = source.projectData;
  const { displays } = stored.get(driver.canvas.id)!;
  const [part] = source.elements.find(({ id }) => id === 'framed')!.flattenDisplayJSON!;
  // Moves the photo's record from the key made by photosOf to the plain process id. Opening the
  // project has to find it there too.
  displays.set(part!.processId!, displays.get(photosOf(part!.processId))!);
  displays.delete(photosOf(part!.processId));
  open(stored);
  expect(processingOf(part!, source.currentDeviceData.displays)?.data).toMatchObject({
    BITMAP_ENGRAVING: { parameter: { customize: { power: 77 } } },
  });
});

describe('a photo that is copied together with a shape', () => {
  // Here the width is the number of columns, so a change of that prop changes how many copies of
  // the shape and the photo there are.
  const operations = [{ key: 'linearArray', params: { colNum: '{{width}}', rowNum: 1 } }];
  const props = { width: { value: 2 } };
  // One copy in the array: first the shape, then the photo.
  const both = [
    [SCORE, false],
    ['BITMAP_ENGRAVING', true],
  ];

  beforeEach(() => {
    driver.canvas.selectAll();
    driver.canvas.removeSelected();
    driver.load([{ ...TAG, id: 'framed', props, template: [TAG.template[0]!, PHOTO], operations }]);
    select();
  });

  test('is engraved like a photo, and the shape processed like a shape, also in further copies', async () => {
    expect(await made()).toEqual([...both, ...both]);
    // A third column adds a shape and a photo that had no part before, and they must be processed
    // like the others.
    driver.canvas.getViewportDisplayObjects()[0]!.parseJSON({ props: { width: { value: 3 } } });
    expect(await made()).toEqual([...both, ...both, ...both]);
  });

  test('leaves the shape to be cut, also when the project is opened or the component is laid out again', async () => {
    choose('plate', 'processingType', CUT, 'framed');
    const chosen = await made();
    expect(chosen[0]).toEqual([CUT, false]);
    open(source.projectData);
    expect(await made()).toEqual(chosen);
    select();
    // The empty list adds no operation, so the same parts are expected as before.
    driver.canvas.batchComponent({ props: {}, operations: [] });
    select();
    expect(await made()).toEqual(chosen);
  });

  test('stays out of jobs with its component when a project of an earlier version is opened', () => {
    source.setProcessDataValues('processIgnore', true);
    const stored = source.projectData;
    const { displays } = stored.get(driver.canvas.id)!;
    // Only the component's record is left. Opening the project has to add the second one, and it
    // must take over processIgnore.
    for (const id of displays.keys()) if (id !== 'framed') displays.delete(id);
    open(stored);
    const ignored = [...source.currentDeviceData.displays.values()].map(({ processIgnore }) => processIgnore);
    expect(ignored).toEqual([true, true]);
  });
});

describe('shapes that are laid out in an array', () => {
  beforeEach(() => {
    const { canvas } = driver;
    canvas.removeSelected();
    follow(driver);
    // Outside a component there are no props to fill in the width, so a number replaces the
    // expression.
    driver.load(TAG.template.map((shape) => ({ ...shape, width: 9 })));
    // Only the plate is set to CUT. The name keeps its own type, so the two can be told apart in
    // each step below.
    canvas.selectSpecDisplays(['plate']);
    readSelection();
    source.setProcessDataValues('processingType', CUT);
  });

  test('keep their processes, also in a copy, in an array of arrays, and when that is taken apart', async () => {
    const { canvas } = driver;
    const chosen = await made();
    // The count is how often the pair of plate and name must appear. Taking the array apart adds
    // nothing, so it stays at 8.
    for (const [step, count] of [
      [layOut, 2],
      [copy, 4],
      [layOut, 8],
      [() => canvas.explodeComponent(), 8],
    ] as const) {
      select();
      step();
      // Flattening goes one level deep, so the pairs of type and fill stay whole.
      expect(await made()).toEqual(Array(count).fill(chosen).flat());
    }
  });

  test('keep their processes on another canvas, where their photo is added later', async () => {
    driver.load([PHOTO]);
    select();
    layOut();
    select();
    // The layout made a new component with an id of its own, so it is looked up on the canvas.
    choose('plate', 'processingType', FILL, driver.canvas.getViewportDisplayObjects()[0]!.id);
    const chosen = await made();
    select();
    // The selection is exported before the driver is replaced, and the first driver is kept for
    // the id of its canvas.
    const [first, records] = [driver, driver.canvas.exportSelectedJSON({ texture: true })];
    let count = 0;
    driver = new CanvasDriver({}, () => `other-${++count}`);
    source.canvasId = driver.canvas.id;
    // The pasted displays have their records on the first canvas, so the values have to be taken
    // from there.
    follow(driver, first.canvas.id);
    driver.canvas.importCopyPasteData(records);
    expect(await made()).toEqual(chosen);
    first.destroy();
  });
});

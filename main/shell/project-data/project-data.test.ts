/*
 * Runs a complete ProjectDataSource against a fake device and checks the records that are left
 * after changes of device, mode, material and laser, after undo, copying and reopening. `start`
 * opens a project with canvas `c1` and three displays before each test; a test that needs another
 * device or canvas calls it again, which replaces `source`. `DataSourceHolder.update` changes the
 * device while the project stays open. An undo is played by cloning a display and handing the
 * clone to `setDeviceData` later. Many numbers come from the fake device: power 10, speed 100 and
 * one pass as defaults, and a top speed of 80 in LASER_CYLINDER and 400 in LASER_PLANE.
 */
import { afterAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { CanvasDriver } from '@/canvas/testing/driver';
import type { ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import { DataSourceHolder } from './data-source-holder';
import { fakeExt } from './fake-ext';
import { normalizePathPlanning } from './path-planning';
import type { ProjectDataSource } from './project-data-source';
import type { DisplayJSON, MaterialRecord } from './project-types';

/**
 * These three lead to three different types at the start: the open path is engraved as a line, the
 * filled one as an area and the bitmap as a photo. The tests share them, so variants are made by
 * spreading, not by changing them.
 */
const line: DisplayJSON = { id: 'line', type: 'PATH', isFill: false };
const area: DisplayJSON = { id: 'area', type: 'PATH', isFill: true };
const photo: DisplayJSON = { id: 'photo', type: 'BITMAP', isFill: true };

/**
 * Only VECTOR_ENGRAVING has plans, so `line` follows this material while `area` and `photo` keep
 * their own values. The perimeter of 99 doesn't fit a diameter of 10, whose circumference is about
 * 31.4, which lets a test tell a derived perimeter from a copied one.
 */
const wood: MaterialRecord = {
  id: 7,
  thickness: 3,
  diameter: 10,
  perimeter: 99,
  processingData: {
    VECTOR_ENGRAVING: [
      { planType: 'red', power: 30, speed: 300, laser: 'red' },
      { planType: 'blue', power: 50, speed: 200, laser: 'blue' },
    ],
  },
};

/**
 * Returns the given displays as the content of the canvas. The other operations do nothing but
 * record their calls, so that a test can check what the canvas was told.
 */
function fakeCanvas(displays: DisplayJSON[] = []) {
  return {
    exportCanvasJSON: () => displays,
    updateDisplayConfig: vi.fn(),
    updateMultiDisplayConfig: vi.fn(),
    updateSelectedAttributes: vi.fn(),
    clearSelected: vi.fn(),
  };
}

let source: ProjectDataSource;
/**
 * Reads the entry of the display's current type straight from the record. Unlike `entryOf` it
 * creates nothing, so a lost entry makes a test fail. The result is the live entry, and some tests
 * change it directly.
 */
const entry = (displayId = 'line') => {
  const display = source.display(displayId);
  return display.data[display.processingType]!;
};

/**
 * The canvas is named before the displays are selected, because they get their records on the
 * current canvas. A second call within a test begins a new project.
 */
function start(ext = fakeExt(), canvasManager: unknown = () => undefined) {
  DataSourceHolder.init(ext, canvasManager);
  source = DataSourceHolder.dataSource!;
  source.canvasId = 'c1';
  source.elements = [line, area, photo];
}

beforeEach(() => start());
// Other test files with the same modules would find this project open.
afterAll(() => DataSourceHolder.clear());

describe('the records', () => {
  it('begin with what the device offers for each display', () => {
    expect(source.data.c1!.mode).toBe('LASER_PLANE');
    expect(source.currentModeData).toEqual({ material: 0, focalLen: 5 });
    expect(['line', 'area', 'photo'].map((id) => source.display(id).processingType)).toEqual([
      'VECTOR_ENGRAVING',
      'FILL_VECTOR_ENGRAVING',
      'BITMAP_ENGRAVING',
    ]);
    // Without a material the values are the user's own, but the plan type is already `blue`. That
    // is why the second plan of `wood` is the one chosen later.
    expect(entry()).toMatchObject({ materialType: 'customize', planType: 'blue' });
    // An empty id is ignored, and the former canvas stays current.
    source.canvasId = '';
    expect(source.canvasId).toBe('c1');
  });

  it('stay when another device becomes current', () => {
    source.setProcessParamValues('line', 'power', 42);
    // This device names no speed limits at all, which the source has to accept as well.
    const other = fakeExt({ deviceDataValues: { LASER_PLANE: { focalLen: 9 } }, getSpeedScope: undefined });
    DataSourceHolder.update(other);
    source.canvasId = 'c2';
    // The project moves to the new device as the same object, so references to it stay valid. Only
    // the new canvas `c2` starts with the new focal length of 9; the power of 42 on `c1` is
    // untouched.
    expect(other.dataSource).toBe(source);
    expect(source.currentModeData).toEqual({ focalLen: 9 });
    expect(source.data.c1!.displays.line!.data.VECTOR_ENGRAVING!.parameter.customize!.power).toBe(42);
  });

  it('have values for everything that another device can do, also if it lacks their mode', () => {
    // This device knows a single value of a single process, so nearly everything has to be filled
    // in when the next device comes.
    start(fakeExt({ elementDataValues: () => ({ VECTOR_ENGRAVING: { speed: 7 } }) }));
    source.setCanvas('c2');
    // The next device has values for LASER_PLANE only, so `c2` is now in a mode that it doesn't
    // know.
    source.data.c2!.mode = 'LASER_CYLINDER';
    const printing = { LASER_PLANE: { focalLen: 9, whiteInkLayer: 'fill' } };
    DataSourceHolder.update(fakeExt({ deviceDataValues: printing }));
    // What is already there wins: the focal length stays 5, although the new device suggests 9.
    // Only the ink layer, which the first device didn't have, is added.
    for (const canvasId of ['c1', 'c2'])
      expect(source.data[canvasId]!.data).toMatchObject({ focalLen: 5, whiteInkLayer: 'fill' });
    // The same rule holds for displays. Speed 7 stays, while power and passes come from the new
    // defaults.
    expect(entry().parameter.customize).toMatchObject({ speed: 7, power: 10, repeat: 1 });
    expect(entry('photo').parameter.customize).toMatchObject({ power: 10, speed: 100 });
  });

  it('keep within the speed of the present device, whichever device they were made for', () => {
    const slow = fakeExt({ getSpeedScope: () => ({ min: 1, max: 50 }) });
    const speed = () => entry().parameter.customize!.speed;
    source.setProcessParamValues('line', 'speed', 200);
    // Both the export and the clone are taken while the speed is still 200, so each later brings a
    // speed back that the slow device must limit.
    const { projectData } = source;
    const kept = structuredClone(source.display('line'));
    DataSourceHolder.update(slow);
    expect(speed()).toBe(50);
    source.setProjectData(projectData, [{ id: 'c1', displays: [line] }], [], '');
    expect(speed()).toBe(50);
    // An undo restores the old speed, which is limited again.
    source.setDeviceData('line', kept);
    expect(speed()).toBe(50);
    // The limit doesn't forget the wish behind it. With 200 remembered behind the 50, a faster
    // device gets the 200 back without the user doing anything.
    DataSourceHolder.update(fakeExt());
    expect(speed()).toBe(200);
  });

  it('have all values that the present device needs, also when an undo brings them back', () => {
    // On this device the photo's entry has neither power nor speed, and the clone is taken in that
    // state.
    start(fakeExt({ elementDataValues: () => ({}) }));
    const kept = structuredClone(source.display('photo'));
    DataSourceHolder.update(fakeExt());
    // The update has completed the record in the project, but not the clone. The undo must
    // therefore complete it again, or the photo would have no power.
    source.setDeviceData('photo', kept);
    expect(entry('photo').parameter.customize).toMatchObject({ power: 10, speed: 100 });
  });

  it('have a process that the mode offers, also when an undo brings one back from another mode', () => {
    // The clone will hold a type that LASER_CYLINDER doesn't offer, together with a speed that it
    // doesn't allow.
    source.setProcessingType('line', 'VECTOR_CUTTING');
    source.setProcessParamValues('line', 'speed', 300);
    const kept = structuredClone(source.display('line'));
    const processingTypeList = source.getProcessingTypes({ mode: 'LASER_CYLINDER' });
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    source.setDeviceData('line', kept);
    expect(source.display('line').processingType).toBe('VECTOR_ENGRAVING');
    // `renew` fits the type first and limits the speed afterwards. In the other order the limit
    // would be applied to the cutting entry, and the engraving entry that is now used could stay
    // above 80.
    expect(entry().parameter.customize!.speed).toBe(80);
  });

  it('are the same after each undo, whatever was changed since the last one', () => {
    const kept = structuredClone(source.display('line'));
    // The second round is the one that matters. If the first undo had put `kept` itself into the
    // project, the power of 80 would be written into it, and the second undo would give 80 instead
    // of 10.
    for (const power of [20, 80]) {
      source.setProcessParamValues('line', 'power', power);
      source.setDeviceData('line', kept);
      expect(entry().parameter.customize!.power).toBe(10);
    }
  });

  it('keep the values of a process that the present device lacks', () => {
    source.setProcessParamValues('line', 'power', 42);
    // The device has no defaults for any process. Choosing the user's own values, without sending
    // any, must then not clear the 42.
    DataSourceHolder.update(fakeExt({ elementDataValues: {} }));
    source.setMaterialType('line', { type: 'customize' });
    expect(entry().parameter.customize!.power).toBe(42);
  });

  it('answer a canvas manager that has operations only as one without canvases', () => {
    // Every property of this object is a function that returns undefined. `canvas` and
    // `canvasList` therefore look present although neither can be used as such.
    const empty = new Proxy({}, { get: () => () => undefined });
    start(fakeExt(), empty);
    expect(() => source.setDeviceMode({ value: 'LASER_CYLINDER', processingTypeList: [] })).not.toThrow();
    expect(() => source.setProcessDataValues('processingType', 'VECTOR_CUTTING')).not.toThrow();
  });

  it('are exported as a copy, in which a feeder runs the material through once', () => {
    // Set directly on the record, so the values of the former mode stay in place. The export then
    // lists them under the name of the new mode.
    source.data.c1!.mode = 'LASER_CONVEYOR_FEEDER';
    source.setProcessParamValues('line', 'repeat', 4);
    const { data, displays } = source.currentDeviceData;
    expect(data.LASER_CONVEYOR_FEEDER).toMatchObject({ focalLen: 5 });
    // Only the exported copy is set to one pass. The project keeps 4, which applies again as soon
    // as another mode is chosen.
    expect(displays.get('line')!.data.VECTOR_ENGRAVING!.parameter.customize!.repeat).toBe(1);
    expect(entry().parameter.customize!.repeat).toBe(4);
  });
});

describe('the device form', () => {
  // The derived size is rounded to one decimal: 10 × π gives 31.4 and 100 / π gives 31.8. Clearing
  // one size clears the other too, instead of deriving a zero from it.
  it.each([
    ['diameter', 10, { diameter: 10, perimeter: 31.4 }],
    ['perimeter', 100, { diameter: 31.8, perimeter: 100 }],
    ['perimeter', null, { diameter: null, perimeter: null }],
  ])('derives the other size of a cylinder from its %s', (key, value, expected) => {
    source.setDeviceFormValues(key, value);
    expect(source.currentModeData).toMatchObject(expected);
  });

  it('keeps the workpiece in a new mode, moves displays to offered types and limits their speed', () => {
    source.setProcessingType('line', 'VECTOR_CUTTING');
    // The form takes the whole material record, but keeps only its id, 7, under `material`, along
    // with the thickness and the diameter.
    source.setDeviceFormValues('material', wood);
    const processingTypeList = source.getProcessingTypes({ mode: 'LASER_CYLINDER' });
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    // Compared as a whole, so a value left over from the former mode, such as the focal length,
    // would fail the test. The perimeter is 10 × π without rounding and not the 99 of the record.
    expect(source.currentDeviceModeData).toEqual({
      mode: 'LASER_CYLINDER',
      plansFor: 'Fake',
      rotaryAttachmentType: 'roller',
      material: 7,
      thickness: 3,
      diameter: 10,
      perimeter: 31.41592653589793,
    });
    expect(source.display('line').processingType).toBe('VECTOR_ENGRAVING');
    // The plan asks for 200, and this mode allows 80.
    expect(entry().parameter.official!.speed).toBe(80);
    // The list is still the one for the cylinder, which has no cutting. The line therefore stays
    // engraved, and `entry` goes on reading the wood's plan, whose speed is 200 again.
    source.setDeviceFormValues('mode', { value: 'LASER_PLANE', processingTypeList });
    expect(entry().parameter.official!.speed).toBe(200);
  });

  // Each row says what happens while the line can't be cut, and which type it must have once
  // cutting is possible again. An explicit choice by the user replaces the remembered cutting; a
  // change forced by the mode doesn't.
  it.each<[string, () => unknown, ProcessingType]>([
    ['cuts again what another mode could only engrave', () => {}, 'VECTOR_CUTTING'],
    [
      'cuts it again though the project was stored and opened in that mode',
      () => source.setProjectData(source.projectData, [{ id: 'c1', displays: [line] }], [], ''),
      'VECTOR_CUTTING',
    ],
    [
      'cuts it again though an undo has restored it in that mode',
      () => source.setDeviceData('line', structuredClone(source.display('line'))),
      'VECTOR_CUTTING',
    ],
    [
      'keeps filled what the user has filled in another mode',
      () => source.setProcessingType('line', 'FILL_VECTOR_ENGRAVING'),
      'FILL_VECTOR_ENGRAVING',
    ],
    [
      'keeps engraved what the user has filled and engraved again in another mode',
      () => {
        // Ends at the type that the line already had. Only the detour through filling shows that
        // engraving is now the user's choice.
        source.setProcessingType('line', 'FILL_VECTOR_ENGRAVING');
        source.setProcessingType('line', 'VECTOR_ENGRAVING');
      },
      'VECTOR_ENGRAVING',
    ],
    [
      'keeps engraved what was stored so in a mode that can cut',
      () => {
        const stored = source.projectData;
        // The stored canvas now claims that it was engraved in LASER_PLANE. Cutting was possible
        // there, so engraving counts as chosen and isn't turned back.
        Object.assign(stored.get('c1')!, { mode: 'LASER_PLANE', data: {} });
        source.setProjectData(stored, [{ id: 'c1', displays: [line] }], [], '');
      },
      'VECTOR_ENGRAVING',
    ],
  ])('%s', (_, doThere, last) => {
    // Each mode gets its own list of types. Cutting can return only if the list for LASER_PLANE
    // contains it.
    const choose = (value: ProcessMode) =>
      source.setDeviceMode({ value, processingTypeList: source.getProcessingTypes({ mode: value }) });
    source.setProcessingType('line', 'VECTOR_CUTTING');
    choose('LASER_CYLINDER');
    // A second mode without cutting follows, because the remembered type must outlive more than
    // one change.
    choose('LASER_CONVEYOR_FEEDER');
    expect(source.display('line').processingType).toBe('VECTOR_ENGRAVING');
    doThere();
    // The mode is chosen twice, as choosing the present mode again must not alter the result.
    for (let times = 0; times < 2; times++) {
      choose('LASER_PLANE');
      expect(source.display('line').processingType).toBe(last);
    }
  });

  it('keeps new displays and late recommended values within the speed of the mode', () => {
    const processingTypeList = source.getProcessingTypes({});
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    source.setMaterial(wood);
    const [second, third] = ['second', 'third'].map((id) => ({ ...line, id }));
    // Two ways for a display to arrive in the slow mode: `second` gets its record by being
    // selected, `third` by being added as a batch.
    source.elements = [second!];
    source.setBatchDisplays({ targetCanvasId: 'c1', displayJSONs: [third!] }, 'VECTOR_ENGRAVING');
    // Imitates a plan whose values are not loaded yet. They come with the next call, so the limit
    // has to apply to late values as well.
    delete entry('line').parameter.official;
    source.batchUpdateOfficialMaterial([wood]);
    const speeds = () => ['line', 'second', 'third'].map((id) => entry(id).parameter.official!.speed);
    expect(speeds()).toEqual([80, 80, 80]);
    // The red plan asks for 300, more than the 200 before, and must end at 80 in the same way.
    source.batchUpdateLaser('red');
    expect(speeds()).toEqual([80, 80, 80]);
  });

  it('leaves displays as they are while a machine is there that lacks the mode', () => {
    // An empty list means that the machine has nothing to say about types. Taking it as a ban on
    // all of them would cost the area its fill.
    DataSourceHolder.update(fakeExt({ getProcessingTypes: () => [] }));
    source.checkProcessingType();
    expect(source.display('area')).toMatchObject({ processingType: 'FILL_VECTOR_ENGRAVING', isFill: true });
  });

  // 80 is the limit itself. A speed that the user enters there looks just like one that was
  // lowered to it, so the two can't be told apart by the number.
  it.each([60, 80])('keeps a speed of %i that the user has chosen in a slower mode', (speed) => {
    const processingTypeList = source.getProcessingTypes({});
    source.setProcessParamValues('line', 'speed', 200);
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    // The first 200 was lowered to 80 by the change of mode. With this entry the user gives it up,
    // so the next change must not bring it back.
    source.setProcessParamValues('line', 'speed', speed);
    source.setDeviceFormValues('mode', { value: 'LASER_PLANE', processingTypeList });
    expect(entry().parameter.customize!.speed).toBe(speed);
  });

  // None of these events sets a speed. Whatever path they take through the records, the 200 behind
  // the lowered 80 must not get lost.
  it.each<[string, () => unknown]>([
    ['the material was taken away', () => source.setMaterial({ id: 0 })],
    ['the values became the user’s own', () => source.setMaterialType('line', { type: 'customize' })],
    [
      'a saved set without one was chosen',
      () => source.setMaterialType('line', { type: 's1', data: { power: 5 } }),
    ],
    [
      'the project was opened',
      () => source.setProjectData(source.projectData, [{ id: 'c1', displays: [line] }], [], ''),
    ],
    ['the power was changed', () => source.setProcessParamValues('line', 'power', 5)],
    ['an undo came', () => source.setDeviceData('line', structuredClone(source.display('line')))],
  ])('gives the user’s speed back when the mode allows it again, though %s meanwhile', (_, meanwhile) => {
    const processingTypeList = source.getProcessingTypes({});
    source.setProcessParamValues('line', 'speed', 200);
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    meanwhile();
    // Checked before the way back, as the event must not bring the 200 into effect while the mode
    // still allows only 80.
    expect(entry().parameter.customize!.speed).toBe(80);
    source.setDeviceFormValues('mode', { value: 'LASER_PLANE', processingTypeList });
    expect(entry().parameter.customize!.speed).toBe(200);
  });

  it('gives the speed back, though a laser whose recommended values have none was chosen in a slower mode', () => {
    const processingTypeList = source.getProcessingTypes({});
    // The red plan has no speed, so choosing it says nothing about what the speed should be.
    const plans = [
      { planType: 'red', power: 30, laser: 'red' },
      { planType: 'blue', power: 50, speed: 200, laser: 'blue' },
    ];
    source.setMaterial({ ...wood, processingData: { VECTOR_ENGRAVING: plans } });
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    // The power changes to the red plan's 30, while the speed stays the blue plan's 200, lowered
    // to 80. Back in LASER_PLANE those 200 must return and not the 80, as no one has chosen that.
    source.batchUpdateLaser('red');
    expect(entry().parameter.official).toMatchObject({ power: 30, speed: 80 });
    source.setDeviceFormValues('mode', { value: 'LASER_PLANE', processingTypeList });
    expect(entry().parameter.official!.speed).toBe(200);
  });

  it('keeps a speed that was saved, or found by a test, in a slower mode', () => {
    const processingTypeList = source.getProcessingTypes({});
    for (const id of ['line', 'area']) source.setProcessParamValues(id, 'speed', 200);
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    source.elements = [line];
    // What is saved is what the form shows, 80, and not the 200 behind it. Saving makes the 80 a
    // deliberate value.
    const data = source.getSaveParamValues();
    source.setProcessDataValues('saveParam', { id: 's1', processingType: 'VECTOR_ENGRAVING', data });
    // A test found 80 to be right here, so it also replaces the remembered 200. After the change
    // of mode both displays must stay at 80.
    source.setMatrixParam('area', { power: 5, speed: 80 });
    source.setDeviceFormValues('mode', { value: 'LASER_PLANE', processingTypeList });
    expect(['line', 'area'].map((id) => entry(id).parameter.customize!.speed)).toEqual([80, 80]);
  });

  it('gives a recommended or saved speed back, also when the project was stored in a slower mode', () => {
    const processingTypeList = source.getProcessingTypes({});
    const own = {
      id: 'own',
      processingType: 'FILL_VECTOR_ENGRAVING',
      data: { power: 9, speed: 300 },
    } as const;
    source.setMaterial(wood);
    source.saveParam('area', own);
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    expect(entry('area').parameter.customize!.speed).toBe(80);
    // The export is made while both speeds stand at 80. The way back to 200 and 300 has to survive
    // storing and opening, with `own` handed in among the saved sets.
    source.setProjectData(source.projectData, [{ id: 'c1', displays: [line, area] }], [own], '');
    source.setDeviceFormValues('mode', { value: 'LASER_PLANE', processingTypeList });
    expect(entry('line').parameter.official!.speed).toBe(200);
    expect(entry('area').parameter.customize!.speed).toBe(300);
  });

  // Halvik doesn't plan paths in FREE_PLANE, and as no planning was set, nothing is put aside in
  // `planned`. In the second row the old `layer` is translated into the newer values. In the third
  // the user's planning is already there, so nothing is added, not even a `fillPlanning`.
  it.each([
    ['Halvik', 'FREE_PLANE', {}, { pathPlanning: 'noSupport', fillPlanning: 'separate' }],
    [
      'Sablo',
      'LASER_PLANE',
      { processPath: 'layer' },
      {
        processPath: 'layer',
        pathPlanning: 'custom',
        fillPlanning: 'separate',
        isProcessByLayer: true,
        dreedyTsp: false,
      },
    ],
    ['Sablo', 'LASER_PLANE', { pathPlanning: 'custom' }, { pathPlanning: 'custom' }],
  ] as const)('plans paths as %s can in %s', (model, mode, values, expected) => {
    // The function writes into the object that it gets, so the row of the table is copied first.
    const normalized = { ...values };
    normalizePathPlanning(normalized, model, mode);
    expect(normalized).toEqual(expected);
  });
});

describe('the material', () => {
  it('brings its recommended values, which replace the present ones', () => {
    source.setProcessParamValues('line', 'power', 1);
    source.setProcessParamValues('line', 'repeat', 5);
    source.setMaterial(wood);
    // The plan replaces the power of 1 with 50. It says nothing about the number of passes, so the
    // user's 5 are carried over into the official values.
    expect(entry()).toMatchObject({
      materialType: 'official',
      planType: 'blue',
      parameter: { official: { power: 50, speed: 200, repeat: 5 } },
    });
    // The wood has no plan for engraving photos, so this display keeps the user's values.
    expect(entry('photo').materialType).toBe('customize');
  });

  it('does not slow the laser down when its recommended values leave the speed open', () => {
    const stone = {
      id: 8,
      processingData: { VECTOR_ENGRAVING: [{ planType: 'blue', power: 80, speed: null }] },
    };
    source.setMaterial(stone);
    // A speed of null counts as left open, just like one that isn't there. The present 100 stays.
    expect(entry().parameter.official).toMatchObject({ power: 80, speed: 100 });
    // Nor may the speed limit of the mode stay in which the plan was chosen.
    const processingTypeList = source.getProcessingTypes({});
    source.setMaterial(wood);
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    source.setMaterial(stone);
    // The stone leaves the speed open again, so the wood's 200 remains, lowered to 80 for this
    // mode.
    expect(entry().parameter.official!.speed).toBe(80);
    source.setDeviceFormValues('mode', { value: 'LASER_PLANE', processingTypeList });
    // The value that returns is the 200 behind the limit. Taking the 80 over as the speed of the
    // new plan would leave the laser slow for good.
    expect(entry().parameter.official!.speed).toBe(200);
  });

  it('is not burnt with the power and passes of the material before it when its own values leave them open', () => {
    const planOf = (id: number, plan: object) => {
      // The list begins with null, as a library may contain a damaged row. The search for the plan
      // has to pass over it.
      const plans = [null as never, { planType: 'official', ...plan }];
      source.setMaterial({ id, processingData: { BITMAP_ENGRAVING: plans } });
    };
    source.setProcessParamValues('photo', 'powerMinMaxRange', [20, 60]);
    planOf(7, { power: 50 });
    // The plan sets a power without a range. The old range began at 20, so it now runs from 20 to
    // the new power of 90.
    planOf(8, { power: 90, repeat: 4 });
    // The user's setting for the lightest grey stays.
    expect(entry('photo').parameter.official!.powerMinMaxRange).toEqual([20, 90]);
    // This clone has the power of 90, four passes and the range up to 90, all of which belong to
    // material 8.
    const before = structuredClone(source.display('photo'));
    // The plan has nothing but a speed. Power, passes and range must fall back to the defaults of
    // the device, since keeping 90 would burn material 9 with the power meant for material 8.
    planOf(9, { speed: 300 });
    const official = { power: 10, repeat: 1, powerMinMaxRange: [10, 60], speed: 300 };
    expect(entry('photo').parameter).toMatchObject({ official });
    // After an undo the values are the same.
    source.setDeviceData('photo', before);
    expect(entry('photo').parameter).toMatchObject({ official });
  });

  // Leaves the power open, so the tests can see where it comes from when the plan doesn't say.
  const open = { ...wood, processingData: { VECTOR_ENGRAVING: [{ planType: 'blue', speed: 300 }] } };
  it.each([
    [
      'a material whose passes alone the user has changed',
      () => {
        // Changing the passes turns the whole plan into the user's own values, with its power of
        // 90 among them. He never chose that power, so it must not move on to the next material.
        source.setProcessParamValues('line', 'repeat', 5);
        source.setMaterial({ ...open, id: 8 });
      },
    ],
    [
      'another model of machine',
      () => {
        // The material is the same, but a power of 90 on one model isn't the same as on another.
        DataSourceHolder.update(fakeExt({ id: 'Strong' }));
        source.batchUpdateOfficialMaterial([open]);
      },
    ],
    ['the other laser', () => source.setLaser('c1', 'line', 'red')],
  ])('does not keep the power for %s when the recommended values leave that open', (_, choose) => {
    // The blue plan brings the power of 90 that must be gone at the end. The red one has only a
    // speed, so the change of laser also leaves the power open.
    const plans = [{ planType: 'blue', power: 90, speed: 200, laser: 'blue' }];
    const both = [...plans, { planType: 'red', speed: 300, laser: 'red' }];
    source.setMaterial({ ...wood, processingData: { VECTOR_ENGRAVING: both } });
    expect(entry().parameter.official!.power).toBe(90);
    choose();
    expect(entry()).toMatchObject({
      materialType: 'official',
      parameter: { official: { power: 10, speed: 300 } },
    });
  });

  it('is not burnt with the power of the material before it when it has no values of its own', () => {
    source.setProcessParamValues('line', 'repeat', 5);
    source.setMaterial(wood);
    const before = structuredClone(source.display('line'));
    // Two ways into the same state: the new material is chosen, and then an undo brings back the
    // display with the values of the wood. Both must end at the defaults, with only the user's
    // five passes kept.
    for (const choose of [
      () => source.setMaterial({ id: 8, processingData: {} }),
      () => source.setDeviceData('line', before),
    ]) {
      choose();
      const customize = { power: 10, speed: 100, repeat: 5 };
      expect(entry()).toMatchObject({ materialType: 'customize', parameter: { customize } });
    }
    // The plan went because the material had none, not because the user left it. So the display
    // follows the wood's plan again.
    source.setMaterial(wood);
    expect(entry()).toMatchObject({ materialType: 'official', parameter: { official: { power: 50 } } });
  });

  it('keeps the values on the canvas when the library loads the material again', () => {
    source.setMaterial(wood);
    // Marks the values on the canvas as different from the library's 50, and takes the speed out.
    // Loading the same material again must fill the gap with 200 but leave the 1 alone.
    entry().parameter.official!.power = 1;
    delete entry().parameter.official!.speed;
    source.batchUpdateOfficialMaterial([{ ...wood, thickness: 4 }]);
    expect(entry().parameter.official).toMatchObject({ power: 1, speed: 200 });
    // The same material, now without plans. The values in effect, 1 and 200, become the user's
    // own, and the official block goes.
    source.batchUpdateOfficialMaterial([{ ...wood, processingData: {} }]);
    // The user's earlier values may be for another material, so they are not used.
    expect(entry()).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power: 1, speed: 200 } },
    });
    expect(entry().parameter.official).toBeUndefined();
  });

  // A second line, which gets a power from the user and so must not follow the plans.
  const own = { ...line, id: 'own' };
  it.each([
    ['while the design is open', () => {}],
    [
      'before a stored design is opened',
      () => source.setProjectData(source.projectData, [{ id: 'c1', displays: [line, own] }], [], ''),
    ],
  ])('brings the values for another model of machine that is chosen %s, once', (_, open) => {
    source.elements = [own];
    source.setProcessParamValues('line', 'repeat', 5);
    source.setMaterial(wood);
    // With this, `own` leaves the plan, while `line` stays on it. The two then show who gets the
    // values of the new machine.
    source.setProcessParamValues('own', 'power', 70);
    DataSourceHolder.update(fakeExt({ id: 'Strong' }));
    open();
    const plans = { VECTOR_ENGRAVING: [{ planType: 'blue', power: 5, speed: 300, laser: 'blue' }] };
    source.batchUpdateOfficialMaterial([{ ...wood, processingData: plans }]);
    // The same material comes once more, with the powers of the first machine. The values were
    // already renewed for this model, so neither this nor the undo after it may replace the 5 by
    // 50.
    source.batchUpdateOfficialMaterial([wood]);
    source.setDeviceData('line', structuredClone(source.display('line')));
    // Values that the plan doesn't contain stay as the user has set them.
    expect(entry().parameter.official).toMatchObject({ power: 5, speed: 300, repeat: 5 });
    expect(entry('own')).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power: 70 } },
    });
  });

  // Has the same id as `wood` but other values. To the project it is the same material, as the
  // library gives it for a different machine.
  const weak = { ...wood, processingData: { VECTOR_ENGRAVING: [{ planType: 'blue', power: 5 }] } };
  // The order is that of real use: first the machine changes, and then the library delivers the
  // material with the values for it.
  const onStrongLaser = () => {
    DataSourceHolder.update(fakeExt({ id: 'Strong' }));
    source.batchUpdateOfficialMaterial([weak]);
  };
  const canvas = { id: 'c1', displays: [line] };
  it.each([
    ['was opened', (stored: typeof source.projectData) => source.setProjectData(stored, [canvas], [], '')],
    [
      'was started anew',
      () => source.resetData([{ ...canvas, mode: 'LASER_PLANE', data: { material: wood.id } }]),
    ],
  ])(
    'of a project that names no machine has its values for the machine that the project %s with',
    (_, open) => {
      // Gives the line a power of 50, made for the first machine, which the stronger one must not
      // use.
      source.setMaterial(wood);
      const { projectData } = source;
      // Without this entry the project doesn't say for which machine its plans are. It then counts
      // as made for the one it is opened with, so the later change to `Strong` is noticed and the
      // power becomes 5.
      delete projectData.get('c1')!.data.LASER_PLANE!.plansFor;
      open(projectData);
      onStrongLaser();
      expect(entry()).toMatchObject({ materialType: 'official', parameter: { official: { power: 5 } } });
    },
  );

  // The material is known, but has no plan for any process. The tests use it for a library that
  // has nothing for the present model.
  const withoutPlans = { ...wood, processingData: {} };
  it.each([
    ['has no values for the present model', () => source.batchUpdateOfficialMaterial([withoutPlans])],
    ['is missing for the present model', () => source.batchUpdateOfficialMaterial([{ ...wood, id: 8 }])],
    ['is replaced by a material without values', () => source.setMaterial({ ...withoutPlans, id: 8 })],
    [
      'has no values for a display that an undo brings back',
      () => {
        // Cloned while the display still has the wood's power of 50. The project has dropped these
        // values by the time the undo brings them back.
        const kept = structuredClone(source.display('line'));
        source.batchUpdateOfficialMaterial([withoutPlans]);
        source.setDeviceData('line', kept);
      },
    ],
    [
      'has passed a machine without defaults',
      () => {
        // Between the two lasers comes a machine that has no defaults. The wood's values from then
        // must still be recognized as not made for `Strong`, which can replace them with its own
        // defaults.
        DataSourceHolder.update(fakeExt({ id: 'Plain', elementDataValues: () => ({}) }));
        source.batchUpdateOfficialMaterial([wood]);
        DataSourceHolder.update(fakeExt({ id: 'Strong' }));
        source.batchUpdateOfficialMaterial([withoutPlans]);
      },
    ],
  ])('leaves no values for another model of machine when it %s', (_, renew) => {
    source.setMaterial(wood);
    DataSourceHolder.update(fakeExt({ id: 'Strong' }));
    renew();
    // The defaults of the device, and nothing left of the 50 and 200.
    const customize = { power: 10, speed: 100 };
    expect(entry()).toMatchObject({ materialType: 'customize', parameter: { customize } });
  });

  // The plans were gone for a while on another machine. In the first case they arrive there after
  // all, in the second the user goes back to the machine he came from.
  describe.each([
    ['late', 'Strong'],
    ['on the machine of before', 'Fake'],
  ])('gets its recommended values again %s', (_, id) => {
    it.each([
      ['the library brings them', () => source.batchUpdateOfficialMaterial([wood])],
      ['a page does', () => source.setMaterial({ ...wood, justUpdateProcessingData: true })],
      [
        'an undo brings a display back',
        () => {
          // The clones date from the time without plans. Undoing to them after the plans have come
          // must not take the plans away again.
          const kept = structuredClone(source.data.c1!.displays);
          source.batchUpdateOfficialMaterial([wood]);
          for (const [id, display] of Object.entries(kept)) source.setDeviceData(id, display);
        },
      ],
    ])('when %s, but changes nothing that the user has set himself', (_, renew) => {
      source.elements = [line, { ...line, id: 'other' }];
      source.setProcessParamValues('line', 'repeat', 5);
      source.setMaterial(wood);
      DataSourceHolder.update(fakeExt({ id: 'Strong' }));
      source.batchUpdateOfficialMaterial([withoutPlans]);
      // The plan's 50 is gone, but the five passes are the user's and stay through the change.
      expect(entry().parameter.customize).toMatchObject({ power: 10, repeat: 5 });
      // Both displays now have values of their own: `line` because its plan was lost, `other`
      // because the user has set one. Only the first may go back to the plan.
      source.setProcessParamValues('other', 'power', 70);
      DataSourceHolder.update(fakeExt({ id }));
      renew();
      expect(entry()).toMatchObject({
        materialType: 'official',
        parameter: { official: { power: 50, repeat: 5 } },
      });
      expect(entry('other')).toMatchObject({
        materialType: 'customize',
        parameter: { customize: { power: 70 } },
      });
    });
  });

  it('gets its late recommended values for the laser that was chosen meanwhile', () => {
    // Both plans have the same type, so only the laser tells them apart: red has a power of 20,
    // blue one of 21.
    const plans = ['red', 'blue'].map((laser, at) => ({ planType: 'official', laser, power: 20 + at }));
    const material = { ...wood, processingData: { VECTOR_ENGRAVING: plans } };
    source.setMaterial(material);
    DataSourceHolder.update(fakeExt({ id: 'Strong' }));
    source.batchUpdateOfficialMaterial([withoutPlans]);
    // There is no plan to switch at this moment, so the choice of laser has to be remembered until
    // the plans arrive.
    source.batchUpdateLaser('red');
    source.batchUpdateOfficialMaterial([material]);
    expect(entry().parameter.official).toMatchObject({ laser: 'red', power: 20 });
  });

  it.each([
    ['a copy of the project, made for this machine, is opened', 'Strong'],
    ['the project begins afresh', undefined],
  ])('gives new displays no values of the last machine when %s', (_, plansFor) => {
    // The values of the wood for the first machine are now in memory, under the id that the new
    // project uses, too.
    source.setMaterial(wood);
    DataSourceHolder.update(fakeExt({ id: 'Strong' }));
    // The canvas names the wood but begins without displays. Whether it names its machine or not,
    // the loaded plans are those of the former machine and must not be used for it.
    source.resetData([
      { id: 'c1', displays: [], mode: 'LASER_PLANE', data: { material: wood.id, plansFor } },
    ]);
    source.elements = [line];
    expect(entry()).toMatchObject({ materialType: 'customize', parameter: { customize: { power: 10 } } });
    // Now the values for the present machine come. The new display takes them, so it was only
    // waiting for its plan.
    source.batchUpdateOfficialMaterial([weak]);
    expect(entry().parameter.official).toMatchObject({ power: 5 });
  });

  it.each([
    ['another material', () => source.setMaterial({ ...weak, id: 8 }), 'official', 5],
    ['another machine', onStrongLaser, 'official', 5],
    ['no material', () => source.setMaterial({ id: 0 }), 'customize', 50],
  ])(
    'gives its values to a display that an undo brings back from before %s was chosen',
    (_, choose, materialType, power) => {
      source.setProcessParamValues('line', 'repeat', 5);
      source.setMaterial(wood);
      source.setProcessParamValues('area', 'power', 70);
      // Both records date from the wood: `line` holds its plan with five passes, `area` the user's
      // power of 70. After the undo the first must follow the present material or machine, while
      // the second keeps its 70.
      const { line: kept, area: own } = structuredClone(source.data.c1!.displays);
      choose();
      source.setDeviceData('line', kept!);
      source.setDeviceData('area', own!);
      expect(entry()).toMatchObject({ materialType, parameter: { [materialType]: { power, repeat: 5 } } });
      expect(entry('area')).toMatchObject({
        materialType: 'customize',
        parameter: { customize: { power: 70 } },
      });
    },
  );

  // The laser that returns after the printer is either the first model or another one. The result
  // must not depend on that.
  it.each(['Fake', 'Strong'])(
    'gives its values on the laser %s to what an undo at a printer brought back',
    (id) => {
      source.setMaterial(wood);
      const kept = structuredClone(source.display('line'));
      source.setMaterial({ ...weak, id: 8 });
      // The printer has no values for engraving, so the undo can't settle the display there. It
      // has to stay known that its 50 belongs to the wood and not to material 8, until a laser is
      // back.
      DataSourceHolder.update(fakeExt({ id: 'Printer', elementDataValues: () => ({}) }));
      source.setDeviceData('line', kept);
      DataSourceHolder.update(fakeExt({ id }));
      source.batchUpdateOfficialMaterial([{ ...weak, id: 8 }]);
      expect(entry()).toMatchObject({ materialType: 'official', parameter: { official: { power: 5 } } });
    },
  );

  it('gives its values to a display that an undo brings back in a project of an older version, too', () => {
    source.setMaterial(wood);
    const { projectData } = source;
    const { data, displays } = projectData.get('c1')!;
    // Without `plansFor` and `plansOf`, nothing in the stored data says for which machine and
    // material the plans were made.
    delete data.LASER_PLANE!.plansFor;
    for (const display of displays.values()) delete display.plansOf;
    source.setProjectData(projectData, [{ id: 'c1', displays: [line] }], [], '');
    // The 33 differs from the plan's 50, so any renewal would show. Neither loading the same
    // material nor an undo under it is a reason for one.
    entry().parameter.official!.power = 33;
    const kept = structuredClone(source.display('line'));
    source.batchUpdateOfficialMaterial([wood]);
    source.setDeviceData('line', structuredClone(kept));
    expect(entry().parameter.official!.power).toBe(33);
    // Now the material is really another one, namely none. The same clone must lose its plan this
    // time.
    source.setMaterial({ id: 0 });
    source.setDeviceData('line', kept);
    expect(entry().materialType).toBe('customize');
  });

  it('leaves its values as the user’s own when it is removed', () => {
    source.setMaterial(wood);
    // The id 0 stands for no material. The 50 stays in use, since the user sees it in the form and
    // hasn't changed it.
    source.setMaterial({ id: 0 });
    expect(source.getOfficialMaterial()).toBeUndefined();
    expect(entry()).toMatchObject({ materialType: 'customize', parameter: { customize: { power: 50 } } });
  });

  it('chooses the knife where several can cut it', () => {
    const toast = vi.fn();
    source.on('knifeCombineMaterialToast', toast);
    // Set directly, so that only the choice of the material can move the line to another process.
    source.data.c1!.mode = 'KNIFE_COMBINE';
    source.setMaterial({
      id: 8,
      processingData: { ACTIVE_KNIFE_CUT: [{ planType: 'official', cutValue: 5 }] },
    });
    expect(source.display('line')).toMatchObject({
      processingType: 'ACTIVE_KNIFE_CUT',
      processHead: 'ACTIVE_CUT',
    });
    // A photo can't be cut, so it keeps its process although the material has a plan for the
    // knife.
    expect(source.display('photo').processingType).toBe('BITMAP_ENGRAVING');
    // The message concerns the material as a whole and comes once, not for each display.
    expect(toast).toHaveBeenCalledOnce();
  });

  it('brings the values for another laser, or keeps the user’s values if it has none', () => {
    const updated = vi.fn();
    source.setMaterial(wood);
    // Listens only after the material has been chosen, so the count below covers the change of
    // laser alone.
    source.on('updateFormData', updated);
    source.batchUpdateLaser('red');
    expect(entry().parameter.official).toMatchObject({ power: 30, speed: 300, laser: 'red', repeat: 1 });
    // The wood has no plan for photos. The display only notes the new laser and keeps its other
    // values.
    expect(entry('photo').parameter.customize!.laser).toBe('red');
    // The cutting entry of the line isn't in use and gets no laser.
    expect(source.display('line').data.VECTOR_CUTTING!.parameter.customize).not.toHaveProperty('laser');
    // One event for the whole change, although several displays were touched. The form would
    // otherwise be rebuilt again and again.
    expect(updated).toHaveBeenCalledOnce();
  });

  it('stays as it is when a laser is mounted before the material is loaded', () => {
    // This power lies behind the wood's plan from the next line on. It must not come into effect
    // when the laser is mounted.
    source.setProcessParamValues('line', 'power', 100);
    source.setMaterial(wood);
    // Takes away only the loaded record, while the displays keep their official values, as in the
    // time before the library answers.
    source.officialMaterial = { id: 'c1', value: undefined };
    source.elements = [line];
    const shown = source.getProcessDataValues();
    // Blue is the laser that the values are for, red another one. With `keepCustomizeParameter`
    // neither may change what the form shows, because without the material nothing better is
    // known.
    for (const laser of ['blue', 'red']) {
      source.batchUpdateLaser(laser, { keepCustomizeParameter: true });
      expect(source.getProcessDataValues()).toEqual(shown);
    }
  });

  // A laser can be chosen for the selected displays or for all. Both ways must lead to the same
  // values.
  it.each([() => source.setProcessDataValues('laser', 'red'), () => source.batchUpdateLaser('red')])(
    'is replaced by the defaults of a chosen laser for which it has no values (%#)',
    (choose) => {
      // The user's earlier power was meant for something else.
      source.setProcessParamValues('line', 'power', 100);
      // The only plan is for blue. With red the display leaves it and takes the default power of
      // 10.
      source.setMaterial({
        id: 8,
        processingData: { VECTOR_ENGRAVING: [{ planType: 'blue', laser: 'blue' }] },
      });
      choose();
      expect(entry()).toMatchObject({
        materialType: 'customize',
        parameter: { customize: { power: 10, laser: 'red' } },
      });
    },
  );

  it('may have one plan for all lasers', () => {
    // The plan names no laser, so it holds for each of them. Choosing red keeps the power of 50
    // and only notes the laser.
    source.setMaterial({
      id: 8,
      processingData: { VECTOR_ENGRAVING: [{ planType: 'official', power: 50 }] },
    });
    source.elements = [line];
    source.setProcessDataValues('laser', 'red');
    expect(entry().parameter.official).toMatchObject({ power: 50, laser: 'red' });
  });

  it('gives each laser its own plan, when it has several of one type', () => {
    // The plan type is the same for both, so searching by type alone would find the red plan with
    // its 20 each time. The laser has to decide as well, and blue gives 21.
    const plans = ['red', 'blue'].map((laser, at) => ({ planType: 'official', laser, power: 20 + at }));
    source.setMaterial({ id: 8, processingData: { VECTOR_ENGRAVING: plans } });
    expect(entry().parameter.official).toMatchObject({ laser: 'blue', power: 21 });
    source.batchUpdateLaser('red');
    expect(entry().parameter.official).toMatchObject({ laser: 'red', power: 20 });
  });
});

describe('the parameter form', () => {
  // The range before is [10, 60], and null means that this end wasn't entered. An entered end that
  // would turn the range around is refused: 5 lies below 10, and 70 above 60. If both ends are
  // entered they are taken as they are, even as [50, 30]. The power is the greater end in each
  // case.
  it.each([
    [[null, 80], [10, 80], 80],
    [[null, 5], [10, 60], 60],
    [[20, null], [20, 60], 60],
    [[70, null], [10, 60], 60],
    [[50, 30], [50, 30], 50],
  ])('takes the power range %j over as %j', (value, range, power) => {
    source.setProcessDataValues('powerMinMaxRange', value);
    expect(entry('photo').parameter.customize).toMatchObject({ powerMinMaxRange: range, power });
  });

  it('shows what the selected displays have in common', () => {
    // Now `area` has 20 and the others 10, so the form shows null for the power. Speed 100 is
    // common to all three.
    source.setProcessParamValues('area', 'power', 20);
    // A parameter that only some displays have is shown with the value of those: the density comes
    // from the area, the bitmap mode from the photo. A display without it doesn't count as
    // different.
    expect(source.getProcessDataValues()).toMatchObject({
      power: null,
      speed: 100,
      processingType: null,
      processIgnore: false,
      density: 100,
      bitmapMode: 'grayscale',
    });
    expect(source.getSaveParamValues()).not.toHaveProperty('processingType');
  });

  it('gives a display no parameter that only others of the selection have', () => {
    source.setMaterial(wood);
    // All three displays are still selected, but of these only the area has a density.
    source.setProcessDataValues('density', 50);
    expect(entry('area').parameter.customize).toMatchObject({ density: 50 });
    // Any change to its values would have made the line's plan the user's own. That it is still
    // official shows that it was passed over.
    expect(entry('line')).toMatchObject({ materialType: 'official' });
    expect(entry('photo').parameter.customize).not.toHaveProperty('density');
    // Selected alone, the display gets every parameter that its form offers.
    source.elements = [photo];
    source.setProcessDataValues('density', 60);
    expect(entry('photo').parameter.customize).toMatchObject({ density: 60 });
  });

  it('cuts no photo that is selected together with shapes', () => {
    source.setProcessDataValues('processingType', 'VECTOR_CUTTING');
    const types = ['line', 'area', 'photo'].map((id) => source.display(id).processingType);
    // The filled area is cut as well. Only the bitmap, for which cutting isn't offered, keeps its
    // process.
    expect(types).toEqual(['VECTOR_CUTTING', 'VECTOR_CUTTING', 'BITMAP_ENGRAVING']);
  });

  it('does not show a shape as engraved that is still cut, when the chosen process is only for photos', () => {
    const canvas = fakeCanvas();
    // Needs a canvas whose calls can be checked, since the records alone don't show what is drawn.
    start(fakeExt(), { canvas, canvasList: new Map() });
    source.setProcessDataValues('processingType', 'VECTOR_CUTTING');
    // The selection still contains the shapes, but this process isn't offered for them. Only the
    // photo takes it.
    source.setProcessDataValues('processingType', 'BITMAP_ENGRAVING');
    expect(source.display('line').processingType).toBe('VECTOR_CUTTING');
    const engraved = expect.objectContaining({ isFill: true });
    // The ids limit the drawing style to the photo. Without them the canvas would fill the whole
    // selection, and the line would look engraved while it is cut.
    expect(canvas.updateSelectedAttributes).toHaveBeenLastCalledWith(engraved, ['photo']);
  });

  it('gives shapes the only type of a machine that prints them like photos', () => {
    const [photoType] = source.getProcessingTypes({ imageType: 'BITMAP' });
    // Nothing is offered for vector shapes as such, and only one type altogether. Keeping to the
    // list for shapes would leave them without any process on such a machine.
    source.getProcessingTypes = ({ imageType } = {}) => (imageType === 'VECTOR' ? [] : [photoType!]);
    source.setProcessDataValues('processingType', 'BITMAP_ENGRAVING');
    expect(source.display('line').processingType).toBe('BITMAP_ENGRAVING');
  });

  it('makes a recommended plan the user’s own when one value changes, and goes back to it', () => {
    source.setMaterial(wood);
    source.elements = [line];
    // One change copies the whole plan into the user's values, so the speed of 200 comes along.
    // The official block stays with its 50, ready for the way back.
    source.setProcessDataValues('power', 33);
    expect(entry()).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power: 33, speed: 200 }, official: { power: 50 } },
    });
    // The data from the form pass the same checks as other values: 999 is lowered to the 400 of
    // this mode, and a parameter that the process doesn't have is dropped.
    source.setProcessDataValues('materialType', { type: 'red', data: { power: 30, speed: 999, unknown: 1 } });
    expect(entry()).toMatchObject({ materialType: 'official', planType: 'red' });
    expect(entry().parameter.official).toMatchObject({ power: 30, speed: 400 });
    expect(entry().parameter.official).not.toHaveProperty('unknown');
  });

  it('forgets a deleted parameter set but not its values', () => {
    source.elements = [line];
    source.setProcessDataValues('saveParam', {
      id: 's1',
      processingType: 'VECTOR_ENGRAVING',
      data: { power: 77 },
    });
    // A display that uses a saved set has its id as the material type. Once the set is gone that
    // id would lead nowhere, so it becomes `customize`, while the power of 77 stays.
    expect(entry().materialType).toBe('s1');
    source.removeProcessingParam('s1');
    expect(entry()).toMatchObject({ materialType: 'customize', parameter: { customize: { power: 77 } } });
  });

  it('leaves powers that differ as they are when they are saved together', () => {
    source.elements = [line, { ...line, id: 'other' }];
    source.setProcessParamValues('other', 'power', 20);
    // The powers are 10 and 20, so there is none in common that could be saved. Applying the set
    // to both displays must not write an empty power over them.
    const data = source.getSaveParamValues();
    source.setProcessDataValues('saveParam', { id: 's1', processingType: 'VECTOR_ENGRAVING', data });
    expect(entry('line').parameter.customize).toMatchObject({ power: 10, speed: 100 });
    expect(entry('other').parameter.customize).toMatchObject({ power: 20, speed: 100 });
  });

  it('takes the values of a test matrix where they differ from the recommended ones', () => {
    source.setMaterial(wood);
    const request = { processingType: 'VECTOR_ENGRAVING', planType: 'red' } as const;
    // A display that already has the plan type of the request is skipped; here it is `blue`, so
    // the request applies. The 0 means that the test has no speed, and the red plan's 300 is taken
    // for the comparison. Power 30 and speed 300 equal the plan, so it stays official.
    source.setMatrixParamFromOutside({ ...request, matrix: { power: 30, speed: 0 } });
    expect(entry()).toMatchObject({ materialType: 'official', planType: 'red' });
    // The first request has set the plan type to `red`. Without going back to `blue`, the next one
    // would skip the display.
    entry().planType = 'blue';
    // 31 differs from the recommended 30, so the values of the test become the user's own, and the
    // light source is noted with them.
    source.setMatrixParamFromOutside({ ...request, matrix: { power: 31, speed: 300 } });
    expect(entry()).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power: 31, speed: 300, processingLightSource: 'red' } },
    });
    entry().planType = 'blue';
    // The speed of 0 is left out when the values are set, so the 300 of the red plan stays beside
    // the new power of 32.
    source.setMatrixParamFromOutside({ ...request, matrix: { power: 32, speed: 0 } });
    expect(entry().parameter.customize).toMatchObject({ power: 32, speed: 300 });
  });

  it('takes no speed of a test matrix that the attachment does not allow', () => {
    const processingTypeList = source.getProcessingTypes({});
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    const matrix = { power: 30, speed: 300 };
    // Takes the way over all displays of this type, which here is the line alone. The area gets
    // the same values below through the form, as the selected display.
    source.setMatrixParamFromOutside({ processingType: 'VECTOR_ENGRAVING', planType: 'red', matrix });
    source.elements = [area];
    source.setProcessDataValues('matrixParam', matrix);
    const speeds = () => ['line', 'area'].map((id) => entry(id).parameter.customize!.speed);
    expect(speeds()).toEqual([80, 80]);
    // The 300 found by the test is only lowered, not given up, so both displays return to it.
    source.setDeviceFormValues('mode', { value: 'LASER_PLANE', processingTypeList });
    expect(speeds()).toEqual([300, 300]);
  });

  it('keeps each of several displays to the speed that its own type allows', () => {
    start(
      fakeExt({
        // The limit depends on the process, and no minimum is given. One speed for both displays
        // must therefore be checked for each display by itself: 300 becomes 25 for the line and
        // stays 300 for the area.
        getSpeedScope: (_, { processingType }) => ({ max: processingType === 'VECTOR_ENGRAVING' ? 25 : 400 }),
      }),
    );
    source.elements = [line, area];
    source.setProcessDataValues('speed', 300);
    expect(['line', 'area'].map((id) => entry(id).parameter.customize!.speed)).toEqual([25, 300]);
  });
});

describe('a copied display', () => {
  // `sourceId` names the display whose values the copy takes over. It has no record of its own
  // yet.
  const copy = { ...line, id: 'copy', sourceId: 'line' };

  // An empty name means that the source canvas isn't known. The record is then found through the
  // id of the original.
  it.each(['c1', ''])('has the values of its original on the same canvas (named "%s")', (sourceCanvasId) => {
    source.setMaterial(wood);
    source.setProcessParamValues('line', 'power', 44);
    source.setDisplays({ sourceCanvasId, targetCanvasId: 'c1', displayJSONs: [copy] });
    // Changes the original after copying. If both shared one entry, the copy would now have a
    // power of 1 as well.
    source.setProcessParamValues('line', 'power', 1);
    expect(entry('copy').parameter.customize!.power).toBe(44);
  });

  // The look of the copy was fixed when it was copied, while its original may have been changed
  // since. The fill therefore decides, and the type of the original is taken only where it fits.
  it.each([
    [false, 'FILL_VECTOR_ENGRAVING', 'VECTOR_ENGRAVING'],
    [true, 'VECTOR_CUTTING', 'FILL_VECTOR_ENGRAVING'],
  ] as const)('is processed as it looks (filled: %s), though its original is now %s', (isFill, now, type) => {
    source.setProcessingType('line', now);
    const displayJSONs = [{ ...copy, isFill }];
    source.setDisplays({ sourceCanvasId: 'c1', targetCanvasId: 'c1', displayJSONs });
    expect(source.display('copy')).toMatchObject({ processingType: type, isFill });
  });

  // With the id `copy` the photo is a new display. With `line` it takes the place of the original
  // and finds that one's record there.
  it.each(['line', 'copy'])(
    'that is a photo is engraved, though it was copied from a shape that is cut, or replaces it (id "%s")',
    (id) => {
      source.setProcessingType('line', 'VECTOR_CUTTING');
      // Whether a display is left out of the job has nothing to do with its kind, so this is taken
      // over although the process isn't.
      source.display('line').processIgnore = true;
      const displayJSONs = [{ ...photo, id, sourceId: 'line' }];
      source.setDisplays({ sourceCanvasId: '', targetCanvasId: 'c1', displayJSONs });
      const values = { type: 'BITMAP', processingType: 'BITMAP_ENGRAVING', processIgnore: true };
      expect(source.display(id)).toMatchObject(values);
    },
  );

  it('is still cut by a laser, though its canvas was copied while a printer was there', () => {
    source.setProcessingType('line', 'VECTOR_CUTTING');
    // This machine offers no types, so nothing can be checked against it. The type must be copied
    // as it is, for the laser that comes back later.
    DataSourceHolder.update(fakeExt({ getProcessingTypes: () => [] }));
    source.canvasId = 'c2';
    source.setDisplays({ sourceCanvasId: 'c1', targetCanvasId: 'c2', displayJSONs: [copy] });
    DataSourceHolder.update(fakeExt());
    expect(source.display('copy').processingType).toBe('VECTOR_CUTTING');
  });

  it('is cut as before after a photo was in its place for a while', () => {
    source.setProcessingType('line', 'VECTOR_CUTTING');
    source.setProcessParamValues('line', 'power', 77);
    // First a bitmap takes the id of the line, then the path returns. While the photo is there,
    // the cutting values must stay in the record unused, as the 77 has to come back with them.
    for (const display of [{ ...photo, id: 'line' }, line])
      source.setDisplays({ sourceCanvasId: '', targetCanvasId: 'c1', displayJSONs: [display] });
    expect(source.display('line')).toMatchObject({ type: 'PATH', processingType: 'VECTOR_CUTTING' });
    expect(entry().parameter.customize!.power).toBe(77);
  });

  // 50 is the power of the wood's plan and 12 one that the user has set. Both must arrive as the
  // user's own values, because without a material there is no plan on the new canvas.
  it.each([
    [50, 'c1'],
    [12, 'c1'],
    [12, ''],
  ])('takes its power of %i along from canvas "%s" to one without a material', (power, sourceCanvasId) => {
    source.setMaterial(wood);
    if (power !== 50) source.setProcessParamValues('line', 'power', power);
    source.canvasId = 'c2';
    source.setDisplays({ sourceCanvasId, targetCanvasId: 'c2', displayJSONs: [copy] });
    expect(entry('copy')).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power } },
    });
    expect(entry('copy').parameter.official).toBeUndefined();
  });

  // In the first row the line comes along with its copy, and the copy follows that one, not the
  // cut line on `c1`. In the second the list also needs `area`, which only `c1` has. So `c1` is
  // the source, although `c2` has a line too.
  it.each([
    ['a template has settings of its own on each canvas', [line, copy], 'VECTOR_ENGRAVING'],
    [
      'shapes come from the canvas that has them all',
      [copy, { ...copy, id: 'new', sourceId: 'area' }],
      'VECTOR_CUTTING',
    ],
  ])('goes by its own original where several canvases have the same ids: %s', (_, displayJSONs, type) => {
    source.setProcessingType('line', 'VECTOR_CUTTING');
    source.canvasId = 'c2';
    // Puts a line on `c2` that is engraved by default. The same id now has two different
    // processes, and the choice of canvas shows in the result.
    if (!displayJSONs.includes(line)) source.elements = [line];
    source.setDisplays({ sourceCanvasId: '', targetCanvasId: 'c2', displayJSONs });
    expect(source.display('copy').processingType).toBe(type);
  });

  it('goes by the template that was selected, not by the same one on another canvas', () => {
    const part = { ...line, id: 'part', rootComponentId: 'tag' };
    // The template carries its part in `flattenDisplayJSON`, so the part belongs to it without
    // being selected by itself.
    const tag = { ...line, id: 'tag', type: 'COMPONENT', flattenDisplayJSON: [part] };
    const paste = (targetCanvasId: string, display: DisplayJSON) => {
      source.setDisplays({ sourceCanvasId: '', targetCanvasId, displayJSONs: [display] });
      return source.display(display.id, targetCanvasId).processingType;
    };
    source.canvasId = 'c2';
    // On `c2` the part of the template is cut and the line is engraved. On `c1` it is the other
    // way round, which makes visible from which canvas a copy took its process.
    source.elements = [tag, line, part];
    source.setProcessingType('part', 'VECTOR_CUTTING');
    source.canvasId = 'c1';
    source.elements = [tag, line];
    source.setProcessingType('line', 'VECTOR_CUTTING');
    // Both canvases have the line, but the one on `c1` was selected last, and that one is cut.
    expect(paste('c2', copy)).toBe('VECTOR_CUTTING');
    // The part follows the template on `c1` for the same reason. Taking the record from `c2` would
    // cut it.
    expect(paste('c1', { ...line, id: 'taken apart', sourceId: 'part' })).toBe('VECTOR_ENGRAVING');
  });

  it('has the speed of its original where that was slowed by the mode of its canvas', () => {
    const processingTypeList = source.getProcessingTypes({});
    source.setProcessParamValues('line', 'speed', 200);
    // The original now runs at 80 with 200 remembered behind it. Canvas `c2` has another mode, so
    // the copy must get the 200 and not the lowered value.
    source.setDeviceFormValues('mode', { value: 'LASER_CYLINDER', processingTypeList });
    source.canvasId = 'c2';
    source.setDisplays({ sourceCanvasId: 'c1', targetCanvasId: 'c2', displayJSONs: [copy] });
    expect(entry('copy').parameter.customize!.speed).toBe(200);
  });

  it('gets the values of the other canvas’s material, whichever canvas is current', () => {
    // The original uses the blue plan, which the material of the other canvas doesn't have. The
    // copy has to move to that one's red plan.
    source.setMaterialType('line', { type: 'blue' });
    source.canvasId = 'c2';
    source.setMaterial({
      id: 9,
      processingData: { VECTOR_ENGRAVING: [{ planType: 'red', power: 5, speed: 500 }] },
    });
    // The current canvas is now `c1` with the wood. Looking up the material there instead of on
    // `c2` would give the copy the wrong power.
    source.canvasId = 'c1';
    source.setMaterial(wood);
    source.setDisplays({ sourceCanvasId: 'c1', targetCanvasId: 'c2', displayJSONs: [copy] });
    // The plan asks for a speed of 500, which is lowered to the 400 that this mode allows.
    expect(source.display('copy', 'c2').data.VECTOR_ENGRAVING).toMatchObject({
      planType: 'red',
      parameter: { official: { power: 5, speed: 400 } },
    });
    // These values don't belong to the first material, even if this canvas gets it before an undo.
    const kept = structuredClone(source.display('copy', 'c2'));
    source.canvasId = 'c2';
    source.setMaterial(wood);
    source.setDeviceData('copy', kept);
    // The copy is on the red plan, for which the wood has a power of 30. The 5 in the clone was
    // for material 9.
    expect(entry('copy').parameter.official!.power).toBe(30);
  });

  it('gets the values of the other canvas’s material also if that is loaded only later', () => {
    source.setMaterial(wood);
    source.canvasId = 'c2';
    const paper = { id: 9, processingData: { VECTOR_ENGRAVING: [{ planType: 'blue', power: 5 }] } };
    source.setMaterial(paper);
    const stored = source.projectData;
    // Begins a new session in which no material is loaded. The stored canvases only name theirs.
    start();
    const canvases = ['c1', 'c2'].map((id) => ({ id, displays: id === 'c1' ? [line] : [] }));
    source.setProjectData(stored, canvases, [], 'SabloMax');
    source.setDisplays({ sourceCanvasId: 'c1', targetCanvasId: 'c2', displayJSONs: [copy] });
    const powers = () => source.display('copy', 'c2').data.VECTOR_ENGRAVING!.parameter;
    // The copy doesn't bring the 50 of the wood along, as `c2` names another material. Until that
    // is loaded, the default of 10 is used.
    expect(powers()).toMatchObject({ customize: { power: 10 } });
    source.batchUpdateOfficialMaterial([paper]);
    expect(powers()).toMatchObject({ official: { power: 5 } });
  });

  it('gets default values when the other canvas’s material has none, as those of its own may be too strong there', () => {
    source.setMaterial(wood);
    source.canvasId = 'c2';
    // This canvas does have a material, only without plans. That is different from a canvas with
    // none, to which the power of the original is taken along.
    source.setMaterial({ id: 9, processingData: {} });
    source.setDisplays({ sourceCanvasId: 'c1', targetCanvasId: 'c2', displayJSONs: [copy] });
    expect(entry('copy')).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power: 10 } },
    });
  });
});

describe('a stored project', () => {
  it('comes back as it was, on canvases that have changed since', () => {
    source.setMaterial(wood);
    // Refers to a saved set that isn't handed in when the project is opened. Its values must
    // survive, but the reference can't.
    source.setMaterialType('area', { type: 'gone', data: { power: 66 } });
    const stored = source.projectData;
    const copy = { ...line, id: 'copy', sourceId: 'line' };
    // The canvas has three displays, while only two are handed over on opening. The copy has to be
    // found on the canvas itself.
    const canvas = fakeCanvas([line, area, copy]);
    start(fakeExt(), { canvas, canvasList: new Map([['c1', canvas]]) });
    // The line is handed in as filled, although it was stored as engraved. The present form wins
    // over the stored type.
    const displays = [{ ...line, isFill: true }, area];
    source.setProjectData(stored, [{ id: 'c1', displays }], [], 'SabloMax');

    expect(Object.keys(source.data.c1!.displays)).toEqual(['line', 'area', 'copy']);
    // The display was filled after the project had been stored.
    expect(source.display('line')).toMatchObject({ processingType: 'FILL_VECTOR_ENGRAVING', isFill: true });
    expect(entry('area')).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power: 66 } },
    });
    // The copy was never stored. It finds its original through `sourceId` and takes over the plan
    // with its power of 50.
    expect(source.display('copy').data.VECTOR_ENGRAVING!.parameter.official!.power).toBe(50);
    // The stored form has no planning and no `processPath`. SabloMax supports it in this mode, so
    // the automatic one is set.
    expect(source.currentModeData).toMatchObject({ material: 7, pathPlanning: 'auto' });
    // The last call is for the copy, an engraved line: the orange style of VECTOR_ENGRAVING,
    // without a fill.
    expect(canvas.updateDisplayConfig).toHaveBeenLastCalledWith({
      updateCanvasDisplay: false,
      enableFill: true,
      lineColor: 0xfa9228,
      fillColor: 0xfa9228,
      isFill: false,
    });
  });

  it('keeps how its paths are planned while it is opened without its machine', () => {
    const planned = { pathPlanning: 'custom', fillPlanning: 'group', isProcessByLayer: true };
    for (const [key, value] of Object.entries(planned)) source.setDeviceFormValues(key, value);
    // Stores the project and opens it again for the given model, so each call also tests that the
    // planning survives the export.
    const openOn = (model: string) =>
      source.setProjectData(source.projectData, [{ id: 'c1', displays: [line] }], [], model);
    // No model is called by an empty name, so planning isn't supported. The user's choice is put
    // aside under `planned`, and `noSupport` takes its place.
    openOn('');
    expect(source.currentModeData.pathPlanning).toBe('noSupport');
    // A second time without the machine. The planning now reads `noSupport`, which must not be put
    // aside over the real choice.
    openOn('');
    // Supports planning in this mode, so the values put aside come back. `isProcessByLayer` was
    // never replaced and needs no restoring.
    openOn('SabloMax');
    expect(source.currentModeData).toMatchObject(planned);

    openOn('');
    // The same return, but by connecting the machine while the project is open instead of opening
    // it again.
    DataSourceHolder.update(fakeExt({ id: 'SabloMax' }));
    expect(source.currentModeData).toMatchObject(planned);
  });

  it('gets no values of a material from the last project’s canvas with the same id', () => {
    const stored = source.projectData;
    source.setMaterial(wood);
    // The stored canvas has the same id but names material 8. The plans still in memory for `c1`
    // are those of the wood, so a new display must not get their power of 50.
    stored.get('c1')!.data.LASER_PLANE!.material = 8;
    source.setProjectData(stored, [{ id: 'c1', displays: [line] }], [], '');
    source.elements = [{ ...line, id: 'new' }];
    expect(entry('new')).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power: 10 } },
    });
  });

  it('has values to work with even where the official ones are not loaded yet', () => {
    const stored = source.projectData;
    // The record has no entry for any process. Opening has to create one.
    stored.get('c1')!.displays.get('line')!.data = {};
    source.setProjectData(stored, [{ id: 'c1', displays: [line] }], [], '');
    // The entry is official but has no official block yet. `valuesInEffect` then falls back to the
    // customize block, which is why the form can show a power of 10.
    expect(entry().materialType).toBe('official');
    expect(source.getProcessDataValues()).toMatchObject({ power: 10 });
    // The job says `customize`, because those are the values that it really contains.
    expect(source.currentDeviceData.displays.get('line')!.data.VECTOR_ENGRAVING).toMatchObject({
      materialType: 'customize',
      parameter: { customize: { power: 10 } },
    });
    // Turns the values in effect into the user's own, so the 10 stays beside the new speed.
    source.setProcessParamValues('line', 'speed', 50);
    expect(entry().parameter.customize).toMatchObject({ power: 10, speed: 50 });
  });

  it('keeps on a machine without parameters what was left out of the job, and its type for others', () => {
    // This machine offers neither parameters nor types, so opening a project there has nothing to
    // check the displays against.
    start(fakeExt({ elementDataValues: {}, getProcessingTypes: () => [] }));
    source.setProcessDataValues('processIgnore', true);
    source.setProjectData(source.projectData, [{ id: 'c1', displays: [line, area] }], [], '');
    expect(source.display('line').processIgnore).toBe(true);
    // The user turns to another machine.
    DataSourceHolder.update(fakeExt());
    // No type could be looked up while the first machine was there. Now each display has the one
    // that suits its form, and the default values to go with it.
    expect(source.display('line').processingType).toBe('VECTOR_ENGRAVING');
    expect(source.display('area').processingType).toBe('FILL_VECTOR_ENGRAVING');
    expect(entry().parameter.customize).toMatchObject({ power: 10 });
  });

  // Each row lacks one piece of what a stored canvas normally has. The display must get a record
  // all the same, from what the canvas shows.
  it.each<[string, object | null]>([
    ['a canvas', null],
    ['its values', { mode: 'LASER_PLANE', displays: new Map() }],
    ['a display', { mode: 'LASER_PLANE', data: {}, displays: new Map([['line', null]]) }],
    ['the form of its displays', { mode: 'LASER_PLANE', data: {}, displays: { line: {} } }],
    ['its mode', { mode: '__proto__', data: {}, displays: new Map() }],
  ])('opens without %s, and changes nothing beyond itself', (_, canvas) => {
    const canvasManager = fakeCanvas([line]);
    start(fakeExt(), { canvas: canvasManager, canvasList: new Map([['c1', canvasManager]]) });
    // LR320 isn't in the list of models, so the values for unsupported planning are written into
    // the form. With `__proto__` as the mode, a plain lookup would give the prototype of all
    // objects as that form.
    source.setProjectData(new Map([['c1', canvas]]) as never, [{ id: 'c1', displays: [line] }], [], 'LR320');
    expect(Object.keys(source.data.c1!.displays)).toEqual(['line']);
    // If that had happened, even a new empty object would have these names.
    expect(['pathPlanning', 'fillPlanning'].filter((name) => name in {})).toEqual([]);
  });

  it.each([null, 5, { parameter: 'x' }])('has the defaults in place of the damaged entry %o', (damaged) => {
    const stored = source.projectData;
    stored.get('c1')!.displays.get('line')!.data.VECTOR_ENGRAVING = damaged as never;
    source.setProjectData(stored, [{ id: 'c1', displays: [line, area] }], [], '');
    expect(entry('line').parameter.customize).toMatchObject({ power: 10, speed: 100 });
    // The entry of the neighbour was sound. It is checked because one damaged entry must not stop
    // the rest from being opened.
    expect(entry('area').parameter.customize).toMatchObject({ power: 10 });
  });

  it('keeps its filled areas on a machine without processes, such as a printer', () => {
    // A real canvas instead of the fake one, because the fill has to pass through its import and
    // export.
    const { canvas } = new CanvasDriver();
    start(fakeExt({ getProcessingTypes: () => [] }), { canvas, canvasList: new Map([['c1', canvas]]) });
    const displays = [{ ...area, type: 'RECT', width: 20, height: 10 }];
    const design = { id: 'c1', title: '', layerData: {}, groupData: {}, displays, extendInfo: {} };
    canvas.importCanvasProjectJSON(design);
    // The machine offers no process for the area. That must not be read as a reason to empty it.
    expect(canvas.exportCanvasJSON()).toMatchObject([{ id: 'area', isFill: true }]);
    canvas.destroy();
  });

  it('has a process also for a display whose record is lost', () => {
    const stored = source.projectData;
    // The record is there but has neither form nor type. Both come from the display that the
    // canvas hands in.
    stored.get('c1')!.displays.set('line', {} as never);
    source.setProjectData(stored, [{ id: 'c1', displays: [line] }], [], '');
    expect(source.display('line')).toMatchObject({ type: 'PATH', processingType: 'VECTOR_ENGRAVING' });
  });

  it('takes no power range from nothing', () => {
    // There is nothing to compare afterwards. The test passes if the call doesn't throw.
    source.setProcessDataValues('powerMinMaxRange', null);
  });

  it.each(['__proto__', 'constructor'])(
    'with the process %s changes nothing beyond itself',
    (processingType) => {
      // On a plain object these names lead to things that it only inherits: `__proto__` to the
      // prototype of all objects, `constructor` to the function Object. `entryOf` therefore looks
      // only at the object's own values.
      const display = { type: 'PATH', isFill: false, processingType, data: { CUT: { parameter: {} } } };
      const stored = new Map([['c1', { mode: 'UNKNOWN', data: {}, displays: new Map([['line', display]]) }]]);
      source.setProjectData(stored as never, [{ id: 'c1', displays: [line] }], [], '');
      // The first check would find values written to the shared prototype, the second those
      // written to Object itself.
      expect(['parameter', 'materialType'].filter((name) => name in {} || name in Object)).toEqual([]);
    },
  );
});

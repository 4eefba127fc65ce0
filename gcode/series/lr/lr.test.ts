/*
 * Sends small designs through the generator service on a fake platform and checks the manifests
 * that it writes. Most tests vary one of the base items by spreading it and hand it to `generate`,
 * which returns the parsed process and framing programs. The last two call the parameter, element
 * and head functions directly on a parser, to pass in options and device values by hand. Unless a
 * test brings its own platform or design, each call makes new ones, so no state passes from one
 * job to the next.
 */
import { expect, test } from 'vitest';
import type { ProcessingOptions } from '../../context';
import { config as lr320 } from '../../devices/lr-series/base/config';
import { config as lr360, SAFETY_KEY_BLUE_LIGHT } from '../../devices/lr-series/lr360/config';
import { createDesign, type DesignItem, FakePlatform } from '../../job/fake-platform';
import { GeneratorDataParser } from '../../job/generator-data-parser';
import type { CanvasDeviceData, CanvasElement, ModeSettings, ProcessElement } from '../../job/types';
import { GcodeGeneratorService } from '../../service';
import { transformElements } from './elements';
import { buildLrHeadTail } from './head-tail';
import { transformProcessParams } from './process-params';

/**
 * The manifest holds ten times the power and sixty times the speed of the settings, so this cut
 * comes out with power 500 and speed 600 wherever the expectations below name raw manifest values.
 */
const cut: DesignItem = {
  element: { id: 'cut', x: 10, y: 20, width: 50, height: 30 },
  processingType: 'VECTOR_CUTTING',
  params: { power: 50, speed: 10, repeat: 3, processingLightSource: 'blue' },
};
/**
 * The frequency is a text here, as a stored setting may be. A text that is a plain number has to
 * be accepted, unlike the ones with commands in them further down.
 */
const fill: DesignItem = {
  element: { id: 'fill', isFill: true },
  processingType: 'FILL_VECTOR_ENGRAVING',
  params: { power: 20, speed: 80, repeat: 1, density: 100, processingLightSource: 'red', frequency: '40' },
};
const photo: DesignItem = {
  element: { id: 'photo', type: 'BITMAP', extraPath: '/data/photo', oWidth: 100, oHeight: 100 },
  processingType: 'BITMAP_ENGRAVING',
  params: {
    ...{ power: 10, powerMinMaxRange: [1, 60], speed: 80, repeat: 2, processingLightSource: 'blue' },
    ...{ bitmapMode: 'grayscale', bitmapEngraveMode: 'dot', dpi: 254 },
  },
};

interface Job {
  mode?: string;
  settings?: ModeSettings;
  type?: string;
  deviceInfo?: Record<string, unknown>;
  options?: ProcessingOptions;
  platform?: FakePlatform;
  design?: { canvasData: CanvasElement[]; deviceData: CanvasDeviceData };
}

/**
 * Runs one job and reads back what it wrote. A given design takes the place of the items, which is
 * why tests that pass one leave the list empty. The settings are stored under the job's own mode,
 * since the parameters are looked up by that key.
 */
async function generate(deviceType: string, items: DesignItem[], job: Job = {}) {
  const { mode = 'LASER_PLANE', settings = {}, type = 'all', deviceInfo, options } = job;
  const { platform = new FakePlatform(), design = createDesign(items) } = job;
  const { canvasData, deviceData } = design;
  const result = await new GcodeGeneratorService(platform).generateGcode({
    deviceType,
    type,
    canvasData,
    deviceData: { ...deviceData, mode, data: { [mode]: settings } },
    processingOptions: { deviceInfo, ...options },
  });
  // A job of type "process" or "walkBorder" need not write both manifests, so an absent one
  // becomes undefined here instead of failing in every test that looks at the other.
  const [program, framing] = ['manifest.json', 'borderManifest.json'].map((name) =>
    platform.jobFile(name) ? platform.jobJson(name) : undefined,
  );
  return { result, platform, program, framing };
}

/** The commands of a program in the order in which they run, with the kit's own part as one line. */
function commandsOf({ head, elements, tail }: { head: string; elements: ProcessElement[]; tail: string }) {
  // Inside this callback, `head` and `tail` belong to the element and hide those of the program,
  // which count again in the return below.
  const bodies = elements.map(({ filename, power, speed, repeat, head, tail }) => {
    return `${head}(${filename}: power ${power}, speed ${speed}, repeat ${repeat})\n${tail}`;
  });
  return head + bodies.join('') + tail;
}

const lasers = ['SabloMax', 'LR330', 'LR360', 'LR380', 'LR390', 'LR390-CLASS-4'];
test.each([
  ...lasers.map((deviceType) => ({ deviceType, mode: 'LASER_PLANE' })),
  { deviceType: 'SabloMax', mode: 'LASER_CYLINDER' },
  { deviceType: 'SabloMax', mode: 'CONVEYOR_EXTENSION' },
])('the programs of a $deviceType in $mode', async ({ deviceType, mode }) => {
  const deviceInfo = { zPositionSecondCompensate: '1.2', blueLaserTemp: 10, defaultFanGear: 2 };
  const { program, framing } = await generate(deviceType, [cut, fill, photo], { mode, deviceInfo });
  const text = `${commandsOf(program)}\n--- framing\n${commandsOf(framing)}`;
  // The file name is made of the device type and the mode, so two rows must not share both.
  // Outside CI, Vitest writes a snapshot that doesn't exist yet and passes, so the file of a new
  // row has to be read before it is relied on.
  await expect(text).toMatchFileSnapshot(`./programs/${deviceType}-${mode}.gcode`);
});

/**
 * Frames the cut in a changed size and undoes the scaling of the manifest, so the tables can state
 * power in percent and speed as in the settings: 42 becomes 4.2, and 1,440,000 becomes 24,000.
 */
const framingOf = async (deviceType: string, size: Partial<CanvasElement>, deviceInfo = {}) => {
  const element = { ...cut.element, ...size };
  const job = { type: 'walkBorder', deviceInfo };
  const { framing } = await generate(deviceType, [{ ...cut, element }], job);
  const { power, speed } = framing.elements[0];
  return { power: power / 10, speed: speed / 60, head: framing.head };
};

// A frame power from the device is in tenths of a percent: 60 gives 6 %. On the class 4 model,
// warmth adds to whichever base applies: 35.7 degrees add 0.3, so 12.5 becomes 12.8 and 6 becomes
// 6.3, while 50 degrees add 1 and give 7. On an LR360, 10 degrees raise the power, but neither 25
// nor -5 does, and an unknown temperature gives the normal 4.2.
test.each([
  ['LR330', {}, 5.5],
  ['LR380', { framePower: 60 }, 6],
  ['LR360', { blueLaserTemp: 25 }, 4.2],
  ['LR360', { blueLaserTemp: 10 }, 4.8],
  ['LR360', { blueLaserTemp: -5 }, 4.2],
  ['LR360', { blueLaserTemp: null }, 4.2],
  ['LR390-CLASS-4', {}, 12.5],
  ['LR390-CLASS-4', { blueLaserTemp: 35.7 }, 12.8],
  ['LR390-CLASS-4', { customFramePower: 60, blueLaserTemp: 35.7 }, 6.3],
  ['LR390-CLASS-4', { customFramePower: 60, blueLaserTemp: 50 }, 7],
])('%s with %o frames at %d %%', async (deviceType, deviceInfo, power) => {
  expect((await framingOf(deviceType, {}, deviceInfo)).power).toBeCloseTo(power);
});

test('nothing is framed with a power that is not a number', async () => {
  await expect(framingOf('LR380', {}, { framePower: 'high' })).rejects.toThrow('is not a number');
});

// The outlines are 2 × (10 + 15) = 50 and 2 × (10 + 15.5) = 51 long, so the two rows stand on
// either side of the limit, and a length of exactly 50 still counts as short.
test.each([
  [{ width: 10, height: 15 }, { power: 3.5, speed: 3333 }, 'M542 S0'],
  [{ width: 10, height: 15.5 }, { power: 12.5, speed: 24_000 }, 'M542 S1'],
])('an LR390 frames %o by the length of the outline', async (size, params, command) => {
  const framing = await framingOf('LR390', size);
  expect(framing).toMatchObject(params);
  expect(framing.head).toContain(command);
});

test.each([
  ['LR390', 12.5],
  ['LR390-CLASS-4', 53],
])('an %s of cheaper hardware frames in its pass-through mode, at %d %%', async (deviceType, power) => {
  const deviceInfo = {
    ...{ hardwareVersion: 1, blueLaserTemp: 40, laserOffsetBlue: { x: 1.5, y: -2 } },
    flCalibForBigBluePath: 'LR390/SN1/fl_calib_BIG_BLUE.json',
  };
  const { program, framing } = await generate(deviceType, [cut], { deviceInfo });
  // The laser's offset is subtracted from the axes: 0 - 1.5 = -1.5 for X and 0 - (-2) = 2 for Y.
  // What the head turns on with `M599 S1` the tail has to turn off again.
  expect(framing).toMatchObject({
    head: expect.stringContaining('M114 S1\nM599 S1'),
    tail: expect.stringContaining('M599 S0'),
    params: { transform: [{ offset: -1.5 }, { offset: 2 }] },
    elements: [{ power: power * 10 }],
    fl_calib_big_blue_LR390: deviceInfo.flCalibForBigBluePath,
  });
  // The same job also makes the process program, for which `passThroughOf` returns undefined.
  // Neither the command, the shift nor the calibration path may get into it, or the piece would be
  // burnt beside its place.
  expect(program.head + program.tail).not.toContain('M599');
  expect(program.params.transform).toMatchObject([{ offset: 0 }, { offset: 0 }]);
  expect(program).not.toHaveProperty('fl_calib_big_blue_LR390');
});

test('elements at several heights are burnt from the lowest up, each in its focus', async () => {
  const items = [5, 0, 5].map((customZ, at) => ({
    ...cut,
    element: { id: `at${at}`, stroke: { customZ } },
  }));
  const { program } = await generate('SabloMax', items, { type: 'process' });
  // Three items give two elements: the two at 5 share one, although the item at 0 stands between
  // them. The expected heights are 8 more than `customZ`, so 5 becomes 13 and 0 becomes 8. The
  // list keeps the order of the design; it is `layer_id` that puts the lower level first.
  expect(program.elements).toMatchObject([
    {
      layer_id: 2,
      customZ: 13,
      head: expect.stringContaining('\nG102\nG0Z13F600\nG103\nG0F180000\n# block'),
    },
    { layer_id: 1, customZ: 8 },
  ]);
});

test('at a height of its own, each laser has its own focus, and the head ends at the last height', async () => {
  const deviceInfo = { zPositionSecondCompensate: 1.5 };
  const at = (customZ: number, { element, ...item }: DesignItem) => ({
    ...item,
    element: { ...element, id: `at${customZ}`, stroke: { customZ } },
  });
  // Lists the heights of the Z moves as they stand in the head, the elements and the tail, so an
  // expectation shows the whole way of the head, including a move that is missing or made twice.
  const levelsOf = async (items: DesignItem[], deviceType = 'SabloMax', settings = {}) => {
    const { program } = await generate(deviceType, items, { deviceInfo, settings });
    return [...commandsOf(program).matchAll(/G0Z(.*)F/g)].map(([, height]) => height);
  };
  // The head first shifts by 1.5 for the second laser. The red area is burnt at 8 + 0 + 1.5 = 9.5
  // and the blue cut at 8 + 5 = 13. As the program ends with the blue laser at a height of its
  // own, the tail has no shift to take back.
  expect(await levelsOf([at(0, fill), at(5, cut)])).toEqual(['1.5', '9.5', '13']);
  // Here the red area comes last, at 8 + 5 + 1.5 = 14.5. The head is then still in the focus of
  // the second laser, so the tail has to take back the 1.5.
  expect(await levelsOf([at(0, cut), at(5, fill)])).toEqual(['1.5', '8', '14.5', '-1.5']);
  // The project may only claim that there are heights.
  expect(await levelsOf([fill, cut], 'SabloMax', { isMultiFocalLen: true })).toEqual(['1.5', '-1.5']);
  // An element that isn't burnt needs no height.
  expect(await levelsOf([at(0, cut), at(5, cut), { ...cut, processIgnore: true }])).toEqual(['8', '13']);
  // An emptied field is no height: with 0, the head would go down to the bed, into the material.
  expect(await levelsOf([at('' as never, cut), at(5, cut)])).toEqual([]);
  // On this machine, other programs have one focus for both lasers.
  expect(await levelsOf([at(0, cut), at(5, fill)], 'LR360')).toEqual(['12', '17']);
});

test.each(['LASER_CYLINDER', 'CONVEYOR_EXTENSION'])(
  'heights above the bed do not lead the head into an attachment (%s)',
  async (mode) => {
    const items = [{ ...cut, element: { id: 'at5', stroke: { customZ: 5 } } }];
    // The cut is blue, so the program has no shift for the second laser either, and a `G0Z` could
    // only come from the height of the element.
    const { program } = await generate('SabloMax', items, { mode });
    expect(commandsOf(program)).not.toContain('G0Z');
  },
);

test('lines, images and the frame of a piece in the rotary attachment lie below its axis', async () => {
  const options = { canvasInfo: { centralAxisPosition: { startX: 0, startY: 70 } } };
  const { program, framing } = await generate('SabloMax', [cut, fill], { mode: 'LASER_CYLINDER', options });
  for (const { head } of [...program.elements, ...framing.elements]) expect(head).toContain('\nG0Y70\n');
});

const relief: DesignItem = {
  ...photo,
  element: { ...photo.element, id: 'relief' },
  processingType: 'RELIEF',
  params: {
    ...{ power: 10, speed: 80, repeat: 1, density: 100, bitmapMode: 'grayscale' },
    ...{ sliceNumber: 4, zLayers: 2, zDecline: 0.5, zAxisMove: true, processAngle: 100 },
  },
};

test.each([
  [undefined, []],
  [5, ['G0Z13F600']],
])('a relief is burnt in layers, after which the head returns to its height (%s)', async (customZ, first) => {
  const item = { ...relief, element: { ...relief.element, stroke: { customZ } } };
  const job = { mode: 'RELIEF_PROCESS', type: 'process' };
  const { program, result } = await generate('SabloMax', [item], job);
  expect(result).toMatchObject({ noPreview: true, gcodePreViewPath: 'file:///data/task/preview.png' });
  const moves = program.elements.map(({ filename, processDirection, head, tail }: ProcessElement) => {
    // `matchAll` yields match arrays and the angle is a number. `String` turns both into plain
    // texts, a match array into the matched command, so that the rows below can be compared
    // directly.
    return [filename, processDirection?.angle, ...`${head}${tail}`.matchAll(/G0Z.*/g)].map(String);
  });
  // The angle grows by 100 with each layer and starts over at 360, so the fourth has 400 - 360 =
  // 40. With two layers per level, the head goes down by 0.5 once, before the third, and the last
  // layer takes it up by the same 0.5. Without that move, whatever follows would be burnt too low.
  // A height of 5 only adds the move to 8 + 5 = 13 before the first layer.
  expect(moves).toEqual([
    ['relief-1.png', '100', ...first],
    ['relief-2.png', '200'],
    ['relief-3.png', '300', 'G0Z-0.5F600'],
    ['relief-4.png', '40', 'G0Z0.5F600'],
  ]);
});

test('a relief is burnt in lines, though dots were chosen while an area was selected, too', async () => {
  const params = { ...relief.params, bitmapEngraveMode: 'dot', dpi: 500 };
  const { program } = await generate('SabloMax', [{ ...relief, params }], { mode: 'RELIEF_PROCESS' });
  // The 500 dpi belong to the dot mode that was chosen before and must not reach a layer of the
  // relief.
  for (const { dpi } of program.elements) expect(dpi).toEqual([254, 254]);
});

test('what is set up for a printer is not passed over without light', async () => {
  const print: DesignItem = { ...photo, processingType: 'BITMAP_PRINT', params: { inkMode: 'WC' } };
  // One item that this machine can't burn fails the whole job, including the cut beside it, which
  // would be fine on its own.
  await expect(generate('SabloMax', [cut, print])).rejects.toThrow('BITMAP_PRINT');
});

test('an axis that was dragged almost to the top is no command that a machine reads as another', async () => {
  const options = { canvasInfo: { centralAxisPosition: { startX: 0, startY: 7.1e-15 } } };
  const { program } = await generate('SabloMax', [cut], { mode: 'LASER_CYLINDER', options });
  // JavaScript writes numbers below 0.000001 with an exponent, so this one would appear as
  // `7.1e-15`. The whole manifest is searched, since the start of the axis goes into the
  // parameters and the transform as well as into commands.
  expect(JSON.stringify(program)).not.toMatch(/\de-\d/);
});

test('no height of its own leads an element beyond the ends of the axis', async () => {
  const high = { ...cut, element: { id: 'high', stroke: { customZ: 200 } } };
  await expect(generate('SabloMax', [high])).rejects.toThrow('200 mm');
  const burnAt = (customZ?: number, zDecline = 12) => {
    const params = { ...relief.params, zDecline };
    const deep = { ...relief, params, element: { ...relief.element, stroke: { customZ } } };
    return generate('SabloMax', [deep], { mode: 'RELIEF_PROCESS' });
  };
  // At a height of 3, the head stands at 8 + 3 = 11 and can't go down by 12. The error names the
  // step, not the height.
  await expect(burnAt(3)).rejects.toThrow('12 mm');
  // The last layer would take the head down instead of up.
  await expect(burnAt(undefined, -3)).rejects.toThrow('-3 mm');
  // Without a height of its own, the relief starts wherever the user has set the head. The step is
  // still limited, although the place from which it is taken is not known.
  await expect(burnAt(undefined, 200)).rejects.toThrow('200 mm');
  // This is the limit itself: 8 + 4 = 12 leaves room for exactly one step of 12, which is the only
  // one that four layers in pairs need.
  expect((await burnAt(4)).program.elements).toHaveLength(4);
});

test('a relief without layers fails its job, and half a layer is none', async () => {
  const burn = (sliceNumber: unknown) => {
    const layered = { ...relief, params: { ...relief.params, sliceNumber } };
    return generate('SabloMax', [layered], { mode: 'RELIEF_PROCESS' });
  };
  await expect(burn(null)).rejects.toThrow('no layers');
  // Of 3.5 layers, three are burnt. The head goes down by 0.5 before the third, which is now the
  // last one and so has to bring it back up.
  expect((await burn(3.5)).program.elements.at(-1).tail).toContain('G0Z0.5F600');
});

test('a relief with a missing layer is not burnt', async () => {
  const platform = new FakePlatform();
  // Stands for a slicing that ends without an error but has no image to show for it.
  platform.zqm.sliceImage = async () => undefined;
  const job = { mode: 'RELIEF_PROCESS', platform };
  await expect(generate('SabloMax', [relief], job)).rejects.toThrow('layers');
  // The job has to fail before its program is written, so that no file is left that could be sent
  // to the machine.
  expect(platform.files.has('task/gcode.txt')).toBe(false);
});

test('colour images keep their size on the canvas and are never merged', async () => {
  const color = (id: string): DesignItem => ({
    element: { ...photo.element, id },
    processingType: 'COLOR_ENGRAVE',
    params: { power: 30, speed: 80, repeat: 1, density: 50 },
  });
  const { program } = await generate('SabloMax', [color('a'), color('b')], { type: 'process' });
  expect(program.params.resizeImg).toBe(true);
  // The image itself measures 100 by 100, but 50 by 50 on the canvas is what counts. The upper end
  // of the range is the power of 30 in the manifest's tenths of a percent.
  expect(program.elements).toMatchObject([
    { width: 50, height: 50, powerMinMaxRange: [1, 300] },
    { width: 50, height: 50 },
  ]);
  // Both images have the same settings, so their values alone give no reason to keep them apart.
  const [first, second] = program.elements;
  expect(first.merge_id).not.toBe(second.merge_id);
});

// Both texts begin with a valid number, so a reader like `parseFloat` would accept them. The text
// has to be a number as a whole, or the lines behind it could end up in the program.
test.each([{ frequency: '30\nM3 S1000' }, { repeat: '2\nM3' }])('%o cannot add commands', async (params) => {
  const item = { ...cut, params: { ...cut.params, ...params } };
  await expect(generate('LR360', [item])).rejects.toThrow('is not a number');
});

test('an area whose passes turn is burnt once when their number was emptied', async () => {
  const item = { ...fill, params: { ...fill.params, angleType: 2, scanAngle: 30, repeat: '' } };
  // An empty text converts to 0 in JavaScript, but an area that is to be burnt needs at least one
  // pass.
  expect((await generate('SabloMax', [item])).program.elements).toMatchObject([{ repeat: 1 }]);
});

test.each([2, '2'])(
  'each pass of an area turns further, also where that is stored as a text (%j)',
  async (angleType) => {
    const item = { ...fill, params: { ...fill.params, angleType, scanAngle: 30, repeat: 3 } };
    const { program } = await generate('SabloMax', [item]);
    // The three passes stay one element, which carries the angle by which each turns further.
    expect(program.elements).toMatchObject([{ increaseAngle: 30, repeat: 3 }]);
  },
);

test.each(['LASER_CYLINDER', 'CONVEYOR_EXTENSION'])(
  'a design for %s is only made for machines that have the attachment',
  async (mode) => {
    // The refusal comes from `transformProcessParams`, which finds that the area it was given has
    // another key than the mode.
    await expect(generate('LR360', [cut], { mode })).rejects.toThrow(`no attachment for ${mode}`);
    await expect(generate('SabloMax', [cut], { mode })).resolves.toBeDefined();
  },
);

test('a clamped piece without a perimeter is neither burnt nor framed', async () => {
  // The two programs are made in separate jobs, as a job for both would stop at the first error
  // and show nothing about the other one.
  for (const type of ['process', 'walkBorder']) {
    const job = {
      type,
      mode: 'LASER_CYLINDER',
      settings: { rotaryAttachmentType: 'catch', perimeter: null },
    };
    await expect(generate('SabloMax', [cut], job)).rejects.toThrow('how far the axis U goes');
  }
});

test.each(['LR390', 'LR390-CLASS-4'])('%s leaves nothing to the laser that only frames', async (model) => {
  // The three cuts name the blue laser, no laser and null. Their powers of 40, 41 and 42 differ so
  // that they aren't merged and all three can be checked.
  const items = ['blue', undefined, null].map((processingLightSource, at) => ({
    ...{ ...cut, element: { ...cut.element, id: `cut${at}` } },
    params: { ...cut.params, power: 40 + at, processingLightSource },
  }));
  const deviceInfo = { zPositionSecondCompensate: 1.2 };
  // No item names the red or the uv laser, yet the head must contain the shift of 1.2.
  // `calibrationOf` goes by the lights in use, so these have to be the ones that really burn, not
  // those of the project.
  const { program, framing } = await generate(model, items, { deviceInfo });
  expect(program.elements).toHaveLength(3);
  for (const { head } of program.elements) expect(head).toMatch(/^G22$/m);
  // The focus of this laser is not that of the other one.
  expect(program.head).toContain('G0Z1.2F600');
  expect(framing.elements[0].head).toMatch(/^G21$/m);
});

test('an LR390 engraves a piece before it cuts it out, whichever lights the project names', async () => {
  const [redCut, blueFill] = [
    { ...cut, params: { ...cut.params, processingLightSource: 'red' } },
    { ...fill, params: { ...fill.params, processingLightSource: 'blue' } },
  ];
  const { program } = await generate('LR390', [redCut, blueFill]);
  const [cutOrder, fillOrder] = program.elements.map(({ priority_id }: ProcessElement) => priority_id);
  // Within a layer, the lower `priority_id` is burnt first, so the cut needs the higher one. If it
  // came first, the piece could move before it is engraved.
  expect(cutOrder).toBeGreaterThan(fillOrder);
});

test('further passes follow the displays, and blue comes first in this job alone', async () => {
  const design = createDesign([cut, fill]);
  // The first entry is empty because the first pass has the values of the display; the other two
  // become elements of their own.
  const score = [{}, { power: 70, processingLightSource: 'uv' }, { power: 80, processingLightSource: 'red' }];
  const multiParameter = { score, priority: 'blue' };
  const job = { type: 'process', design, options: { multiParameter } };
  const { program } = await generate('SabloMax', [], job);
  const summary = ({ power, processingLightSource, priority_id }: ProcessElement) =>
    [processingLightSource, power, priority_id].join(' ');
  // In these priorities, the tens stand for the turn of the light and the ones for the kind of
  // work, 1 for areas and 2 for cuts. With blue first, the blue cut has 12, the red area 21 and
  // the further cuts 22.
  expect(program.elements.map(summary)).toEqual(['blue 500 12', 'red 200 21', 'uv 700 22', 'red 800 22']);

  // The same design is used again without the priority. Had the first job written it into the
  // design, blue would still come first here; instead the red area is back at 11 and the blue cut
  // at 22.
  const next = await generate('SabloMax', [], { type: 'process', design });
  expect(next.program.elements.map(summary)).toEqual(['blue 500 22', 'red 200 11']);
});

/** The material offers values of its own, as far as they are known. */
function onOfficialMaterial(items: DesignItem[], official?: object) {
  const design = createDesign(items);
  for (const { data } of design.deviceData.displays.values()) {
    const [set] = Object.values(data);
    set!.materialType = 'official';
    // Without values, the material is still marked as official, which is the state before they are
    // loaded. Given values replace those of the user one by one, and the rest is copied from
    // these.
    if (official) set!.parameter.official = { ...set!.parameter.customize!, ...official };
  }
  return design;
}

test('a cut that has the mode of a photo among its values keeps its power', async () => {
  const item = { ...cut, params: { ...cut.params, bitmapMode: 'grayscale' } };
  const { program } = await generate('SabloMax', [item], { type: 'process' });
  expect(program.elements).toMatchObject([{ power: 500 }]);
});

test('while the values of a material are missing, those of the user count', async () => {
  const design = onOfficialMaterial([cut, fill]);
  const { program } = await generate('SabloMax', [], { type: 'process', design });
  expect(program.elements).toMatchObject([{ power: 500 }, { power: 200 }]);
});

test('each further pass has its own values, whatever the material offers', async () => {
  const design = onOfficialMaterial([cut], { power: 10, speed: 40 });
  // An element may be a part of a component, which has the settings.
  Object.assign(design.canvasData[0]!, { id: 'part', rootComponentId: 'cut' });
  const score = [
    {},
    { power: 70, processingLightSource: 'blue' },
    { power: 80, processingLightSource: 'blue' },
  ];
  const job = { type: 'process', design, options: { multiParameter: { score } } };
  const { program } = await generate('SabloMax', [], job);
  // A pass without a speed has that of the first one.
  const speed = 2400;
  // The first pass has the material's power, 10 × 10 = 100, and the others their own 700 and 800.
  // The speed is the material's too, 40 × 60 = 2400, where the user's would give 600.
  expect(program.elements).toMatchObject([100, 700, 800].map((power) => ({ power, speed })));
});

test.each(['separate', 'group'])(
  'passes with equal values are all burnt, with areas planned as "%s"',
  async (fillPlanning) => {
    // Three copies of the same values: a grouping by value alone would see one pass here and burn
    // the area once instead of three times.
    const engrave = Array.from({ length: 3 }, () => ({ ...fill.params }));
    const job = { type: 'process', settings: { fillPlanning }, options: { multiParameter: { engrave } } };
    const { program } = await generate('SabloMax', [fill], job);
    expect(new Set(program.elements.map(({ merge_id }: ProcessElement) => merge_id)).size).toBe(3);
  },
);

test('what the extensions do differently is passed in', () => {
  const parser = new GeneratorDataParser(new FakePlatform());
  const { deviceData } = createDesign([]);
  parser.source.updateElementData({ x: 0, y: 0, width: 1, height: 1, power: 40, speed: 10 }, false);
  const options = {
    ...{ config: lr360, deviceData, deviceInfo: {}, processingArea: lr360.area.base, isWalkBorder: true },
    ...{ walkBorderBlueOffset: { x: 1.5, y: -2 }, blueLightCommand: SAFETY_KEY_BLUE_LIGHT },
  };
  // An offset in the options goes before the one from `passThroughOf`, which only fills in when
  // none is given. This LR360 job therefore shifts its frame without being in the pass-through
  // mode.
  transformProcessParams(parser, options);
  transformElements(parser, options);
  const { params, elements } = parser.source;
  expect(params.transform).toMatchObject([{ offset: -1.5 }, { offset: 2 }]);
  expect(elements[0]?.head).toContain('G21\nG4 P5\nM3 S27\nG4 P50\n');
});

test('a conveyor rate that was read from the machine is sent in its form', () => {
  const parser = new GeneratorDataParser(new FakePlatform());
  parser.source.params.processMode = 'CONVEYOR_EXTENSION';
  const { deviceData } = createDesign([]);
  // A framing program contains the conveyor's calibration as well; only the shift of the second
  // laser is left out there.
  const options = { config: lr320, deviceData, processingArea: lr320.area.base, isWalkBorder: true };
  const headOf = (deviceInfo: object) =>
    buildLrHeadTail(parser, { ...options, deviceInfo: { ...deviceInfo } }).gcodeHead;
  // A number goes through the conversion of the configuration, which turns a rate of 50 into
  // 1.4918 and leaves the angle of 2 as it is. The texts below must come out unchanged, as a
  // second conversion would make the conveyor run at a wrong rate.
  expect(headOf({ ConveyorURate: 50, ConveyorAngleCompensate: 2 })).toContain('M535U1.4918\nM536U2\n');
  expect(headOf({ ConveyorURate: '0.7459', ConveyorAngleCompensate: '0' })).toContain(
    'M535U0.7459\nM536U0\n',
  );
});

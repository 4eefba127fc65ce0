/*
 * Runs designs through the generator service on a test platform and checks the programs by what
 * they burn. `generate` builds a design from one item, lets the service write the job and the
 * frame, and reads both back as strokes, which the helpers compare by box, by settings or by burnt
 * length. Other tests call the platform's program tools directly on files that a job or the test
 * itself has just written. One platform and its files serve the whole run, so a test has to make
 * its files before it reads them.
 */
import { readFile } from 'node:fs/promises';
import { afterAll, expect, test } from 'vitest';
import { createImageExporter } from '@/ext-framework/core/base/canvas-export';
import type { GenerateContext } from '@/gcode/context';
import { alphaResizer } from '@/gcode/job/bitmap-resize';
import { Bounds } from '@/gcode/job/bounds';
import { createDesign, type DesignItem } from '@/gcode/job/fake-platform';
import { rectPathData } from '@/gcode/job/svg';
import type { Box, ModeSettings } from '@/gcode/job/types';
import { GcodeGeneratorService } from '@/gcode/service';
import { decodeGrey } from './grey-image';
import { dilatePath } from './kerf';
import { polylinesOf } from './polylines';
import { readMoves } from './program-reader';
import { boxOfStrokes, type Stroke, strokesOf } from './strokes';
import { readSvg } from './svg-document';
import { startTestPlatform } from './test-platform';

const platform = await startTestPlatform();
afterAll(() => platform.close());

const rect = { x: 20, y: 30, width: 50, height: 30 };
/**
 * Power 50 is expected back as S500, in tenths of a per cent, and speed 10 as F600, since 10 mm a
 * second are 600 mm a minute.
 */
const laser = { power: 50, speed: 10, repeat: 1, processingLightSource: 'blue' };

/**
 * `params` comes last, so a test can replace single laser values.
 */
const cut = (params = {}, path = rectPathData(rect)): DesignItem => ({
  element: { id: 'cut', ...rect, path },
  processingType: 'VECTOR_CUTTING',
  params: { ...laser, ...params },
});

const fill = (path: string, params = {}): DesignItem => ({
  element: { id: 'fill', ...rect, path, isFill: true, fillRule: 'evenodd' },
  processingType: 'FILL_VECTOR_ENGRAVING',
  params: { ...laser, density: 50, ...params },
});

/** A picture whose pixels are grey as the function says. */
function picture(
  levelAt: (x: number) => number,
  params = {},
  processingType = 'BITMAP_ENGRAVING',
): DesignItem {
  // 100 by 60 pixels on 50 by 30 mm are two pixels for each millimetre, so column 24 lies 12 mm
  // from the left edge.
  const [oWidth, oHeight] = [100, 60];
  // Four bytes make a pixel, and the fourth is alpha, which stays opaque. Byte 405 belongs to
  // pixel 101, which is column 1 of the second row.
  const imgData = new Uint8ClampedArray(oWidth * oHeight * 4).map((_, at) =>
    at % 4 === 3 ? 255 : levelAt(Math.floor(at / 4) % oWidth),
  );
  return {
    element: { id: 'photo', type: 'BITMAP', ...rect, imgData, oWidth, oHeight },
    processingType,
    params: { ...laser, density: 50, bitmapMode: 'grayscale', powerMinMaxRange: [10, 60], ...params },
  };
}

interface JobOptions extends Partial<GenerateContext> {
  mode?: string;
  settings?: ModeSettings;
}

async function generate(item: DesignItem, options: JobOptions = {}) {
  // Mode and settings belong inside of `deviceData`, so they are taken out here. What remains is
  // spread last into the request and may replace its defaults, such as the device type.
  const { mode = 'LASER_PLANE', settings = {}, ...context } = options;
  const { canvasData, deviceData } = createDesign([item]);
  const { dataParser } = await new GcodeGeneratorService(platform).generateGcode({
    deviceType: 'SabloMax',
    type: 'all',
    canvasData,
    deviceData: { ...deviceData, mode, data: { [mode]: settings } },
    ...context,
  });
  // The strokes are read with the transform that came with the job, so that they can be compared
  // with canvas coordinates even if the machine uses others.
  const { transform = [] } = dataParser.source.params;
  const read = async (name: string) => {
    const program = await platform.readText(`task/${name}`);
    return { program, strokes: [...strokesOf(program, transform)] };
  };
  return { job: await read('gcode.txt'), frame: await read('border.txt') };
}

function expectBox(strokes: Stroke[], { x, y, width, height }: Box, tolerance = 0.01): void {
  const box = boxOfStrokes(strokes);
  // Compares the four edges instead of position and size: a box that is right except for 0.1 mm
  // too much width gives the gaps 0, 0, 0.1 and 0.
  const gaps = [box.x - x, box.y - y, box.x + box.width - x - width, box.y + box.height - y - height];
  expect(Math.max(...gaps.map(Math.abs))).toBeLessThanOrEqual(tolerance);
}

/**
 * A list with a single entry proves that all strokes share power, feed and light.
 */
const settingsOf = (strokes: Stroke[]) => [
  ...new Set(strokes.map(({ power, feed, light }) => `S${power} F${feed} ${light}`)),
];

/** Burnt lengths by power. */
function lengthsOf(strokes: Stroke[]): Record<number, number> {
  // Whole-number keys of an object are listed in ascending order, so tests can compare the powers
  // without knowing which was burnt first.
  const lengths: Record<number, number> = {};
  for (const { start, end, power } of strokes) {
    lengths[power] = (lengths[power] ?? 0) + Math.hypot(end[0] - start[0], end[1] - start[1]);
  }
  return lengths;
}

const lasers = ['SabloMax', 'LR330', 'LR360', 'LR380', 'LR390', 'LR390-CLASS-4'];
test.each(lasers)('%s cuts and frames a rectangle at its place', async (deviceType) => {
  const { job, frame } = await generate(cut(), { deviceType });
  expect(job.strokes).toHaveLength(4);
  expectBox(job.strokes, rect);
  // Both names that start with LR390 answer with the second light although the item asks for blue.
  const light = deviceType.startsWith('LR390') ? 'second' : 'blue';
  expect(settingsOf(job.strokes)).toEqual([`S500 F600 ${light}`]);
  expect(frame.strokes).toHaveLength(4);
  expectBox(frame.strokes, rect);
});

// Three passes over four sides are twelve strokes. They are either written out as twelve moves or
// written once, as four moves that the machine repeats; reading the strokes gives twelve in both
// cases.
test.each([
  { deviceType: 'SabloMax', by: 'the program', written: 12 },
  { deviceType: 'LR390', by: 'the machine', written: 4 },
])('$deviceType: repeats are done by $by', async ({ deviceType, written }) => {
  const { job } = await generate(cut({ repeat: 3, processingLightSource: 'red' }), { deviceType });
  expect(job.program.match(/^G1[XY]/gm)).toHaveLength(written);
  expect(job.strokes).toHaveLength(12);
  expect(settingsOf(job.strokes)).toEqual(['S500 F600 second']);
});

test('curves are followed closely, and the inner one is cut first', async () => {
  // Two half circles around (45, 45). With a radius of 15 the path goes from x = 30 to x = 60 and
  // back.
  const circle = (r: number) => `M${45 - r} 45A${r} ${r} 0 1 0 ${45 + r} 45A${r} ${r} 0 1 0 ${45 - r} 45Z`;
  const { job } = await generate(cut({}, circle(15) + circle(5)));
  const radii = job.strokes.map(({ end: [x, y] }) => Math.hypot(x - 45, y - 45));
  expect(
    Math.max(...radii.map((radius) => Math.min(Math.abs(radius - 5), Math.abs(radius - 15)))),
  ).toBeLessThan(0.01);
  // The first stroke of the outer circle must have as many strokes before it as the inner circle
  // has in all. An outer stroke between the inner ones would make the index smaller than the
  // count.
  expect(radii.findIndex((radius) => radius > 10)).toBe(radii.filter((radius) => radius < 10).length);
});

const hole = { x: 40, y: 40, width: 10, height: 10 };

test.each([
  { mode: 'LASER_PLANE', axis: 'Y' },
  { mode: 'LASER_CYLINDER', axis: 'U' },
  { mode: 'CONVEYOR_EXTENSION', axis: 'U' },
])('$mode: a fill covers its shape evenly and leaves the hole', async ({ mode, axis }) => {
  const { job, frame } = await generate(fill(rectPathData(rect) + rectPathData(hole)), { mode });
  const gap = 0.2;
  expectBox(job.strokes, rect, gap);
  expect(settingsOf(job.strokes)).toEqual(['S500 F600 blue']);
  // Length times line distance is the burnt area: 1500 less 100 for the hole is 1400 square
  // millimetres, or 7000 mm of lines. A precision of 0 allows a difference below 0.5.
  expect(lengthsOf(job.strokes)[500]! * gap).toBeCloseTo(50 * 30 - 10 * 10, 0);
  // Looks for a rapid move on the axis that the mode uses across the lines: Y on the plane, U
  // where the material turns or travels.
  expect(job.program).toMatch(new RegExp(`^G0.*${axis}\\d`, 'm'));
  expectBox(frame.strokes, rect, 2);
});

test('a fill at an angle covers the same area', async () => {
  const { job } = await generate(fill(rectPathData(rect), { scanAngle: 30 }));
  // A precision of -1 allows a difference below 5 square millimetres, as slanted lines end less
  // evenly at the edges.
  expect(lengthsOf(job.strokes)[500]! * 0.2).toBeCloseTo(50 * 30, -1);
  const [{ start, end }] = job.strokes as [Stroke];
  // The absolute value accepts lines in both directions and a flipped Y axis. The tangent of 30
  // degrees is about 0.577.
  expect(Math.abs((end[1] - start[1]) / (end[0] - start[0]))).toBeCloseTo(Math.tan(Math.PI / 6), 2);
});

test('the darker a picture, the stronger the laser', async () => {
  // Black, middle grey and white change at columns 24 and 48, that is at 12 and 24 mm. White is
  // not burnt, hence the box of 24 mm. Level 128 is 49.8 per cent dark, and 10 + 0.498 * 50 gives
  // 34.9 per cent, or S349.
  const { job } = await generate(picture((x) => (x < 24 ? 0 : x < 48 ? 128 : 255), { speed: 80 }));
  expectBox(job.strokes, { ...rect, width: 24 }, 0.11);
  const lengths = lengthsOf(job.strokes);
  // 150 lines; halfway between 10 and 60 per cent.
  expect(Object.keys(lengths)).toEqual(['349', '600']);
  expect(lengths[600]).toBeCloseTo(150 * 12, 0);
  expect(job.strokes[0]!.feed).toBe(4800);
});

test.each(['Grayscale', '', undefined])(
  'a picture of an older project, which calls the grey levels %s, is burnt like a new one',
  async (older) => {
    // An explicit undefined still replaces the default in `picture`, because spreading copies the
    // key with its value. That case therefore reaches the generator without a mode.
    const halfDark = (bitmapMode?: string) => generate(picture(() => 128, { bitmapMode }));
    expect((await halfDark(older)).job.program).toBe((await halfDark('grayscale')).job.program);
  },
);

test("displays that were once selected together are not burnt with each other's values", async () => {
  const greys = { bitmapMode: 'grayscale', powerMinMaxRange: [1, 90] };
  // The grey range would show up as powers other than S500 if an outline or a fill made use of it.
  for (const item of [cut(greys), fill(rectPathData(rect), greys)]) {
    expect(settingsOf((await generate(item)).job.strokes)).toEqual(['S500 F600 blue']);
  }
  const photo = (params = {}) => generate(picture(() => 0, params));
  // A picture has to ignore these angle values, so its program must be the same text with and
  // without them.
  const turned = { crossAngle: true, scanAngle: 30, angleType: 2 };
  expect((await photo(turned)).job.program).toBe((await photo()).job.program);
});

test.each(['Bayer', 'Floyd', 'Stucki', 'Atkinson', 'Jarvis', 'Sierra', 'random'])(
  '%s makes a half-dark picture of dots at full power',
  async (bitmapMode) => {
    const { job } = await generate(picture(() => 128, { bitmapMode }));
    const lengths = lengthsOf(job.strokes);
    // Dots know no grey levels, so the one power is that of the item, 50 per cent, and not a value
    // from the range of 10 to 60.
    expect(Object.keys(lengths)).toEqual(['500']);
    expect(lengths[500]! / (150 * 50)).toBeCloseTo(0.5, 1);
  },
);

test.each(['grayscale', 'Floyd'])(
  '%s: what a page draws half transparent is burnt as dark as it looks, up to its edges',
  async (bitmapMode) => {
    const side = 90;
    // Black at 40 per cent, and white. The rest shows nothing.
    const rows = [[0, 0, 0, 102], [255, 255, 255, 255], []];
    const pixels = new Uint8ClampedArray(side * side * 4);
    // Splits the picture into three bands of 30 rows. The last entry is empty and sets nothing, so
    // its pixels keep alpha 0 and the colour bytes of black.
    for (let at = 0; at < side * side; at++) pixels.set(rows[Math.floor(at / side / (side / 3))]!, at * 4);
    const saveFileWithFetch = async (_: string, path: string, content: Uint8Array) => {
      await platform.files.write(path, content);
      return { result: true, filePath: platform.files.fullPath(path) };
    };
    const fileHelper = { deleteDictory: async () => true, saveFileWithFetch };
    const machine = { id: 'LR360', deviceInfo: {}, fileHelper } as never;
    const extraPath = await createImageExporter(machine)(pixels);
    // 90 does not divide by 35, so the bands meet at 11.67 and 23.33, inside of the new rows 11
    // and 23. Colour from the invisible black pixels would show in row 23.
    const small = 35;
    const size = { oWidth: side, oHeight: side, destWidth: small, destHeight: small };
    const path = await alphaResizer(platform.zqm)({ bitmapMode, extraPath, ...size });
    const { data } = await decodeGrey(await readFile(platform.files.onDisk(path)));
    // In a picture made of dots, only the dark pixels are burnt.
    const burnt = (level: number) => (bitmapMode === 'grayscale' ? 1 - level / 255 : Number(level < 128));
    // Mean burnt share over whole rows, the last one excluded. Black at 40 per cent over white is
    // level 153, and 1 - 153 / 255 is 0.4.
    const darkness = (from: number, to: number) =>
      [...data.subarray(from * small, to * small)].reduce((sum, level) => sum + burnt(level), 0) /
      ((to - from) * small);
    expect(darkness(0, 12)).toBeCloseTo(0.4, 1);
    // Exactly zero: neither the white band nor the transparent one may leave a single mark.
    expect(darkness(12, small)).toBe(0);
  },
);

test('a relief is deepest where it is darkest', async () => {
  const params = { sliceNumber: 4, processAngle: 0, zLayers: 1, zDecline: 0.1 };
  const item = picture((x) => (x < 50 ? 0 : 128), params, 'RELIEF');
  const { job } = await generate(item, { mode: 'RELIEF_PROCESS' });
  // All four layers burn the dark half, two of them the other one.
  expect(lengthsOf(job.strokes)[600]).toBeCloseTo(150 * (4 * 25 + 2 * 25), 0);
});

test.each(lasers)(
  '%s: a relief goes down one step for each layer, whatever its passes',
  async (deviceType) => {
    // Six layers with two to a step make three steps of 0.3 mm: 0, -0.3 and -0.6. The three passes
    // of `repeat` must not add further steps.
    const depth = { sliceNumber: 6, zAxisMove: true, zLayers: 2, zDecline: 0.3, processAngle: 0 };
    const item = fill(rectPathData(rect), { density: 10, repeat: 3, ...depth });
    const relief = { ...item, processingType: 'INTAGLIO' };
    const { job } = await generate(relief, { deviceType, mode: 'RELIEF_PROCESS' });
    // Moves without power are left out, since travelling may happen at other heights.
    const heights = [...readMoves(job.program)].filter(({ power }) => power).map(({ to }) => to.Z);
    expect([...new Set(heights)].map((height) => Number(height.toFixed(3)))).toEqual([0, -0.3, -0.6]);
    // The program has to end at the height where it began.
    expect([...readMoves(job.program)].at(-1)!.to.Z).toBeCloseTo(0);
  },
);

test('a preview at ten pixels per millimetre shows what the job burns, and making the frame does not change it', async () => {
  await generate(picture((x) => (x < 50 ? 100 : 255)));
  const preview = await decodeGrey(await readFile(platform.files.onDisk('task/preview.png')));
  // Takes millimetres from the corner of the picture. At 10 mm lies column 20 of the source, with
  // level 100, and at 40 mm column 80, which is white.
  const levelAt = (x: number, y: number) => preview.data[y * 10 * preview.width + x * 10];
  expect([preview.width, preview.height]).toEqual([501, 301]);
  expect([levelAt(10, 15), levelAt(40, 15)]).toEqual([100, 255]);
});

/**
 * Covers x from 30 to 50 and y from 20 to 50. Together with `rect` that leaves the square from
 * (30, 30) to (50, 50). The drawing itself measures 2 by 3 and has to be stretched tenfold.
 */
const mask = { svgText: '', x: 30, y: 20, width: 20, height: 30 };
mask.svgText = `<svg viewBox="0 0 2 3"><path d="${rectPathData({ x: 0, y: 0, width: 2, height: 3 })}"/></svg>`;

// Of the outline just a piece of the top edge lies within the mask, hence the height of 0. The
// other three sides run outside of it.
test.each([
  ['an outline', cut(), { x: 30, y: 30, width: 20, height: 0 }],
  ['a fill', fill(rectPathData(rect)), { x: 30, y: 30, width: 20, height: 20 }],
  ['a picture', picture(() => 0), { x: 30, y: 30, width: 20, height: 20 }],
  ['what lies beside it', cut({}, 'M60 40L65 45'), undefined],
])('a mask cuts off %s', async (_, item, left) => {
  const { job } = await generate(item, { processingOptions: { canvasInfo: { maskInfo: mask } } });
  if (left) expectBox(job.strokes, left, 0.2);
  else expect(job.strokes).toEqual([]);
});

test('a mask cuts every layer of an engraved shape in the same way', async () => {
  const item = {
    ...fill(rectPathData(rect), { sliceNumber: 3, processAngle: 0 }),
    processingType: 'INTAGLIO',
  };
  const options = { mode: 'RELIEF_PROCESS', processingOptions: { canvasInfo: { maskInfo: mask } } };
  const { job } = await generate(item, options);
  expectBox(job.strokes, { x: 30, y: 30, width: 20, height: 20 }, 0.2);
  // Three layers of 400 square millimetres each. A precision of -2 allows a difference below 50.
  expect(lengthsOf(job.strokes)[500]! * 0.2).toBeCloseTo(3 * 20 * 20, -2);
});

test('kerf makes a shape larger and its hole smaller', async () => {
  // The job leaves the element files in `task/originalData/`, which the kerf step then works on.
  await generate(cut({}, rectPathData(rect) + rectPathData(hole)));
  await platform.zqm.kerf({ kerfData: [{ id: 'cut', kerfDistance: 0.1 }], dstDir: 'task/originalData/' });
  const { paths } = readSvg(await platform.readText('task/originalData/cut.svg'));
  const boxes = polylinesOf(paths[0]!.pathData).map((line) => {
    const { left, top, right, bottom } = Bounds.around(
      line.map(([x, y]) => ({ x, y, width: 0, height: 0 })),
    ).rect;
    return [left, top, right, bottom].map((edge) => Number(edge.toFixed(3)));
  });
  // Sorting makes the check independent of the order of the outlines. Outer edges move out by 0.1,
  // from 20 to 19.9, while those of the hole move in, from 40 to 40.1.
  expect(boxes.sort()).toEqual([
    [19.9, 29.9, 70.1, 60.1],
    [40.1, 40.1, 49.9, 49.9],
  ]);
});

test('kerf leaves no splinters along a curve', async () => {
  const heart = 'M10,20C14,14 20,10 20,6C20,2 12,0 10,4C8,0 0,2 0,6C0,10 6,14 10,20Z';
  // A splinter would be an outline of its own and raise the count above one.
  expect(polylinesOf(await dilatePath(heart, 0.05))).toHaveLength(1);
});

test('a project file gives the displays of the asked canvas', async () => {
  const { canvasData } = createDesign([cut()]);
  // The first canvas is empty, so picking the wrong one would leave no strokes to compare.
  const canvas = [
    { id: 'one', displays: [] },
    { id: 'two', displays: canvasData },
  ];
  await platform.files.write('design.vyx', JSON.stringify({ canvasId: 'two', canvas }));
  const { dataParser } = await new GcodeGeneratorService(platform).generateGcodeByVyx('/AppData/design.vyx');
  const { transform = [] } = dataParser.source.params;
  expectBox([...strokesOf(await platform.readText('task/gcode.txt'), transform)], rect);
});

test('the estimate follows from lengths, speeds and repeats', async () => {
  // F6000 is 100 mm a second, so the first 100 mm take one second. The loop runs three times over
  // two moves of 10 mm at 10 mm a second; from the second pass on, the first move goes back down
  // from Y10. After G91 the last move is relative: 5 mm in half a second.
  const lines = [
    'G0F6000',
    'G0X100 # one second',
    'G104 P3',
    'G1X110Y0S500F600',
    'G1Y10',
    'G105',
    'G91',
    'G1X-5',
  ];
  await platform.files.write('task/test.txt', lines.join('\n'));
  const answer = await platform.zqm.zqmHandle('GCodeTimeEstimateSync', {
    paths: [{ attributeName: 'gcodePath', isAbsolutePath: false, value: 'task/test.txt' }],
    settingType: 0,
  });
  expect(answer).toEqual({ code: 0, time: 1 + 3 * 2 + 0.5 });
});

test('a cancelled program leaves nothing, not even an older one', async () => {
  await generate(picture((x) => (x % 2) * 255));
  const request = { inputDir: 'task/originalData/', outputFile: 'task/gcode.txt' };
  // Not awaited, so that the cancellation arrives while the program is still being made. The job
  // before has left an older program in the same place.
  const running = platform.zqm.genGCode(request);
  await platform.zqm.killGcodeGenerate();
  expect((await running).code).not.toBe(0);
  await expect(platform.readText('task/gcode.txt')).rejects.toThrow('ENOENT');
  // A cancellation must not spoil the next run with the same request.
  expect((await platform.zqm.genGCode(request)).code).toBe(0);
});

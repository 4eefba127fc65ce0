/*
 * Runs the strategies for processing and framing against a fake platform, then checks what reaches
 * the kit and which files the job folder holds. Each test builds its own generator from a design
 * with one element, 40 by 25 mm at x 20, and the expected numbers follow from that rectangle.
 * Processing tests go through a small strategy with fixed parameters, while framing tests need
 * none. Failures are provoked by replacing the fake kit's function.
 */
import { expect, test } from 'vitest';
import { BorderStrategy } from './border-strategy';
import { createDesign, FakePlatform } from './fake-platform';
import { GeneratorDataParser } from './generator-data-parser';
import type { JobProcessConfig } from './note';
import { ProcessStrategy } from './process-strategy';

/**
 * The mode serves both as the device's mode and as the key of its settings, so the two agree. The
 * fields of `place` are spread last and override the element's position and size.
 */
function createGenerator(process: JobProcessConfig = {}, mode = 'LASER_PLANE', place = {}) {
  const platform = new FakePlatform();
  const dataParser = new GeneratorDataParser(platform);
  const element = { id: 'a', x: 20, width: 40, height: 25, ...place };
  const { canvasData, deviceData } = createDesign([{ element, processingType: 'VECTOR_CUTTING' }]);
  dataParser.parse(canvasData, { ...deviceData, mode, data: { [mode]: {} } });
  const generator = {
    dataParser,
    ctx: { deviceType: 'LR380' },
    config: { process },
    deviceInfo: {},
    canvasInfo: {},
  };
  return { platform, dataParser, generator };
}

/**
 * Supplies the least that the note needs, including two axes, without which it throws. The
 * negative values and the fifth decimal show where signs are dropped and numbers rounded.
 */
class PlaneStrategy extends ProcessStrategy {
  override async genProcessParams() {
    this.generator.dataParser.source.updateProcessParams({
      size: { w: 30, h: -12.5 },
      offset: { x: -1.23456, y: 0 },
      start: { x: -3.5, y: -2.25 },
      transform: [
        { originalKey: 'P1', targetKey: 'X', factor: 1, offset: 0 },
        { originalKey: 'P2', targetKey: 'U', factor: 1, offset: 0 },
      ],
    });
  }

  override async generalGcodeHeadAndTail() {
    this.generator.dataParser.source.updateGcodeHead('G4P1\n');
  }
}

test('every program head opens with the note', async () => {
  const timeConfig = (mode: string) => ({ mode });
  const preview = { extendDirection: { LASER_PLANE: 'right' } };
  const { platform, generator } = createGenerator({ timeConfig, preview });
  const reply = await new PlaneStrategy(generator).generate();
  const manifest = platform.jobJson();
  expect(reply).toEqual({ code: 0, gcode: 'task/gcode.txt' });
  // The element ends at 20 + 40 = 60, beyond the width of 30, so the width grows to 60. The height
  // stays, as only the right side may grow.
  expect(manifest.params.size).toEqual({ w: 60, h: -12.5 });
  // The offset keeps its sign and is rounded to -1.2346, while size and start lose theirs. The
  // start's y stays the text from toFixed, hence 2.2500 with its zeros. The id is undefined, so
  // JSON.stringify leaves it out.
  expect(manifest.head).toBe(`# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":60,"h":12.5}}
# gc={"offset":{"x":-1.2346,"y":0}}
# gc={"start":{"x":3.5,"y":2.2500}}
# gc={"keys":["x","u"],"rm":1}
# timeConfig={"mode":"LASER_PLANE"}
G90
G0 F3000
G4P1
`);
});

// Each row gives the mode, the process configuration and the part of the request that must match.
// The two CURVE_PROCESS rows differ in whether the model names its own function.
test.each([
  ['LASER_PLANE', {}, { funcName: 'genGCodeSync' }],
  ['KNIFE_CUT', {}, { funcName: 'FennowMiniGenGCodeSync', toolType: 2 }],
  ['CURVE_PROCESS', { curveFunction: 'genSliceGCodeSync' }, { funcName: 'genSliceGCodeSync' }],
  ['CURVE_PROCESS', {}, { funcName: 'genCurveGcodeSync' }],
  ['LASER_CYLINDER_CURVED_SURFACE', {}, { funcName: 'genCylCurveGcodeSync' }],
])('%s with %o', async (mode, process, request) => {
  const { platform, generator } = createGenerator(process, mode);
  // Both surfaces are there for every row, but only the curved modes copy one into the job folder.
  platform.files.set('curve/surface.txt', 'plane').set('cyl_curve/cyl_json.txt', 'cylinder');
  await new PlaneStrategy(generator).generate();
  // Setup calls the kit as well, so the program request is looked for at the end of the calls.
  expect(platform.kitCalls.at(-1)).toMatchObject(['genGCode', request]);
  if (mode === 'CURVE_PROCESS') expect(platform.jobFile('surface.txt')).toBe('plane');
  if (mode.startsWith('LASER_CYLINDER')) expect(platform.jobFile('cyl_json.txt')).toBe('cylinder');
});

// With a code, the error names it; without any reply, only the general message can be given.
test.each([
  [{ code: 7 }, 'code 7'],
  [null, 'could not be generated'],
])('the kit’s answer %o fails the program', async (answer, failure) => {
  const { platform, generator } = createGenerator();
  platform.zqm.genGCode = async () => answer as never;
  await expect(new PlaneStrategy(generator).generate()).rejects.toThrow(failure);
});

test('framing runs along the rectangle of the job', async () => {
  const { platform, generator } = createGenerator();
  expect(await new BorderStrategy(generator).generate()).toEqual({ code: 0, border: 'task/border.txt' });
  // In the manifest's units, power 30 is 3 percent and speed 1200 mm/min is 20 mm/s.
  expect(platform.jobJson('borderManifest.json').elements).toEqual([
    {
      ...{ x: 20, y: 0, power: 30, speed: 1200, layer_id: 1, priority_id: 1, repeat: 1 },
      ...{ filename: 'border.svg', planningMode: 'Default', type: 'Vector', overDist: 0 },
      ...{ processingLightSource: 'blue', tab_type: 'None' },
    },
  ]);
  // The corners run from x 20 to 20 + 40 = 60 and from y 0 to 25, and Z closes the path.
  expect(platform.jobFile('border.svg')).toContain('d="M20, 0L60, 0L60, 25L20, 25Z"');
  // The flag must be down again afterwards, or it would carry over to later work with this parser.
  expect(generator.dataParser.isWalkBorder).toBe(false);
});

test('a scanned border is an image of the rectangle', async () => {
  const defaultWalkBorderParams = { LASER_PLANE: { mode: 'scan', power: 4, speed: 100 } };
  const { platform, generator } = createGenerator({ walkBorder: { defaultWalkBorderParams } });
  await new BorderStrategy(generator).generate();
  const { elements, params } = platform.jobJson('borderManifest.json');
  // Image sizes are in pixels, here one for 2 mm: 40 mm give 20, and 25 mm give 12.5, rounded up
  // to 13. The merge id -1 cannot meet a drawn one, as those start at 0.
  expect(elements).toMatchObject([
    { filename: 'border.png', width: 20, height: 13, merge_id: -1, type: 'bitmap' },
  ]);
  expect(params.imagePlanning).toBe('default');
  expect(Object.keys(platform.jobJson('svg-body.json')[0])).toEqual(['border']);
});

test('the scanned border of a straight line can be seen, and lies where the line does', async () => {
  const defaultWalkBorderParams = { LASER_PLANE: { mode: 'scan', power: 4, speed: 100 } };
  const process = { walkBorder: { defaultWalkBorderParams } };
  const { platform, generator } = createGenerator(process, undefined, { y: -5, width: 0 });
  await new BorderStrategy(generator).generate();
  // A width of 0 would leave no pixel, so the border becomes one pixel, or 2 mm, wide. It grows to
  // the left, from 20 to 18, and its right edge stays on the line.
  expect(platform.jobJson('borderManifest.json').elements).toMatchObject([{ x: 18, width: 1, height: 13 }]);
  expect(platform.jobJson('svg-body.json')[0].border).toContain('d="M18, -5L20, -5L20, 20L18, 20Z"');
});

test('a drawn outline is framed in place of the rectangle', async () => {
  const { platform, generator } = createGenerator();
  const framingBorderSvgInfo = { x: 1, y: 2, width: 3, height: 4, path: 'M1 2' };
  await new BorderStrategy({ ...generator, canvasInfo: { framingBorderSvgInfo } }).generate();
  const { elements } = platform.jobJson('borderManifest.json');
  // Position and path come from the outline, not from the element at x 20. The speed of 960,000
  // mm/min is 16,000 mm/s, far above the rectangle's 1200 mm/min.
  expect(elements).toMatchObject([{ x: 1, y: 2, power: 30, speed: 960_000, filename: 'border.svg' }]);
});

test('after a failed framing no older program is left', async () => {
  const { platform, generator } = createGenerator();
  // The replaced kit function writes and deletes nothing, so this file can only disappear through
  // the framing itself.
  platform.files.set('task/border.txt', 'of another job');
  platform.zqm.genGCode = async () => ({ code: 2 });
  await expect(new BorderStrategy(generator).generate()).rejects.toThrow('code 2');
  expect(platform.files.has('task/border.txt')).toBe(false);
});

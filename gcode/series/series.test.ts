/*
 * Sends designs for several device series through the service on a fake platform and checks the
 * manifest that comes out. generate makes the job and returns the reply along with the manifest's
 * fields, from which commandsOf builds one program text. The first table compares whole programs
 * with stored files; the tests after it look at single values such as origins, axes, heights and
 * the frame of a knife job, and at refusals. Each call of generate has a platform of its own, so
 * no job sees the files of another.
 */
import { expect, test } from 'vitest';
import { createDesign, type DesignItem, FakePlatform } from '../job/fake-platform';
import type { ModeSettings, ProcessElement } from '../job/types';
import { GcodeGeneratorService } from '../service';

const cut: DesignItem = {
  element: { id: 'cut', x: 10, y: 20, width: 50, height: 30 },
  processingType: 'VECTOR_CUTTING',
  params: { power: 50, speed: 10, repeat: 3, color: 255 },
};
const score: DesignItem = {
  element: { id: 'score', x: 80, y: 20 },
  processingType: 'VECTOR_ENGRAVING',
  params: { power: 20, speed: 50, repeat: 1, color: 16421416 },
};
const photo: DesignItem = {
  element: {
    id: 'photo',
    x: 100,
    y: 40,
    type: 'BITMAP',
    extraPath: '/data/photo',
    oWidth: 100,
    oHeight: 100,
  },
  processingType: 'BITMAP_ENGRAVING',
  params: {
    ...{ power: 10, powerMinMaxRange: [1, 60], speed: 80, repeat: 2 },
    ...{ bitmapMode: 'grayscale', bitmapEngraveMode: 'dot', dpi: 254 },
  },
};

/**
 * What is left out falls back to a plain LASER_PLANE process job with all three items, so a case
 * names only what it is about.
 */
interface Job {
  mode?: string;
  settings?: ModeSettings;
  type?: string;
  deviceInfo?: Record<string, unknown>;
  items?: DesignItem[];
}

async function generate(deviceType: string, job: Job = {}) {
  const {
    mode = 'LASER_PLANE',
    settings = {},
    type = 'process',
    deviceInfo,
    items = [cut, score, photo],
  } = job;
  const platform = new FakePlatform();
  platform.files.set('curve/surface.txt', 'measured');
  const { canvasData, deviceData } = createDesign(items);
  // Settings are stored under the job's mode alone. A transform that looked them up under a
  // different mode would find nothing.
  const result = await new GcodeGeneratorService(platform).generateGcode({
    deviceType,
    type,
    canvasData,
    deviceData: { ...deviceData, mode, data: { [mode]: settings } },
    processingOptions: { deviceInfo },
  });
  // A framing job writes a manifest of its own. With undefined, jobJson acts as if it were called
  // without a name.
  return { result, platform, ...platform.jobJson(type === 'walkBorder' ? 'borderManifest.json' : undefined) };
}

/** The commands of a program in the order in which they run, with the kit's own part as one line. */
function commandsOf({ head, elements, tail }: { head: string; elements: ProcessElement[]; tail: string }) {
  const bodies = elements.map(({ filename, power, speed, z, head, tail }) => {
    // A height of 0 is printed but a missing one is not, so a snapshot tells a head that goes to 0
    // from one that stays where it is.
    const height = z === undefined ? '' : `, z ${z}`;
    return `${head}(${filename}: power ${power}, speed ${speed}${height})\n${tail}`;
  });
  return head + bodies.join('') + tail;
}

const laserPosition = { x: 120, y: 100 };
/**
 * Device and mode together name the snapshot file, so a pair may stand here only once; a second
 * sample with the same pair would be compared with the first one's program.
 */
const samples: [string, Job][] = [
  ['Calder', { deviceInfo: { power: 2, startPointId: 4 } }],
  ['CalderPro', { deviceInfo: { power: 10, isAbsoluteLocation: true, needFire: true, lowLightPower: 5 } }],
  ['CalderPro 2.0', { deviceInfo: { power: 40, isCrossOn: true, typeCommand: 'M97 S1' } }],
  ['Halvik', { settings: { thickness: 5 } }],
  [
    'Marrel',
    { settings: { thickness: 5, material: 3 }, deviceInfo: { airPumpConfig: { cut: 50, engrave: 30 } } },
  ],
  [
    'Marrel',
    { mode: 'LASER_CONVEYOR_FEEDER', settings: { focalLength: 7 }, deviceInfo: { isFinishReset: true } },
  ],
  ['MarrelS', { settings: { thickness: 5 } }],
  ['MarrelS', { mode: 'CURVE_PROCESS' }],
  ['Fennow', { settings: { thickness: 5, cushion: 2 } }],
  ['Fennow', { mode: 'KNIFE_CUT' }],
  ['Brisel', { deviceInfo: { power: 10, laserPosition, airPumpV2: true, airAssistConfigV2: { cut: 50 } } }],
  ['Brisel', { mode: 'LASER_CYLINDER', deviceInfo: { power: 2, laserPosition, hardWareAirAssist: true } }],
  ['Brisel', { mode: 'CURVE_PROCESS', deviceInfo: { power: 10, laserPosition } }],
];
test.each(samples)('the program of a %s with %o', async (deviceType, job) => {
  // Only the first space is replaced, which is enough for these names: "CalderPro 2.0" gives
  // CalderPro-2.0-LASER_PLANE.
  const name = `${deviceType.replace(' ', '-')}-${job.mode ?? 'LASER_PLANE'}`;
  // The file comparison is asynchronous; without the await, the test could end before a difference
  // is reported.
  await expect(commandsOf(await generate(deviceType, job))).toMatchFileSnapshot(`./programs/${name}.gcode`);
});

const roller = { rotaryAttachmentType: 'roller' };
/**
 * Used in three cases with the same x of 12. The first expects it as the job's offset; the red
 * light of the second and the absolute start point of the third each bring the offset back to 0.
 */
const redCross = { gMode: 0, isRedLight: false, redCrossOffsetX: 12, redCrossOffsetY: 30 };
// Only the fields named in a case are compared, but a list must have the right length, so an empty
// object stands for an axis that isn't checked. The Halvik cylinder of 50 mm on gear 1 has its
// axis √(33.5² − 10²) = 31.97 above that of the rollers and its top at 30 + 31.97 + 25 − 70 =
// 16.97. Z_MAX less that leaves 4.03.
test.each<[string, Job, object]>([
  [
    'CalderPro',
    { deviceInfo: { ...redCross, power: 40 } },
    { offset: { x: 12, y: 9 }, transform: [{ offset: -12 }, { offset: -9 }], accel: 2500 },
  ],
  [
    'CalderPro',
    { deviceInfo: { ...redCross, power: 2, isRedLight: true } },
    { offset: { x: 0 }, accel: 500 },
  ],
  [
    'CalderPro',
    { settings: { processStartPoint: 'absolute' }, deviceInfo: { ...redCross, power: 40 } },
    { offset: { x: 0, y: 0 } },
  ],
  [
    'Halvik',
    { mode: 'LASER_CYLINDER', settings: { diameter: 50, gear: 1 } },
    {
      ...{ id: 2, swap_xy: 1, rotateMultiple: -1, start: { x: 0, y: -490 } },
      focalLen: expect.closeTo(4.03),
      transform: [
        { targetKey: 'U', factor: -1 },
        { targetKey: 'X', factor: -1 },
      ],
    },
  ],
  [
    'Marrel',
    { mode: 'LASER_CYLINDER', settings: roller },
    {
      ...{ offset: { x: 0, y: 50 }, start: { x: 0, y: 320 }, processDirection: { direct: 'topToBottom' } },
      transform: [
        { targetKey: 'U', factor: expect.closeTo(-0.99862), offset: 125 },
        { targetKey: 'X', factor: 1, offset: -50 },
      ],
    },
  ],
  [
    'Marrel',
    { mode: 'LASER_CONVEYOR_FEEDER' },
    { start: { y: 192 }, transform: [{ offset: -50 }, { targetKey: 'U', factor: -3.02, offset: 192 }] },
  ],
  [
    'Fennow',
    { mode: 'LASER_CYLINDER', settings: { focalLength: 3 } },
    { focalLen: 4, transform: [{ targetKey: 'U', factor: 1 }, { targetKey: 'X' }], start: { x: 0, y: 0 } },
  ],
  [
    'Fennow',
    { mode: 'PASS_THROUGH' },
    { offset: { x: 0, y: 30 }, transform: [{ offset: 0 }, { offset: -30 }] },
  ],
  [
    'Brisel',
    {
      mode: 'LASER_CYLINDER',
      settings: { rotaryAttachmentType: 'catch', perimeter: 64 },
      deviceInfo: { power: 10, laserPosition },
    },
    { uMultiple: 2, transform: [{ targetKey: 'X' }, { targetKey: 'U', factor: 1, offset: 121.8 }] },
  ],
  [
    'Brisel',
    { mode: 'LASER_CONVEYOR_FEEDER' },
    { offset: { y: -229 }, uMultiple: 1.8044, transform: [{}, { targetKey: 'U', factor: 1, offset: 229 }] },
  ],
])('where a %s works with %o', async (deviceType, job, params) => {
  expect((await generate(deviceType, job)).params).toMatchObject(params);
});

// A Halvik thickness of 0 gives 0 and not Z_MAX, while a missing one gives no height. On gear 3
// the rollers are 75 mm apart: 33.5² − 75²/4 is below 0, so the root is NaN and the cylinder of 50
// mm has no height either. The Marrel's thickness is a text on purpose, as stored numbers may be.
test.each<[string, Job, number | undefined]>([
  ['Halvik', { settings: { thickness: 0 } }, 0],
  ['Halvik', { settings: {} }, undefined],
  ['Halvik', { mode: 'LASER_CYLINDER', settings: { diameter: 50, gear: 3 } }, undefined],
  ['Marrel', { settings: {} }, undefined],
  ['Marrel', { settings: { thickness: '5' } }, 20],
  ['Fennow', { settings: {} }, undefined],
])('a %s with %o goes down by %s mm, and further for a deep cut', async (deviceType, job, height) => {
  // A copy, so that the shared item keeps its parameters for the other tests.
  const deep = { ...cut, params: { ...cut.params, cuttingDrop: true, cuttingDropValue: 2 } };
  const { elements } = await generate(deviceType, { ...job, items: [score, deep] });
  // The drop of 2 is added to a known height only. Without one, the deep cut must not get a z of
  // 2, which would be taken for a position.
  const expected = height === undefined ? [undefined, undefined] : [height, height + 2];
  expect(elements.map(({ z }: ProcessElement) => z)).toEqual(expected);
});

test('a knife cuts beside the laser, which frames for it', async () => {
  const knife = { ...cut, processingType: 'KNIFE_CUTTING', params: { speed: 10, cutPressure: 200 } };
  // Type "all" makes the program and its frame in one go, each with a manifest of its own.
  const { result, platform, params, elements } = await generate('Fennow', {
    ...{ mode: 'KNIFE_CUT', type: 'all', items: [knife, photo] },
  });
  // The offset of -13.5 belongs to the knife; the frame below has -35 for the same design.
  expect(params).toMatchObject({ isKnifeCut: true, transform: [{ offset: -13.5 }, { offset: 0 }] });
  // The list must match in length as well, so this also proves that the photo is left out of the
  // knife's job.
  expect(elements).toMatchObject([{ cutPressure: 5.6, test_z: 5.6, empty_Z: -3, angleThreshold: 360 }]);
  expect(result.gcode).toBe('/data/task/knife_preview.txt');
  expect(platform.kitCalls).toContainEqual([
    'genGCode',
    expect.objectContaining({ toolType: 2, preview_path: 'task/knife_preview.txt' }),
  ]);
  const frame = platform.jobJson('borderManifest.json');
  // The frame runs with the laser, so it must not take over the knife's flag or offset.
  expect(frame.params).toMatchObject({
    isKnifeCut: false,
    checkFocal: null,
    transform: [{ offset: -35 }, {}],
  });
  expect(frame.elements).toMatchObject([{ z: 0, head: expect.stringContaining('M4 S1') }]);
});

test('the play of the drive follows from laser and speed', async () => {
  const { elements } = await generate('Brisel', { items: [score], deviceInfo: { power: 10 } });
  // toBeCloseTo compares to two decimals by default, so a result within 0.005 of this passes.
  expect(elements[0].backlashValue).toBeCloseTo(0.057);
});

test.each(['Halvik', 'Marrel', 'MarrelS'])('a %s has no framing', async (deviceType) => {
  // The comma in the message is a full-width one and has to stay so, or the text no longer
  // matches.
  await expect(generate(deviceType, { type: 'walkBorder' })).rejects.toThrow(
    `${deviceType} does not support walk border，please specify GENERATE_TYPE as PROCESS`,
  );
});

test('a text among the settings cannot add commands to the head', async () => {
  // The brace would close the JSON early, and the line break would end the comment, so that the
  // rest ran as a command.
  const material = '1}\nM3 S1000';
  const { head } = await generate('Marrel', { settings: { material } });
  // In quotes the line break becomes an escape, so the comment stays on one line. The break
  // expected right after the closing brace shows that nothing else follows.
  expect(head).toContain(`# WorkingInfo={"material":${JSON.stringify(material)}}\n`);
});

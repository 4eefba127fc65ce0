/*
 * Checks how a laser job is made ready, from single elements to the task list and the files of a
 * new task. The element tests go through prepared, which lays a case's values over one fixed
 * element and machine and runs prepareElements on them. The later tests call the offsets, the
 * grouping and JobPreview directly with small inputs.
 */
import { expect, test } from 'vitest';
import type { ProcessElement, ProcessParams } from '@/gcode/job/types';
import { calibCrossTemplate } from '../calibration/calib-cross';
import { interpolateCalibOffset, laserOffset } from '../calibration/offsets';
import { calcOverDist, type ElementMachine, prepareElements } from './element-program';
import { JobPreview } from './job-preview';
import { buildProcessLists, groupProcessTasks } from './process-tasks';
import { describeTasks } from './task-package';

const machine: ElementMachine = {
  accel: 2000,
  focalLen: 12,
  backlash: [],
  accessoriesConfig: 'M9039 C2',
  airAssist: { airAssistCut: 3, airAssistGrave: 0 },
  isWalkBorder: false,
};
const transform = [
  { originalKey: 'P1', targetKey: 'X', factor: 1, offset: 29 },
  { originalKey: 'P2', targetKey: 'Y', factor: 1, offset: 0 },
];

function prepared(element: Partial<ProcessElement>, options: Partial<ElementMachine> = {}): ProcessElement {
  // The case's values come last, so a key given as undefined removes its default: power: undefined
  // leaves no 800.
  const elements = [{ x: 10, y: 20, width: 100, height: 50, speed: 6000, power: 800, ...element }];
  const params = { transform, processDirection: { direct: 'leftToRight', angle: 0 } };
  // The results are written into the elements themselves, so they are read back from the same
  // array.
  prepareElements({ elements, params: params as unknown as ProcessParams }, { ...machine, ...options });
  return elements[0]!;
}

test('an image is burnt by its density, and its head runs beyond it', () => {
  const { head, tail, ...element } = prepared({
    processingType: 'BITMAP_ENGRAVING',
    bitmapMode: 'grayscale',
    dpi: [254, 254],
  });
  // Power 800 becomes the factor 0.8, and 254 dpi / 25.4 gives the density 10. A gear of 0 still
  // writes M15 S0. The two empty lines are the missing shake config and gear.
  expect(head).toBe(`# FENNOW MAX BITMAP HEAD
# motion_start
M9039 C2
M15 S0
M4010 S1
M204 V0


# blockConfig={"powerFactor":0.8,"overDist":10,"accel":2000,"density":10,"power":[0,800],"bitmapMode":"grayscale","crossDot":false,"startX":0,"isVector":false,"offset":{"x":29,"y":0},"useOffset":true}
`);
  expect(tail).toBe('# FENNOW MAX BITMAP TAIL\nM4021 S1\n# motion_end\n# blockConfig={"useOffset":false}\n');
  // The size counts in dots: 100 at 10 per mm are 10 mm, so the centre lies at 10 + 5 = 15, and at
  // 20 + 2.5 = 22.5 the other way.
  expect(element).toMatchObject({ type: 'bitmap', z: 12, backlashValue: 0, center: { x: 15, y: 22.5 } });
});

test('a frame gets no air, a machine that shakes is steadied', () => {
  const cut = { processingType: 'VECTOR_CUTTING' };
  expect(prepared(cut).head).toContain(
    'M15 S3\nM4010 S1\nM204 V0\n\n\n# blockConfig={"powerFactor":0.8,"isVector"',
  );
  // Without accessories and air, two empty lines stay before M4010, though the gear for a cut is
  // 3.
  const frame = prepared(cut, { isWalkBorder: true, isShaking: true, accessoriesConfig: '' });
  expect(frame.head).toContain('# motion_start\n\n\nM4010 S1\nM204 V0\nM4021 S2\n\n');
  expect(frame).toMatchObject({ z: 0 });
  expect(frame.center).toBeUndefined();
});

test('a cut whose air the machine has not told is not burnt without any', () => {
  // The template tells undefined from 0: a gear of 0 writes M15 S0, an undefined one no M15 at
  // all.
  const untold = { airAssist: { airAssistCut: undefined } };
  expect(prepared({ processingType: 'VECTOR_CUTTING' }, untold).head).not.toContain('M15');
});

// Heights start from the focal length of 12. A drop is added (12 + 2 = 14, or 12 + 1 = 13 for the
// first step), except for fill engraving. A defocus is subtracted (12 - 3 = 9) and stops at 0, as
// 12 - 15 would be negative.
test.each([
  [{ processingType: 'VECTOR_CUTTING' }, { z: 12 }],
  [{ processingType: 'RELIEF' }, { z: 12 }],
  [
    { processingType: 'VECTOR_CUTTING', cuttingDrop: true, sinkingMethod: 'one', cuttingDropValue: 2 },
    { z: 14 },
  ],
  [
    { processingType: 'VECTOR_CUTTING', cuttingDrop: true, sinkingMethod: 'step', firstCuttingDropValue: 1 },
    { z: 13, descent_min_z: 8, descent_max_z: 16 },
  ],
  [
    { processingType: 'FILL_VECTOR_ENGRAVING', cuttingDrop: true, sinkingMethod: 'one', cuttingDropValue: 2 },
    { z: 12 },
  ],
  [{ processingType: 'VECTOR_ENGRAVING', defocus: true, defocus_distance: 3 }, { z: 9 }],
  [{ processingType: 'VECTOR_ENGRAVING', defocus: true, defocus_distance: 15 }, { z: 0 }],
])('%o goes down to %o', (element, height) => {
  expect(prepared(element)).toMatchObject(height);
});

// The second case has a harmless focal length but ends at 12 + 20 = 32, so the sum must be
// checked.
test.each([
  [{}, 45],
  [{ cuttingDrop: true, sinkingMethod: 'one', cuttingDropValue: 20 }, 12],
])('a cut with %o at %i mm does not drive the head into the material', (values, focalLen) => {
  expect(() => prepared({ processingType: 'VECTOR_CUTTING', ...values }, { focalLen })).toThrow('go down');
});

test('what is set up for a printer is not passed over without light', () => {
  expect(() => prepared({ processingType: 'VECTOR_PRINT', power: undefined })).toThrow('VECTOR_PRINT');
});

test('a cut that begins above the material does not lead the head against its upper stop', () => {
  const cut = { cuttingDrop: true, sinkingMethod: 'one', cuttingDropValue: -20 };
  expect(prepared({ processingType: 'VECTOR_CUTTING', ...cut }, { focalLen: 12 })).toMatchObject({ z: 0 });
});

test('a height that an older project has as text is counted as a number', () => {
  const cut = {
    processingType: 'VECTOR_CUTTING',
    cuttingDrop: true,
    sinkingMethod: 'one',
    cuttingDropValue: 2,
  };
  // Joined as text, '12' and 2 would give 122.
  expect(prepared(cut, { focalLen: '12' })).toMatchObject({ z: 14 });
});

test('the head needs more room the faster it is', () => {
  // 300² / (2 × 2000) is the braking distance of 22.5. At 100 the same formula gives 2.5, so 10 is
  // a lower bound; the 40 below is the upper one.
  expect([calcOverDist(100, 2000), calcOverDist(300, 2000)]).toEqual([10, 22.5]);
  expect(prepared({ processingType: 'BITMAP_ENGRAVING', speed: 600_000 })).toMatchObject({ overDist: 40 });
});

test('the laser’s offset follows its height, also beyond the calibrated ones', () => {
  const points = [
    { X: 0.5, Y: -1, Z: 2 },
    { X: 1.5, Y: 1, Z: 12 },
  ];
  const at = (focalLen?: number) => interpolateCalibOffset(points[0], points[1], focalLen);
  // From Z 2 to 12, X grows by 0.1 and Y by 0.2 per mm, so at 0 they are 0.5 - 0.2 = 0.3 and -1 -
  // 0.4 = -1.4. Without a height there is no correction.
  expect([at(0), at(2), at(7), at(22), at()]).toEqual([
    { X: 0.3, Y: -1.4 },
    { X: 0.5, Y: -1 },
    { X: 1, Y: 0 },
    { X: 2.5, Y: 3 },
    { X: 0, Y: 0 },
  ]);
  expect(laserOffset([], 7)).toEqual({ x: 29, y: 0 });
  // If both crosses were on the same plate, the slope would lead 50 mm beside the place.
  for (const Z of [2, 2.1]) {
    // Only the first cross counts here: 29 + 0.5 = 29.5. With equal Z, the slope would divide by
    // zero.
    expect(laserOffset([points[0]!, { X: 0.8, Y: -1, Z }], 20)).toEqual({ x: 29.5, y: -1 });
  }
});

test('the calibration program is written as the machine reads it', () => {
  const lines = calibCrossTemplate.split('\r\n');
  expect(lines).toHaveLength(28);
  expect(calibCrossTemplate.replaceAll('\r\n', '')).not.toContain('\n');
});

test('what the heads do becomes the tasks of the machine', () => {
  const { processList, taskList } = buildProcessLists([{ laser: 'laser_20W' }, { laser: 'laser_10W' }], 10);
  // toMatchObject also compares the length of arrays, so both lasers must end in a single process.
  expect(processList).toMatchObject([{ groupKey: '1-LASER', gcode: '1-laser_gcode.txt', LaserPower: 20 }]);
  expect(taskList).toMatchObject([{ ids: [0], isDone: false }]);
  const active = { layerId: '1', isActive: true };
  const passive = { layerId: '1', isActive: false };
  // A passive entry joins the active one before it, as 2 joins 1. An active entry begins a new
  // group, and notCombine keeps a passive one apart.
  expect(groupProcessTasks([active, active, passive, { ...passive, notCombine: true }, active])).toEqual([
    [0],
    [1, 2],
    [3],
    [4],
  ]);
  // Compared as text, since toEqual would not notice a changed order of keys.
  expect(JSON.stringify(describeTasks([{ toolType: 'Laser', fileName: '1-laser_gcode.txt' }]))).toBe(
    '{"task_total":1,"task_list":["t_0"],"t_0":{"cycle_num":1,"tool_type":"Laser","file_name":"1-laser_gcode.txt"}}',
  );
});

test("a new task gets the job's programs also from Android's folder, whose name has two slashes in a row", async () => {
  // Finds the program just under the path with both slashes, so merging them would fail the test.
  const fileHelper = { exists: async (path: string) => path === 'localhost//data/task/a.txt', copy() {} };
  const page = { processing: { processList: [{ previewPath: 'a.txt' }] } };
  const preview = new JobPreview({ appDataPath: 'localhost//data', fileHelper, page } as never);
  await preview.beforeGenTaskId('task/1/');
  expect(preview.taskFolderData).toEqual(['task/1/a.txt']);
});

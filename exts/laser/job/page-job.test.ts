/*
 * Runs whole laser extensions on a fake phone and checks what a design turns into: the program,
 * its frame, or a refusal. For a design of the page, createLaser puts a small drawing in,
 * parseData reads it, calculateGCode or walkBorderGcode builds from what was read, and the test
 * looks at the job description that the phone was given. Jobs of the native screens go through
 * generatePrograms or the process manager instead, often with makeNative in place of the real
 * generator. Many tests change the design, the order or the machine between two of these steps, so
 * the sequence of the calls is what they test. The phone is shared by the helpers and is new for
 * each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { GenerateResult } from '@/gcode/context';
import { Bounds } from '@/gcode/job/bounds';
import { WorkingType } from '@/gcode/job/element-values';
import { createDesign, FakePlatform } from '@/gcode/job/fake-platform';
import { prepareExclusively } from '@/gcode/job/preparation-queue';
import { LR330Ext } from '../../LR330/lr330-ext';
import { LR360Ext } from '../../LR360/lr360-ext';
import { Lr390Ext } from '../../LR390/lr390-ext';
import { withDeviceChecks } from '../checks/guard';
import { checkUpload } from '../checks/upload-checks';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';
import { isFlammable } from '../flames/flammability';

useFakePage();

/**
 * The helpers read this variable when they are called, not when they are defined. That is why the
 * tables of test.each may mention them, though no phone exists yet while the tables are built.
 */
let phone: FakePlatform;
// A new phone keeps the files and job descriptions of one test out of the next. Within a test, all
// lasers made by createLaser share the phone, which lets a second one play the page that is opened
// later.
beforeEach(() => {
  phone = new FakePlatform();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});

/**
 * Covers x 100 to 110 and y 100 to 140. The tests of the LR330 and the LR390 depend on these
 * numbers, since they expect coordinates and values that follow from the position and size.
 */
const outline = {
  element: { id: 'a', x: 100, y: 100, width: 10, height: 40 },
  processingType: 'VECTOR_CUTTING',
};

/** A laser whose page contains a small rectangle. */
function createLaser<L extends SabloMaxDevice>(Laser: Parameters<typeof createFakeLaser<L>>[0], x = 100): L {
  // Both levels are spread: the outer copy alone would share `element`, and giving only `x` there
  // would drop its y, width and height. The constant stays as it is for the next test.
  const { canvasData, deviceData } = createDesign([{ ...outline, element: { ...outline.element, x } }]);
  const ext = createFakeLaser(Laser, {
    deviceContext: {
      appDataPath: '/data',
      version: '1.0',
      fileHelper: phone.fs,
      zqm: { ...phone.zqm, activeGcodeGenerate: async () => undefined },
    },
    appContext: {
      utils: {
        // This storage forgets everything, so whatever a second laser knows of an earlier job has
        // to come from somewhere else, such as the files of the phone.
        storage: () => ({ get() {}, set() {} }),
        taskManager: {
          tempTask: { gcode: 'task/gcode.txt', originalDataPath: '/data/task/originalData' },
          // No task exists at first, hence the empty id.
          getTask: () => ({ id: '' }),
          // Each new task gets the same id, T1. The test of the native screens counts on it when
          // it tells a new page which job the machine is running.
          createTask: () => ({ id: 'T1' }),
        },
      },
    },
  });
  // Only the parts of the page's data that these tests need; `as never` lets the incomplete object
  // pass the type check.
  ext.dataSource = {
    canvasId: 'one',
    currentDeviceData: deviceData,
    currentModeData: {},
    data: {},
    canvasManager: { extractContours: () => undefined },
  } as never;
  // The drawing is fetched through a function so that a test can replace it and change the page in
  // the very moment in which it is being read.
  ext.getCanvasData = async () => canvasData;
  return ext;
}

test('a design of the page becomes a program and its frame', async () => {
  const ext = createLaser(SabloMaxExt);
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.processing.calculateGCode();
  const { head, tail, elements } = phone.jobJson();
  // The `s` flag lets `.*` run across line ends. So the pattern fixes the order of the parts of
  // the head but leaves open what stands between them.
  expect(head).toMatch(/^# date=.*\nG90\nG0 F3000\nG4M1\n.*# LR320 HEAD\nG0 F180000\n.*G0 X0 Y0\n/s);
  expect(tail).toMatch('# LR320 TAIL');
  expect(elements).toMatchObject([{ id: 'a', head: expect.stringContaining('# LR320 VECTOR HEAD') }]);
  expect(phone.jobJson('borderManifest.json').head).toMatch('M114 S1');
  // The fake program names the description it was made from. This text therefore proves that the
  // frame has arrived here and not the job, although only calculateGCode was called.
  expect(ext.processor.walkBorderGcode).toBe('program of borderManifest.json');
  // The design names no lights.
  expect(ext.lightUsed).toEqual({ blue: true });
});

test('a job and its frame are made as the page showed them when they were asked for', async () => {
  const ext = createLaser(SabloMaxExt);
  // Replaces the device data as a user would by changing settings. Both the power and the scan
  // direction differ from what createLaser set up, so a late change that slips in shows in either
  // of them.
  const change = (power: number, scanDirection: string) => {
    const { deviceData } = createDesign([{ ...outline, params: { power } }], { scanDirection });
    Object.assign(ext.dataSource!, { currentDeviceData: deviceData });
  };
  // Kept so that the replacement can first change the settings and then still hand out the
  // original drawing.
  const draw = ext.getCanvasData;
  ext.getCanvasData = async () => {
    change(90, 'topToBottom');
    return draw();
  };
  // The settings change once during this call and once after it. The expected power of 100 and the
  // direction leftToRight belong to the design as it was before both changes.
  await ext.processing.parseData({ isWalkBorder: false });
  change(90, 'bottomToTop');
  await ext.processing.calculateGCode();
  const params = { processDirection: { direct: 'leftToRight' } };
  expect(phone.jobJson()).toMatchObject({ elements: [{ power: 100 }], params });
  expect(phone.jobJson('borderManifest.json')).toMatchObject({ params });
});

test('a piece in the attachment is burnt at its axis, though the user turns to another canvas while it is read', async () => {
  const ext = createLaser(SabloMaxExt);
  const { currentDeviceData, canvasManager } = ext.dataSource!;
  const settings = currentDeviceData.data.LASER_PLANE;
  // The settings are stored under the name of the mode, so mode and key have to change together.
  const cylinder = { ...currentDeviceData, mode: 'LASER_CYLINDER', data: { LASER_CYLINDER: settings } };
  const axis = { centralAxisPosition: { startY: 80 } };
  // Gives the axis whichever plugin is asked for. Its startY of 80 has to come back as `start.y`
  // in the job's parameters.
  Object.assign(canvasManager, { canvas: { getPluginByName: () => axis } });
  Object.assign(ext.dataSource!, { currentDeviceData: cylinder });
  const draw = ext.getCanvasData;
  ext.getCanvasData = async () => {
    // Turns to a flat canvas in the middle of the reading. If the mode were looked up after this
    // point, the job would come out as LASER_PLANE and without the axis.
    Object.assign(ext.dataSource!, { canvasId: 'flat', currentDeviceData });
    return draw();
  };
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.processing.calculateGCode();
  expect(phone.jobJson().params).toMatchObject({ processMode: 'LASER_CYLINDER', start: { y: 80 } });
});

test('a job keeps its lines and its mask, though its frame was asked for while it was read', async () => {
  const ext = createLaser(SabloMaxExt);
  const params = { power: 10, density: 100, bitmapEngraveMode: 'dot', dpi: 50 };
  const area = { element: { id: 'a', isFill: true }, processingType: 'FILL_VECTOR_ENGRAVING', params };
  const { canvasData, deviceData } = createDesign([area]);
  Object.assign(ext.dataSource!, { currentDeviceData: deviceData });
  ext.getCanvasData = async () => canvasData;
  const make = async () => {
    // The frame is read last on purpose. If both kinds of order shared one result, the job below
    // would be built from what was read for the frame.
    for (const isWalkBorder of [false, true]) await ext.processing.parseData({ isWalkBorder });
    await ext.processing.calculateGCode();
  };
  await make();
  expect(phone.jobJson().elements).toMatchObject([{ bitmapEngraveMode: 'normal' }]);
  // This phone can't apply the mask.
  Object.assign(ext.deviceContext, { maskInfo: { x: 0, y: 0, width: 5, height: 5, svgText: '<svg/>' } });
  // Here the failure is the proof: the job can only stumble over the mask if it still has it after
  // the frame was read. The mask is added after the first run, which has to succeed.
  await expect(make()).rejects.toThrow('The mask could not be applied');
});

test('a relief stays without a preview, though its frame was asked for while it was read', async () => {
  const ext = createLaser(SabloMaxExt);
  const { canvasData, deviceData } = createDesign([{ ...outline, processingType: 'RELIEF' }]);
  const mode = 'RELIEF_PROCESS';
  Object.assign(ext.dataSource!, { currentDeviceData: { ...deviceData, mode, data: { [mode]: {} } } });
  ext.getCanvasData = async () => canvasData;
  // Again the job is read first and the frame second, so the flag must outlast the second reading.
  for (const isWalkBorder of [false, true]) await ext.processing.parseData({ isWalkBorder });
  expect(ext.hasRelief).toBe(true);
});

test('a cancel ends the program that is being made', async () => {
  const ext = createLaser(SabloMaxExt);
  const { zqm } = ext.deviceContext;
  // A placeholder until the generator is called; from then on it settles the promise on which the
  // generator waits.
  let end = (_: { code: number }) => {};
  vi.spyOn(zqm, 'killGcodeGenerate').mockImplementation(async () => end({ code: 1 }));
  vi.spyOn(zqm, 'genGCode').mockImplementation(() => {
    // The timer puts the cancel behind the return of the promise below. Without the delay the kill
    // could reach the placeholder, and the promise would then stay open for good.
    setTimeout(() => ext.orders.withdraw('job'));
    // Nothing but killGcodeGenerate settles this promise. If a cancel did not stop the generator,
    // calculateGCode would hang and the test would run out of time.
    return new Promise((resolve) => {
      end = resolve;
    });
  });
  await ext.processing.parseData({ isWalkBorder: false });
  await expect(ext.processing.calculateGCode()).rejects.toThrow('the job was cancelled');
});

// Each row makes the program in another way, and both have to refuse it. The functions may use
// makeNative and `harmless`, which are declared further down, because they run only when the test
// does.
test.each<[string, (ext: SabloMaxDevice) => Promise<unknown>]>([
  ['the page', (ext) => ext.processing.calculateGCode()],
  [
    'the native screens',
    ({ processManager }) => {
      const generateGcodeByVyx = makeNative('task/gcode.txt', harmless);
      // Replaces the generator that the process manager made in its constructor. The rest of
      // generateGcodeFromVyx stays real, including the look at the cancelled order after the
      // program is stored.
      Object.assign(processManager, { generator: { generateGcodeByVyx } });
      return processManager.generateGcodeFromVyx('/data/a.vyx', 'one');
    },
  ],
])('a program of %s that is cancelled while it is being stored does not pass for made', async (_, make) => {
  const ext = createLaser(SabloMaxExt);
  await ext.processing.parseData({ isWalkBorder: false });
  const { copy } = phone.fs;
  // Cancels when the program is already generated and is just being copied. The copy itself still
  // succeeds, so the rejection has to come from a check that follows the storing.
  phone.fs.copy = (...files) => {
    ext.orders.withdraw('job');
    return copy(...files);
  };
  await expect(make(ext)).rejects.toThrow('the job was cancelled');
});

test('a frame that can not be built leaves none of an earlier design', async () => {
  const ext = createLaser(SabloMaxExt);
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.gcodeBuilder.walkBorderGcode();
  // The first frame has succeeded, so there is a program that could be left over. A code other
  // than 0 then makes the second one fail, which walkBorderGcode shows by an empty program rather
  // than by rejecting.
  vi.spyOn(ext.deviceContext.zqm, 'genGCode').mockResolvedValue({ code: 1 });
  await ext.gcodeBuilder.walkBorderGcode();
  expect(ext.processor.walkBorderGcode).toBe('');
  await expect(ext.startWalkBorder(ext.processor.walkBorderGcode)).rejects.toThrow('no framing program');
});

test.each([true, false])(
  'a design beyond the bed is not framed, nor an earlier one; on a pad: %s',
  async (isPad) => {
    vi.stubGlobal('__PAD_CUSTOM_BUILD__', isPad);
    const ext = createLaser(SabloMaxExt);
    await ext.processing.parseData({ isWalkBorder: false });
    await ext.gcodeBuilder.walkBorderGcode();
    // The second design keeps the first outline and adds one at x 600, so a single element beyond
    // the bed is enough for the refusal.
    ext.getCanvasData = async () =>
      createDesign([outline, { ...outline, element: { id: 'b', x: 600 } }]).canvasData;
    // Only the drawing was replaced, and the device data still knows nothing of `b`. It borrows
    // the settings of `a`, so that the place on the bed is the reason for the refusal and not a
    // lack of settings.
    ext.dataSource!.currentDeviceData.displays.set('b', ext.dataSource!.currentDeviceData.displays.get('a')!);
    await ext.processing.parseData({ isWalkBorder: false });
    await expect(ext.gcodeBuilder.walkBorderGcode()).rejects.toMatchObject({ key: 'boundary' });
    // Both places have to be empty, the program in memory and the stored one; either could
    // otherwise hand out the frame of the earlier design.
    expect(ext.processor.walkBorderGcode).toBe('');
    expect(await ext.programs.read('task/border.txt')).toBe('');
  },
);

test.each([true, false])(
  'any outline is framed as the job is processed; with a project: %s',
  async (hasProject) => {
    const ext = createLaser(SabloMaxExt);
    const { currentDeviceData } = ext.dataSource!;
    Object.assign(currentDeviceData, {
      mode: 'LASER_CYLINDER',
      data: { LASER_CYLINDER: currentDeviceData.data.LASER_PLANE },
    });
    await ext.processing.parseData({ isWalkBorder: false });
    // The data source goes only after the design was read. From here on, the frame has to manage
    // with what parseData has kept.
    if (!hasProject) ext.dataSource = undefined;
    const box = { x: 1, y: 1, width: 2, height: 2 };
    // If the job's mask also cut the frame, that might stay dark.
    Object.assign(ext.deviceContext, { maskInfo: { ...box, svgText: '<svg/>', angle: 0 } });
    // Hides the constant of the same name. The path runs from 1 to 3 in both directions, which
    // agrees with the box: 1 + 2 = 3.
    const outline = { ...box, path: 'M1 1L3 1L3 3L1 3Z' };
    expect(await ext.gcodeBuilder.reGeneralWalkBorderGcode(outline)).toBe('program of borderManifest.json');
    expect(phone.jobJson('borderManifest.json').head).toMatch('M535U');
  },
);

test('a shape that is drawn over the edge of the bed while it is framed does not take the head along', async () => {
  const ext = createLaser(SabloMaxExt);
  await ext.processing.parseData({ isWalkBorder: false });
  // The shape is 30 wide, so it ends at 220 for x 190 and at 222 for x 192. Only the first is
  // framed; for the second the result is undefined and no error, as the user is still drawing.
  const frameAt = (x: number) =>
    ext.gcodeBuilder.reGeneralWalkBorderGcode({ x, y: 1, width: 30, height: 9, path: `M${x} 1h30v9h-30z` });
  expect(await frameAt(190)).toBe('program of borderManifest.json');
  expect(await frameAt(192)).toBeUndefined();
});

test('a job that is made after its frame still avoids the smoke', async () => {
  const ext = createLaser(SabloMaxExt);
  ext.dataSource!.currentDeviceData.data.LASER_PLANE = { avoidSmokeModal: true };
  await ext.processing.parseData({ isWalkBorder: false });
  // Framing between the reading and the making is the point of this test: it must not take the
  // setting away from the job.
  await ext.gcodeBuilder.walkBorderGcode();
  await ext.processing.calculateGCode();
  expect(phone.jobJson().params.enableAvoidSmoke).toBe(true);
});

// The first two rows differ only in the lower end of the range, 70 or 10. In the two with Floyd
// the range contradicts the power and the power decides. In the last one neither the power of 10
// nor the lower end of 1 is strong, but the lines are slow.
test.each<[photo: string, params: object, mayBurn: boolean]>([
  ['with strong greys', { powerMinMaxRange: [70, 90] }, true],
  ['with weak ones', { powerMinMaxRange: [10, 90] }, false],
  ['of strong dots', { bitmapMode: 'Floyd', powerMinMaxRange: [1, 10], power: 95 }, true],
  ['of weak ones', { bitmapMode: 'Floyd', powerMinMaxRange: [80, 90], power: 20 }, false],
  [
    'of slow lines',
    { bitmapEngraveMode: 'normal', dotDuration: 100, powerMinMaxRange: [1, 95], power: 10, speed: 5 },
    true,
  ],
])('a photo %s may catch fire by what its form shows', (_, params, mayBurn) => {
  // `params` comes last, so a row can replace the default dotDuration, as the last row does with
  // 100.
  const processingParams = { processingType: 'BITMAP_ENGRAVING', dotDuration: 1000, ...params };
  expect(isFlammable([{ processingParams }] as never)).toBe(mayBurn);
});

/**
 * The two ends that the checks have to tell apart: strong and slow with the blue laser, or weak
 * and fast. Tests combine them to see which job was looked at.
 */
const flammable = { power: 90, speed: 10, processingLightSource: 'blue' };
const harmless = { power: 1, speed: 100 };

/** Makes a program for the native screens. */
const makeNative =
  (file: string, processingParams: object, processMode = 'LASER_PLANE') =>
  () =>
    prepareExclusively(async () => {
      // The files are written inside the queue, as OwnPrograms.generate needs it. Written earlier,
      // they could be there before the clearing, which would note their time as known, and `keep`
      // would then skip the program.
      phone.files.set(file, 'G0').set(`${file}.log`, '');
      const { rect: boundingRect } = new Bounds();
      const source = { params: {} };
      const elementsData = [{ processingParams, elementConfig: [] }];
      const dataParser = { processMode, elementsData, boundingRect, source };
      return { code: 0, dataParser } as unknown as GenerateResult;
    });

test('a design with tabs warns that its parts will drop, as no job has tabs', async () => {
  const ext = createLaser(SabloMaxExt);
  const warn = vi.spyOn(ext, 'emitExtMsg');
  const cut = { ...harmless, processingType: 'VECTOR_CUTTING' };
  const withTabs = { ...cut, enableBreakPoint: true };
  await ext.generatePrograms(false, makeNative('task/gcode.txt', cut));
  // A job without tabs and a frame with them must both stay silent. Only the job with tabs further
  // down may warn, and just once.
  await ext.generatePrograms(true, makeNative('task/border.txt', withTabs));
  expect(warn).not.toHaveBeenCalled();
  await ext.generatePrograms(false, makeNative('task/gcode.txt', withTabs));
  const text = 'device.process.break_point_build_fail_tip';
  expect(warn).toHaveBeenCalledExactlyOnceWith('ext:native:toast', { text, type: 'warning' });
});

test('a job that is prepared while another one is checked does not go to the machine unchecked, not even when a third follows', async () => {
  vi.stubGlobal('KWS', {});
  const ext = createLaser(SabloMaxExt);
  ext.deviceInfo = { UsbKeyLockStatus: true, flameAlarm: false };
  const sendJob = vi.spyOn(ext.processor, 'uploadGCodeCore').mockResolvedValue(true);
  await ext.generatePrograms(false, makeNative('task/gcode.txt', harmless));
  await ext.processManager.uploadGCode();
  // The count to compare with: it is still one at the end, so the second upload has sent nothing.
  expect(sendJob).toHaveBeenCalledOnce();
  // Not awaited, so that the flammable job below is ordered while this upload is still busy with
  // its checks.
  const sending = ext.processManager.uploadGCode();
  void ext.generatePrograms(false, makeNative('task/gcode.txt', flammable));
  const { genTaskIdApp } = ext;
  // Puts a third, harmless job behind the flammable one once the task has its id. A check that
  // looked only at the latest design would find nothing wrong and let the upload pass.
  vi.spyOn(ext, 'genTaskIdApp').mockImplementation(async () => {
    // The method was taken off its object, so it has to be given `ext` as its `this` again.
    await genTaskIdApp.call(ext);
    void ext.generatePrograms(false, makeNative('task/gcode.txt', harmless));
  });
  await expect(sending).rejects.toMatchObject({ code: 'COMMON_FLAMMABILITY' });
  expect(sendJob).toHaveBeenCalledOnce();
});

test.each([
  ['may catch fire', LR360Ext, {}, 'LASER_PLANE', { code: 'COMMON_FLAMMABILITY' }],
  [
    'needs a broken laser',
    LR360Ext,
    { blueLaserAbnormality: true },
    'LASER_PLANE',
    { key: 'blueLaserAbnormality' },
  ],
  [
    'needs a broken axis',
    SabloMaxExt,
    { uAxisAbnormality: true },
    'LASER_CYLINDER',
    { key: 'uAxisAbnormality' },
  ],
] as const)(
  'a job of the native screens that %s is kept from the machine, whatever is framed since, and by the next page',
  async (_, Laser, errorStatus, processMode, refusal) => {
    vi.stubGlobal('KWS', {});
    // Called again, it acts as the page after a restart: a new laser without the memory of the
    // first one, but on the same phone.
    const connect = () => {
      const ext = createLaser<SabloMaxDevice>(Laser as never);
      vi.spyOn(ext, 'onReceiveError').mockReturnValue();
      Object.assign(ext, { errorStatus });
      // The job is flammable in every row. Only the row that expects the fire refusal has the
      // alarm off; in the others it is on, so that the broken part is what gets reported.
      ext.deviceInfo = { flameAlarm: !('code' in refusal) };
      return ext;
    };
    const ext = connect();
    const make = (file: string, params: object) => makeNative(file, params, processMode);
    await ext.generatePrograms(false, make('task/gcode.txt', flammable));
    // A harmless frame is made after the job. If the checks took the latest program for the job,
    // the refusal would be lost.
    await ext.generatePrograms(true, make('task/border.txt', harmless));
    for (const laser of [ext, connect()]) {
      const uploading = withDeviceChecks('uploadGCode').run(laser, () => 'uploaded');
      await expect(uploading).rejects.toMatchObject(refusal);
    }

    // The job waits on the machine while another one is made, and then the app is started anew.
    await ext.tasks.begin({});
    // This harmless job is now the newest on the phone, while the one that waits on the machine is
    // still the earlier one. The checks before the start have to judge the latter.
    await ext.generatePrograms(false, make('task/gcode.txt', harmless));
    const next = connect();
    next.deviceInfo = { currentStatus: 'BEFORE_START' };
    // The new page learns from the machine only this id, the one that createTask hands out, and
    // has to find the job's design by it.
    next.realtimeTaskId = 'T1';
    const start = (name: 'startProcess' | 'restartProcessing') =>
      withDeviceChecks(name).run(next, () => 'started');
    // The first of these checks has to look the job up.
    if ('key' in refusal) await expect(next.mdStartProcess()).rejects.toMatchObject(refusal);
    await expect(start('startProcess')).rejects.toMatchObject(refusal);
    if ('key' in refusal && Laser === LR360Ext) {
      await expect(start('restartProcessing')).rejects.toMatchObject(refusal);
    }
  },
);

test('of a project, only what the native screens have chosen is burnt and framed', async () => {
  const ext = createLaser(SabloMaxExt);
  const at = (x: number) => ({ type: 'PATH', x, y: 10, width: 10, height: 10, path: 'M0 0L10 10' });
  // Gives three paths with the ids `at 10`, `at 50` and `at 90`. Only the middle one is chosen
  // below.
  phone.projectCanvas = [10, 50, 90].map((x) => ({ id: `at ${x}`, ...at(x) }));
  phone.files.set('design.vyx', '{"canvasId":"one"}');
  await ext.processManager.generateGcodeFromVyx('/data/design.vyx', 'one', false, ['at 50']);
  // toMatchObject wants arrays of the same length, so an element that was not chosen would fail
  // here and in the frame.
  expect(phone.jobJson().elements).toMatchObject([{ x: 50, width: 10 }]);
  expect(phone.jobJson('borderManifest.json').elements).toMatchObject([{ x: 50 }]);
});

test('a project is not burnt without a text whose font is missing', async () => {
  const ext = createLaser(SabloMaxExt);
  const box = { x: 10, y: 10, width: 10, height: 10 };
  const burn = (text: string) => {
    // The text comes without a path, as when its font is missing. A text of blanks has nothing to
    // burn and must not stop the job, nor must the component, which has no path either.
    const texts = { id: 'text', type: 'TEXT', ...box, text, path: '' };
    const component = { id: 'whole', type: 'COMPONENT', ...box };
    phone.projectCanvas = [{ id: 'a', type: 'PATH', ...box, path: 'M0 0L10 10' }, component, texts];
    phone.files.set('design.vyx', '{"canvasId":"one"}');
    return ext.processManager.generateGcodeFromVyx('/data/design.vyx', 'one');
  };
  await expect(burn('Anna')).rejects.toThrow('could not be read: text');
  await burn(' ');
});

test('a job of the native side is sent as it was when the order came, whatever is written while the machine answers', async () => {
  const ext = createLaser(LR360Ext);
  ext.deviceInfo = { UsbKeyLockStatus: true };
  // Writes straight to the phone without a preparation, as the native side does.
  const write = (text: string) => phone.files.set('task/gcode.txt', text);
  write('native');
  // The other program replaces the file while the machine is still answering. Were the job read
  // only after the answer, this text would be sent.
  const answer = vi.fn(async () => void write('of another machine'));
  ext.overrideApis({ getConfigs: answer });
  vi.spyOn(ext.processor, 'uploadGCodeCore').mockResolvedValue(true);
  await ext.processManager.uploadGCode();
  // Makes sure that the file was really overwritten in between; without that the last expectation
  // would prove nothing.
  expect(answer).toHaveBeenCalled();
  expect(await ext.programs.read(`${ext.programs.sent!.folder}gcode.txt`)).toBe('native');
});

test("a job that the page sends is known as this app's own", async () => {
  const taskManager = { getTask: () => ({ id: 'T1' }) };
  const utils = { storage: () => ({ get() {}, set() {} }), taskManager };
  const deviceContext = { fileHelper: phone.fs };
  const ext = createFakeLaser(SabloMaxExt, { appContext: { utils }, deviceContext });
  ext.deviceInfo = { snCode: 'A1', UsbKeyLockStatus: true, gapClose: true };
  ext.genTaskIdApp = async () => undefined;
  const shown = vi.fn();
  // Reports half of the upload and looks at the job right then, since its state may be another one
  // when the upload is over. A progress of 0.5 has to appear as 50.
  vi.spyOn(ext.processor, 'uploadGCodeCore').mockImplementation(async ({ onProgress } = {}) => {
    onProgress?.(0.5);
    shown(ext.job!.state);
    return true;
  });
  await ext.processing.uploadGCode(vi.fn(), vi.fn(), vi.fn());
  expect(shown).toHaveBeenCalledWith(
    expect.objectContaining({ taskId: 'T1', isLocalTask: true, uploadProgress: 50 }),
  );
});

test('the frame of a round workpiece does not go round and round, whatever was framed since', async () => {
  const ext = createLaser(SabloMaxExt);
  await ext.processing.parseData({ isWalkBorder: false });
  phone.files.set('task/T1/border.txt', 'G0');
  // The job that was sent is round, whereas the design read above is flat. `loopPrint` has to
  // follow the former, or the frame would turn the workpiece without end.
  ext.programs.sent = { folder: 'task/T1/', design: { processMode: 'LASER_CYLINDER', elementsData: [] } };
  // Ends the upload as soon as the frame has been handed over; what would come after it does not
  // matter here.
  const uploadWalkBorder = vi.fn(() => Promise.reject(new Error('that is all')));
  ext.apis = { uploadWalkBorder } as never;
  await expect(ext.processor.uploadGCodeCore({ hasTaskId: false })).rejects.toThrow('that is all');
  const params = expect.objectContaining({ loopPrint: '0', operate: 'upload' });
  expect(uploadWalkBorder).toHaveBeenCalledWith({ data: { gcode: 'G0' }, params });
});

test('a frame that replaces another one does not go round and round either', async () => {
  const ext = createLaser(SabloMaxExt);
  ext.dataParser = { processMode: 'LASER_CYLINDER' } as never;
  const replaceWalkBorder = vi.fn(async () => ({}));
  ext.apis = { replaceWalkBorder } as never;
  Object.assign(ext.deviceInfo, { connected: true, currentStatus: 'FRAME_WORKING' });
  // Only the request counts, so a failure after the empty answer is ignored.
  await ext.replaceWalkBorder('G0').catch(() => undefined);
  expect(replaceWalkBorder).toHaveBeenCalledWith(
    expect.objectContaining({ params: { fileType: 'txt', loopPrint: 0 } }),
  );
});

// The list holds the refusal after the calibration and the one after the job was made anew. On the
// flat bed the rate plays no part, so both are undefined there.
test.each([
  ['CONVEYOR_EXTENSION', ['calibration', undefined]],
  ['LASER_PLANE', [undefined, undefined]],
])(
  'a job in %s is made anew once the conveyor has been calibrated, if it runs there',
  async (mode, refusals) => {
    const ext = createLaser(SabloMaxExt, mode === 'LASER_PLANE' ? 100 : 300);
    const { currentDeviceData } = ext.dataSource!;
    Object.assign(currentDeviceData, { mode, data: { [mode]: {} } });
    ext.deviceInfo = { ConveyorURate: 100, UsbKeyLockStatus: true, flameAlarm: true };
    const prepare = async () => {
      await ext.processing.parseData({ isWalkBorder: false });
      await ext.processing.calculateGCode();
    };
    // Gives undefined when the checks let the job pass, and otherwise the key of the refusal, so
    // that both outcomes can be compared as values.
    const refusal = () =>
      withDeviceChecks('uploadGCode')
        .run(ext, () => undefined)
        .catch(({ key }) => key);
    await prepare();
    expect(await refusal()).toBeUndefined();
    ext.deviceInfo = { ConveyorURate: 102 };
    const found = [await refusal()];
    await prepare();
    found.push(await refusal());
    expect(found).toEqual(refusals);

    // The program contains what the machine had told before.
    const { genGCode } = phone.zqm;
    // The rate becomes 103 when the request has already been put together with 102. The finished
    // program is thus outdated at once, and a conveyor job has to be refused again.
    vi.spyOn(ext.zqm, 'genGCode').mockImplementationOnce(async (request) => {
      ext.deviceInfo = { ConveyorURate: 103 };
      return { code: (await genGCode(request)).code };
    });
    await prepare();
    expect(await refusal()).toBe(refusals[0]);
  },
);

test('the time of the next job is that of its own kind of work, whatever the laser still burns', async () => {
  const ext = createLaser(SabloMaxExt);
  const design = { processMode: 'LASER_PLANE', workingType: WorkingType.BITMAP_ENGRAVING, elementsData: [] };
  // Pretends that an engraving was sent, while the design of the page is a cut. Once the new
  // program is made, the kind of work has to be that of the cut, although the machine still
  // reports the engraving as running.
  ext.programs.sent = { folder: 'task/T1/', design };
  ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' });
  expect(ext.workingType).toBe(WorkingType.BITMAP_ENGRAVING);
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.processing.calculateGCode();
  expect(ext.workingType).toBe(WorkingType.VECTOR_CUTTING);
});

test('a relief that is too deep for the material is refused until the head stands higher', async () => {
  const ext = createLaser(SabloMaxExt);
  const params = { power: 10, sliceNumber: 256, zLayers: 1, zDecline: 0.1, zAxisMove: true };
  const { canvasData, deviceData } = createDesign([{ ...outline, processingType: 'INTAGLIO', params }]);
  const mode = 'RELIEF_PROCESS';
  ext.getCanvasData = async () => canvasData as never;
  Object.assign(ext.dataSource!.currentDeviceData, { ...deviceData, mode, data: { [mode]: {} } });
  ext.deviceInfo = { UsbKeyLockStatus: true, flameAlarm: true, thickness: 3 };
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.processing.calculateGCode();
  expect(await checkUpload(ext)).toEqual({ canUpload: false, failedKey: 'headHeight' });
  // Only the thickness changes, and the program is not made anew. So the check has to compare the
  // depth with the current value each time it is asked.
  ext.deviceInfo = { thickness: 20 };
  expect(await checkUpload(ext)).toMatchObject({ canUpload: true });
});

test('an LR330 frames a conveyor design as the attachment needs it, and not as if it lay on the bed', async () => {
  const ext = createLaser(LR330Ext, 300);
  const { currentDeviceData } = ext.dataSource!;
  Object.assign(currentDeviceData, { mode: 'CONVEYOR_EXTENSION', data: { CONVEYOR_EXTENSION: {} } });
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.gcodeBuilder.walkBorderGcode();
  // This text shows that the frame was made from a job description. On the bed the LR330 gives
  // moves with arms instead, as the next test shows.
  expect(ext.processor.walkBorderGcode).toBe('program of borderManifest.json');
});

test('an LR330 frames a narrow design with arms', async () => {
  const ext = createLaser(LR330Ext);
  ext.deviceInfo = { framePower: 40 };
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.gcodeBuilder.walkBorderGcode();
  // The edge runs from 100 to 100 + 10 = 110, and the framePower of 40 appears as S40.
  expect(ext.processor.walkBorderGcode).toMatch(/G0X100.000Y100.000\nG1X110.000Y100.000S40F960000\n/);
  // The end of an arm: 10 beyond the right edge at 110, and at half the height, 100 + 40 / 2 =
  // 120.
  expect(ext.processor.walkBorderGcode).toMatch('G1X120.000Y120.000');
});

test('an LR390 frames each outline by its own length, also one of a larger job', async () => {
  const ext = createLaser(Lr390Ext);
  ext.deviceInfo = { hardwareVersion: 1, laserOffsetBlue: { x: 1, y: 2 } };
  const frame = () => phone.jobJson('borderManifest.json');
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.gcodeBuilder.walkBorderGcode();
  // The outline of the design is 2 × (10 + 40) = 100 long. The one below goes from 1,1 to 10,10
  // and back, about 25.5, and gets a lower power and the other value of M542.
  expect(frame()).toMatchObject({ head: expect.stringContaining('M542 S1'), elements: [{ power: 125 }] });

  await ext.gcodeBuilder.reGeneralWalkBorderGcode({ x: 1, y: 1, width: 9, height: 9, path: 'M1 1L10 10Z' });
  expect(frame()).toMatchObject({ head: expect.stringContaining('M542 S0'), elements: [{ power: 35 }] });
  expect(frame().head).toContain('M599 S1');
  // The offsets of the blue laser, 1 and 2, have to return with the opposite sign.
  expect(frame().params.transform).toMatchObject([{ offset: -1 }, { offset: -2 }]);
  // The job is made after the frames to show that M599, which belongs to the frame of a drawn
  // outline, does not get into its head.
  await ext.processing.calculateGCode();
  expect(phone.jobJson().head).not.toContain('M599');
});

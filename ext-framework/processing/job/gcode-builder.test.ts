/*
 * Makes programs from small designs on a fake phone and checks the files, manifests and kit calls
 * that come of it, and what the extension's `extInfo` holds afterwards. `createExt` ties the
 * builder, the layer handling and the prepared jobs to one extension object and parses the design,
 * so a test can go straight to `processGcode`. Tests that need a failure or a special answer
 * replace a function of the fake kit before that. Those on estimating, repeating or framing layers
 * run `processGcode` first, as it fills `layerOrder`.
 */
import { expect, test, vi } from 'vitest';
import { createDesign, type DesignItem, FakePlatform } from '@/gcode/job/fake-platform';
import type { ProcessTaskFiles } from '../../contract/task-manager';
import { GcodeBuilder, type ManifestOptions } from './gcode-builder';
import type { JobExt, LayerInfo } from './job-ext';
import { PreparedJobs } from './prepared-jobs';
import { SegmentedProcess } from './segmented-process';

/**
 * Replaces the three hooks without calling the inherited ones, and logs each call with its framing
 * flag, so that a test can check their order. Only `genProcessParams` also changes the job.
 */
class PlaneBuilder extends GcodeBuilder {
  readonly hooks: string[] = [];

  override genProcessParams({ isWalkBorder }: ManifestOptions = {}) {
    this.hooks.push(`params ${isWalkBorder}`);
    // X and Y both have `P1` as their original key; the second axis is a copy with another target.
    const axis = { originalKey: 'P1', targetKey: 'X', factor: 1, offset: 0 };
    this.parser.source.updateProcessParams({ transform: [axis, { ...axis, targetKey: 'Y' }] });
  }

  override genProcessElements({ isWalkBorder }: ManifestOptions = {}) {
    this.hooks.push(`elements ${isWalkBorder}`);
  }

  override generalGcodeHeadAndTail({ isWalkBorder }: ManifestOptions = {}) {
    this.hooks.push(`head ${isWalkBorder}`);
  }
}

/**
 * With an id the paths lead to the task's own folder, as `task/S1/gcode.txt`; without one they
 * lead to `task/` itself, where new programs are made. The cast hides that only the paths are
 * filled in.
 */
const task = (id: string): ProcessTaskFiles => {
  const gcodeRoot = id ? `task/${id}/` : 'task/';
  const paths = { gcodeRoot, gcodeRootPath: `/data/${gcodeRoot}`, gcode: `${gcodeRoot}gcode.txt` };
  return { id, ...paths, gcodePath: `/data/${paths.gcode}` } as ProcessTaskFiles;
};

/** An extension with a parsed job of four paths on the layers 3, 1, 3 and 2. */
function createExt({ isLayered = false, item }: { isLayered?: boolean; item?: DesignItem } = {}) {
  const phone = new FakePlatform();
  const mode = isLayered ? 'SCREEN_PRINT' : 'LASER_PLANE';
  const settings = { isProcessByLayer: isLayered, segmentedProcessing: isLayered, pathPlanning: 'custom' };
  const logger = { log() {}, info() {}, warn() {}, error() {}, debug() {} };
  let extInfo: LayerInfo = {};
  const ext = {
    id: 'LR380',
    config: { process: { walkBorder: { defaultWalkBorderParams: {} } } },
    deviceContext: { appDataPath: '/data', fileHelper: phone.fs, zqm: phone.zqm, version: '2.1' },
    appDataPath: '/data',
    fileHelper: phone.fs,
    deviceInfo: { snCode: 'S1' },
    dataSource: { canvasId: 'c1', currentDeviceData: { mode }, currentModeData: settings },
    taskManager: { tempTask: task(''), getTask: () => task('S1') },
    isInProcessing: false,
    walkBorderParams: {},
    taskDeviceInfo: {},
    showMessage: vi.fn(),
    createLogger: () => logger,
    get extInfo() {
      return extInfo;
    },
    // Merges instead of replacing: a test that sets only `currentProcessLayer` keeps the
    // `layerOrder` from before.
    set extInfo(info: LayerInfo) {
      extInfo = { ...extInfo, ...info };
    },
  };
  // The same object under a type without `readonly`, so that `dataParser` can be set once the
  // design is parsed.
  const jobExt = ext as unknown as { -readonly [K in keyof JobExt]: JobExt[K] };
  const builder = new PlaneBuilder(jobExt);
  const segmented = new SegmentedProcess(jobExt);
  const programs = new PreparedJobs(ext as never);
  // Added afterwards, because each part takes the extension in its constructor and finds the
  // others through it.
  Object.assign(ext, { gcodeBuilder: builder, segmentedProcess: segmented, programs });

  // `a` and `c` share layer 3, so four paths make three layers. The position in this list also
  // gives `x` (0, 20, 40, 60) and the power (0 to 3).
  const layers = { a: '3', b: '1', c: '3', d: '2' };
  const paths = Object.entries(layers).map(([id, layerTag], at): DesignItem => {
    return { element: { id, layerTag, x: at * 20 }, processingType: 'VECTOR_CUTTING', params: { power: at } };
  });
  const { canvasData, deviceData } = createDesign(item ? [item] : paths, settings);
  const parser = builder.preProcessGcodeData();
  parser.parse(canvasData, { ...deviceData, mode, data: { [mode]: settings } }, ['1', '2', '3']);
  jobExt.dataParser = parser;
  builder.genProcessParams();
  // Forgets the call made just above, so that the log holds only what the test itself sets off.
  builder.hooks.length = 0;
  return { phone, ext, jobExt, builder, segmented, parser };
}

test('one job gives a program with the note in front, then its framing program', async () => {
  const { phone, builder, parser } = createExt();
  expect(await builder.processGcode()).toEqual({ code: 0, gcode: 'task/gcode.txt' });
  expect(phone.jobJson().head).toContain('\n# version=2.1\n# algorithmVersion=\n');

  await builder.walkBorderGcode();
  // Nothing from the `processGcode` before is in the log: only framing calls these hooks here.
  expect(builder.hooks).toEqual(['elements true', 'params true', 'head true']);
  expect(phone.files.get('task/border.txt')).toBe('program of borderManifest.json');
  // Neither the config nor `walkBorderParams` has a value in this test, so the power and speed are
  // the builder's own defaults.
  const border = { power: 30, speed: 1200, filename: 'border.svg' };
  expect(phone.jobJson('borderManifest.json').elements).toMatchObject([border]);
  // The flag must be back to false, or the parser would take the next program for a framing, too.
  expect(parser.isWalkBorder).toBe(false);
});

test('a failed framing leaves no program of an older job and lets the job go on', async () => {
  const { phone, builder } = createExt();
  // Two old framing programs: the one in `task/` must go, as it would pass for the framing of the
  // new job. The one in `task/S1/` belongs to a finished task and stays.
  phone.files.set('task/border.txt', 'of another job').set('task/S1/border.txt', 'of that task');
  phone.zqm.genGCode = async () => ({ code: 5 });
  await builder.walkBorderGcode();
  expect(phone.files.has('task/border.txt')).toBe(false);
  expect(phone.files.has('task/S1/border.txt')).toBe(true);
});

test('framing settings of another canvas give way to those of the mode', () => {
  const { ext, builder } = createExt();
  const modeDefault = { mode: 'rect', power: 5, speed: 100 };
  ext.config.process.walkBorder.defaultWalkBorderParams = { LASER_PLANE: modeDefault };
  // The open canvas is `c1`, so settings noted for `c2` don't count and the default of
  // `LASER_PLANE` is used.
  ext.walkBorderParams = { mode: 'scan', power: 9, speed: 9, canvasId: 'c2' };
  expect(builder.getWalkBorderParams()).toEqual(modeDefault);
  ext.walkBorderParams = { mode: 'scan', power: 9, speed: 9, canvasId: 'c1' };
  expect(builder.getWalkBorderParams()).toMatchObject({ mode: 'scan', power: 9 });
});

test('the user is told of tabs that could not be made, and the job goes on', async () => {
  const { phone, ext, builder, parser } = createExt();
  const tabs = { breakPointCount: 2, breakPointDistance: 0, breakPointSize: 1, breakPointPower: 5 };
  parser.source.addBreakPointElement('a', { ...tabs, breakPointMode: 'count' });
  // Only the check of the tabs answers that it failed; all other calls succeed, so the message
  // can't come from them.
  phone.zqm.zqmHandle = async (name) => (name === 'CheckUnbreakSync' ? { Result: 'NO' } : { code: 0 });
  expect(await builder.processGcode()).toMatchObject({ code: 0 });
  expect(ext.showMessage).toHaveBeenCalledOnce();
  expect(phone.jobJson('break-point.json')).toEqual([
    { id: 'a', tabType: 'TabNum', tabNumber: 2, tabSize: 1, tabPower: 5 },
  ]);
});

test('an image keeps its transparency on the way to the job', async () => {
  const element = { id: 'p', type: 'BITMAP', extraPath: '/data/px', oWidth: 300, oHeight: 200 };
  const params = { density: 100, bitmapMode: 'Floyd', power: 10 };
  const { phone, builder } = createExt({ item: { element, processingType: 'BITMAP_ENGRAVING', params } });
  await builder.processGcode();
  // The image is split into gray and alpha, and both are resized with the same numbers so that
  // they still fit each other. Only the gray part is dithered, then the last call joins the two.
  expect(phone.kitCalls.slice(0, 5)).toEqual([
    ['bitmap_dataToGray', '/data/px', '/data/px_alpha'],
    ['bitmap_resize', '/data/px_gray', 300, 200, 100, 100],
    ['bitmap_resize', '/data/px_alpha', 300, 200, 100, 100],
    ['bitmap_calDataWithMode', 'Floyd', '/data/px_gray_resized', 100, 100, 127],
    ['bitmap_grayDataToImg', '/data/px_gray_resized_dithered', 100, 100, '/data/px_alpha_resized'],
  ]);
  expect(phone.jobFile('p.png')).toBe('pixels by bitmap_grayDataToImg');
});

test('an image whose transparency is lost is not burnt', async () => {
  const element = { id: 'p', type: 'BITMAP', extraPath: '/data/px', oWidth: 300, oHeight: 200 };
  const params = { density: 100, power: 10 };
  const { phone, builder } = createExt({ item: { element, processingType: 'BITMAP_ENGRAVING', params } });
  const { bitmap_resize: resize } = phone.zqm;
  // Only the alpha part loses its result. The gray one still goes through the saved function, so
  // the refusal can only be about the transparency.
  phone.zqm.bitmap_resize = async (path, ...sizes) => (path.endsWith('_alpha') ? '' : resize(path, ...sizes));
  await expect(builder.processGcode()).rejects.toThrow('transparency');
});

test('a layered job has a manifest and a program for every layer', async () => {
  const { phone, ext, builder } = createExt({ isLayered: true });
  const reply = await builder.processGcode();
  // Programs follow the layer order 1, 2, 3, and each is named after the first element of its
  // layer. Layer 3 holds `a` and `c`, so its name has `a`.
  const programs = ['b', 'd', 'a'].map((id) => `task/layerSegment-${id}-gcode.txt`);
  expect(reply).toEqual({ code: 0, gcode: programs });
  expect(ext.extInfo).toEqual({
    currentProcessLayer: 0,
    layerOrder: [
      { id: 'b', layer_id: 1 },
      { id: 'd', layer_id: 2 },
      { id: 'a', layer_id: 3 },
    ].map((layer) => ({ ...layer, layerTag: String(layer.layer_id) })),
  });
  const last = phone.jobJson('layerSegment-a-manifest.json');
  expect(last.elements.map(({ id }: { id: string }) => id)).toEqual(['a', 'c']);
  expect(last.head.match(/# date=/g)).toHaveLength(1);

  // An export of the same layered job gives one program for all layers.
  expect(await builder.processGcode({ isExportGcode: true })).toEqual({ code: 0, gcode: 'task/gcode.txt' });
});

test.each([
  [2, 2],
  [undefined, -1],
])('a layer that fails in the middle fails the job: code %o', async (code, expected) => {
  const { phone, builder } = createExt({ isLayered: true });
  const codes = [0, code, 0];
  phone.zqm.genGCode = async ({ outputFile }) => ({ code: codes.shift() as number, gcode: outputFile });
  const reply = await builder.processGcode();
  expect(reply?.code).toBe(expected);
  expect(reply?.gcode).toHaveLength(2);
});

test('finished layers are marked, counted in the estimate and repeated from their task', async () => {
  const { phone, ext, builder, segmented } = createExt({ isLayered: true });
  await builder.processGcode();
  // One answer per layer. The second has failed: it is noted as -1 in its layer, but left out of
  // the sum, so 120 + 300 = 420.
  const answers = [{ code: 0, time: 120 }, { code: 1 }, { code: 0, time: 300 }];
  phone.zqm.zqmHandle = async () => answers.shift();
  expect(await segmented.estimateProcessingTime({ id: 6, workingType: 2 })).toBe(420);
  expect(ext.taskDeviceInfo).toEqual({ totalTime: 420 });
  expect(ext.extInfo.layerOrder?.map(({ time }) => time)).toEqual([120, -1, 300]);

  segmented.updateLayerOrderData('PAUSE_PROCESS', 1);
  ext.extInfo = { currentProcessLayer: 1 };
  segmented.updateLayerOrderData('FINISH_PROCESS', 99);
  // Only the second layer is done, the one that `currentProcessLayer` points to. The 99 can't be a
  // place in a list of three.
  expect(ext.extInfo.layerOrder?.map(({ isDone }) => Boolean(isDone))).toEqual([false, true, false]);

  phone.files.set('task/S1/layerSegment-b-gcode.txt', 'older');
  // Some layers are still open, so the new task gets the program just made in `task/`, not the
  // older one of `S1`.
  await segmented.beforeGenTaskId(task('S1'), task('new'));
  expect(phone.files.get('task/new/layerSegment-b-gcode.txt')).toBe(
    'program of layerSegment-b-manifest.json',
  );
  // Once all layers are done, the next task is a repetition and takes the programs of the task
  // that it repeats.
  ext.extInfo = { layerOrder: ext.extInfo.layerOrder?.map((layer) => ({ ...layer, isDone: true })) };
  await segmented.beforeGenTaskId(task('S1'), task('again'));
  expect(phone.files.get('task/again/layerSegment-b-gcode.txt')).toBe('older');

  segmented.resetLayerOrder();
  expect(ext.extInfo.layerOrder?.some(({ isDone }) => isDone)).toBe(false);
});

test('a layered job that is cancelled leaves the layers of the one before, which can be repeated', async () => {
  const { ext, builder, parser } = createExt({ isLayered: true });
  await builder.processGcode();
  const { layerOrder } = ext.extInfo;
  // Aborted before the job begins, so `makeFor` refuses and the layers noted by the first job must
  // stay as they were.
  const ordered = AbortSignal.abort(new Error('cancelled'));
  await expect(parser.makeFor(ordered, () => builder.processGcode())).rejects.toThrow('cancelled');
  expect(ext.extInfo.layerOrder).toEqual(layerOrder);
  expect(await builder.processGcode()).toMatchObject({ code: 0 });
});

test('every layer can be framed on its own', async () => {
  const { phone, builder, segmented } = createExt({ isLayered: true });
  await builder.processGcode();
  await segmented.buildManyBorderManifest();
  expect(phone.jobJson('3-borderManifest.json').elements).toMatchObject([{ filename: '3-border.svg' }]);
  // Layer 3 has `a` at 0 and `c` at 40, and the frame ends at 50. `d` at 60 is on layer 2 and
  // doesn't widen it.
  expect(phone.jobFile('3-border.svg')).toContain('d="M0, 0L50, 0L50, 10L0, 10Z"');
});

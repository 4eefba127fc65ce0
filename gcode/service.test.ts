/*
 * Checks how the service orders, repeats and ends jobs, with a fake platform whose kit methods the
 * tests replace to step in at a chosen moment. Two ways lead in: generateGcode takes a finished
 * design, generateGcodeByVyx reads a saved project. Jobs of one service run one after the other
 * and share one set of files, so many tests start two at once and look at what the second finds.
 * Cancelling goes through the signal passed as ordered. Tests that replace the clock or timers
 * register the way back at once, so that it also happens after a failure.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { noteMachineTurn } from '@/common/as-saved';
import { sleep } from '@/common/timing';
import { createDesign, FakePlatform } from './job/fake-platform';
import type { ProcessElement } from './job/types';
import { GcodeGeneratorService } from './service';

/**
 * JSON.stringify would turn a Map into an empty object, so its entries are stored as a list beside
 * the name of the type.
 */
const asStored = (map: Map<string, unknown>) => ({ dataType: 'Map', value: [...map] });

const design = (id: string) =>
  createDesign([{ element: { id }, processingType: 'VECTOR_CUTTING', params: { power: 1 } }]);

test('a second job waits until the first has ended, even in failure', async () => {
  const platform = new FakePlatform();
  const service = new GcodeGeneratorService(platform);
  // Kept before the method is replaced, so that the second job can still get a real result.
  const { genGCode } = platform.zqm;
  const burnt: string[] = [];
  platform.zqm.genGCode = async (request) => {
    // The pause gives the second job time to overwrite the manifest, which it would do if it
    // didn't wait. The id is read only afterwards.
    await new Promise((resolve) => setTimeout(resolve, 5));
    burnt.push(platform.jobJson().elements[0].id);
    // The first job fails by its code, not by an exception; the second must run all the same.
    if (burnt.length === 1) return { code: 1 };
    return genGCode(request);
  };
  const outcomes = await Promise.allSettled(
    ['a', 'b'].map((id) => service.generateGcode({ deviceType: 'LR380', type: 'process', ...design(id) })),
  );
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  expect(burnt).toEqual(['a', 'b']);
  // The second job has also cleared away the first one's shape, so nothing of it is left among the
  // files.
  expect([platform.jobFile('a.svg'), platform.jobFile('b.svg')]).toEqual([undefined, expect.any(String)]);
});

// The second and third columns only complete the title. The last one names the kit method during
// which the project is saved again.
test.each([
  ['b', 'as it was saved', 'while its design is converted', 'parseVyx2CanvasData'],
  ['b', 'as it was saved', 'while its program is written', 'genGCode'],
  ['a', 'as it was before', 'for another machine, to which the user has turned,', 'genGCode'],
] as const)('shape %s is burnt, %s, of a project that is saved %s', async (burnt, _how, _when, method) => {
  const platform = new FakePlatform();
  // Writes the canvas and the project file together, as the two have to describe the same state.
  const save = (id: string, power: number) => {
    const item = { element: { id }, processingType: 'VECTOR_CUTTING', params: { power } };
    const { canvasData, deviceData } = createDesign([item]);
    const device = { data: { one: { ...deviceData, displays: asStored(deviceData.displays) } } };
    platform.projectCanvas = canvasData;
    platform.files.set('design.vyx', JSON.stringify({ canvasId: 'one', device }));
  };
  save('a', 90);
  const kit = platform.zqm as unknown as Record<string, (request: unknown) => Promise<unknown>>;
  // Fetched before the spy takes its place, so the call below reaches the kit and not the spy
  // again.
  const work = kit[method]!;
  // Steps in once only. If the service repeats the work for the newer project, that call goes
  // straight through.
  vi.spyOn(kit, method).mockImplementationOnce(async (request) => {
    if (burnt === 'a') {
      noteMachineTurn();
      // Puts some time between the turn to another machine and the save, so that the save counts
      // as the later of the two.
      await sleep(1);
    }
    save('b', 20);
    return work(request);
  });
  const service = new GcodeGeneratorService(platform);
  await service.generateGcodeByVyx('/data/design.vyx', { deviceType: 'LR380', type: 'process' });
  const { elements } = platform.jobJson();
  expect(elements).toMatchObject([{ id: burnt }]);
  // Besides the id, the power shows which save was used: 90 belongs to the first, 20 to the one
  // made in between.
  expect(JSON.stringify(elements)).toContain(`"power":${burnt === 'a' ? 90 : 20}`);
});

test('some shapes alone are burnt in the order of layers that the whole design has', async () => {
  const platform = new FakePlatform();
  const shape = (id: string, layerTag: string, processingType: string) => ({
    ...{ element: { id, layerTag }, processingType, params: { power: 1 } },
  });
  // Layers are numbered as they first appear: "marks" gets 1 through border, "cuts" gets 2. Border
  // itself isn't burnt, yet it has to count; numbered from the chosen shapes alone, outline would
  // get 1.
  const shapes = [
    shape('border', 'marks', 'VECTOR_ENGRAVING'),
    shape('outline', 'cuts', 'VECTOR_CUTTING'),
    shape('name', 'marks', 'VECTOR_ENGRAVING'),
  ];
  const { canvasData, deviceData } = createDesign(shapes, { processPath: 'layer' });
  const device = { data: { one: { ...deviceData, displays: asStored(deviceData.displays) } } };
  platform.projectCanvas = canvasData;
  platform.files.set('design.vyx', JSON.stringify({ canvasId: 'one', device }));
  await new GcodeGeneratorService(platform).generateGcodeByVyx('/data/design.vyx', {
    ...{ deviceType: 'LR380', type: 'process', elementIds: ['outline', 'name'] },
  });
  const layers = platform.jobJson().elements.map(({ id, layer_id }: ProcessElement) => [id, layer_id]);
  expect(layers).toEqual([
    ['outline', 2],
    ['name', 1],
  ]);
});

test('a job does not wait long for a phone that does not tell whether its project was saved', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const platform = new FakePlatform();
  platform.files.set('design.vyx', '{"canvasId":"one"}');
  // A promise that stays open stands for the phone that doesn't answer.
  platform.fs.calculateMd5 = () => new Promise(() => {});
  // Not awaited, because only the call to the kit matters here; the catch keeps a later failure
  // from surfacing as an unhandled rejection.
  void new GcodeGeneratorService(platform).generateGcodeByVyx('/data/design.vyx').catch(() => undefined);
  // Also lets promises settle between the timers, which the service needs to get from its wait to
  // the kit.
  await vi.advanceTimersByTimeAsync(6000);
  expect(platform.kitCalls).toContainEqual(['parseVyx2CanvasData', expect.anything()]);
});

test('what is cancelled while it waits for its turn does not hold up the next one', async () => {
  const platform = new FakePlatform();
  platform.files.set('design.vyx', '{"canvasId":"one"}');
  const order = new AbortController();
  const made = new GcodeGeneratorService(platform).generateGcodeByVyx('/data/design.vyx', {
    ordered: order.signal,
  });
  // Comes in the same turn as the call, before the job has got any further than its first wait.
  order.abort();
  // The very object of the signal is expected, so a caller can tell a cancel from a failure.
  await expect(made).rejects.toBe(order.signal.reason);
  expect(platform.kitCalls).toEqual([]);
});

test.each(['is cancelled', 'is never answered'])(
  'a program that %s is ended, and the next one made',
  async (end) => {
    const platform = new FakePlatform();
    const service = new GcodeGeneratorService(platform);
    const { genGCode } = platform.zqm;
    const order = new AbortController();
    // Does nothing until a program is being written, so ending one too early has no effect.
    let endWriting = () => {};
    platform.zqm.killGcodeGenerate = async () => endWriting();
    platform.zqm.genGCode = () =>
      new Promise((_, fail) => {
        // The kit works again only after it was told to end the program. If the service left that
        // out, the second job would meet the broken method too and would not be fulfilled.
        endWriting = () => {
          platform.zqm.genGCode = genGCode;
          fail(new Error('ended'));
        };
        // Has to follow the assignment of endWriting, since abort calls its listeners at once and
        // they may end the program right away.
        if (end === 'is cancelled') order.abort();
        else fail(new Error('no answer'));
      });
    const make = (id: string, ordered?: AbortSignal) =>
      service.generateGcode({ deviceType: 'LR380', type: 'process', ordered, ...design(id) });
    // Both are started together, so the second is already waiting when the first one breaks off.
    const outcomes = await Promise.allSettled([make('a', order.signal), make('b')]);
    expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  },
);

test('the next program waits until a slow phone has ended the cancelled one, which it writes into the same file', async () => {
  const platform = new FakePlatform();
  const service = new GcodeGeneratorService(platform);
  const order = new AbortController();
  // Has to come before the jobs start, so that the 300 seconds of the slow phone pass on the fake
  // clock.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { genGCode } = platform.zqm;
  const write = vi.fn(genGCode);
  platform.zqm.genGCode = async (request) => {
    // From here on a further program goes through the spy, which shows when the second job begins
    // to write.
    platform.zqm.genGCode = write;
    order.abort();
    await sleep(300_000);
    return genGCode(request);
  };
  const make = (id: string, ordered?: AbortSignal) =>
    service.generateGcode({ deviceType: 'LR380', type: 'process', ordered, ...design(id) });
  const ended = Promise.allSettled([make('a', order.signal), make('b')]);
  await vi.advanceTimersByTimeAsync(299_000);
  // One second before the cancelled program ends, nothing else may have been written.
  expect(write).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  // The first job counts as failed although its program did come out in the end, because it was
  // cancelled.
  expect((await ended).map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
});

test('a cancelled job makes no further picture: a large one would hold up the next for minutes', async () => {
  const platform = new FakePlatform();
  const order = new AbortController();
  const { bitmap_processGray: convert } = platform.zqm;
  platform.zqm.bitmap_processGray = (...args) => {
    // The cancel arrives during the first conversion, which is still carried out.
    order.abort(new Error('the job was cancelled'));
    return convert(...args);
  };
  const photos = ['a', 'b', 'c'].map((id, at) => ({
    element: { id, type: 'BITMAP', extraPath: '/data/photo', oWidth: 9, oHeight: 9 },
    processingType: 'BITMAP_ENGRAVING',
    params: { power: at + 1, density: 100 },
  }));
  const context = { deviceType: 'LR380', type: 'process', ordered: order.signal, ...createDesign(photos) };
  const making = new GcodeGeneratorService(platform).generateGcode(context);
  await expect(making).rejects.toThrow('the job was cancelled');
  // One call is the picture in progress; those for the other two photos must not be made.
  expect(platform.kitCalls).toHaveLength(1);
});

test('a cancel that comes later leaves what was made: it can still be framed', async () => {
  const order = new AbortController();
  const context = { deviceType: 'LR380', type: 'process', ordered: order.signal, ...design('a') };
  const { dataParser } = await new GcodeGeneratorService(new FakePlatform()).generateGcode(context);
  // The signal stays aborted from here on, so the parser must no longer heed it once its job has
  // ended.
  order.abort();
  expect(await dataParser.generateProgram({ inputDir: '', outputFile: '' })).toMatchObject({ code: 0 });
});

test('a device without a generator is refused before any file is touched', async () => {
  const platform = new FakePlatform();
  const context = { deviceType: 'PV210', type: 'all', ...design('a') };
  await expect(new GcodeGeneratorService(platform).generateGcode(context)).rejects.toThrow(
    'Unsupported deviceType: PV210',
  );
  // An earlier job's files would thus survive a request for a device that isn't supported.
  expect(platform.files.size).toBe(0);
});

test.each(['VECTOR_ENGRAVING', 'FILL_VECTOR_ENGRAVING'])(
  'a cancel is heard while a large design is still prepared: %s',
  async (processingType) => {
    const platform = new FakePlatform();
    const order = new AbortController();
    const shapes = Array.from({ length: 100 }, (_, power) => ({
      element: { id: `shape${power}`, isFill: processingType.startsWith('FILL') },
      ...{ processingType, params: { power } },
    }));
    // On a slow phone.
    let now = 0;
    // Each look at the clock adds 20 ms, so the preparation seems slow to code that measures how
    // long it has been running.
    vi.spyOn(performance, 'now').mockImplementation(() => (now += 20));
    onTestFinished(() => void vi.restoreAllMocks());
    // Runs only when the preparation hands control back to the event loop; waiting on settled
    // promises alone doesn't do that. Work without such a break would be finished before the
    // cancel is heard.
    setImmediate(() => order.abort());
    const making = new GcodeGeneratorService(platform).generateGcode({
      ...{ deviceType: 'LR380', type: 'process', ordered: order.signal },
      ...createDesign(shapes),
    });
    await expect(making).rejects.toThrow('abort');
    // The cancel has to take effect before the first file is written.
    expect([...platform.files.keys()]).toEqual([]);
  },
);

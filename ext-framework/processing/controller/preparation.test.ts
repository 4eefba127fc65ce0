/*
 * Runs the preparation of a job and its framing on a fake machine, with a builder, parser and
 * canvas that record what was asked of them. A design goes from the canvas through `parse`,
 * `params` and `program`, and `steps` shows how far it got and in which order. Tests replace
 * single functions to change the design, cancel or lose the machine in the middle of a step, and
 * then look at the parser's input, the page or the calls to the machine.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { CanvasDriver } from '@/canvas/testing/driver';
import { sleep } from '@/common/timing';
import type { JobDataParser } from '@/gcode/job/data-parser';
import { createFakeMachine, type FakeMachineOptions } from './fake-machine';

afterEach(() => {
  vi.useRealTimers();
});

/** A machine with a design on its canvas. `steps` lists the calls of its builder. */
function createJob(options: FakeMachineOptions = {}) {
  const fake = createFakeMachine(options);
  const { ext, disk } = fake;
  const steps: string[] = [];
  const parser = {
    elementsData: [],
    parse: vi.fn(() => void steps.push('parse')),
    // Runs the work at once and ignores the signal, so a cancelled order has to be noticed by the
    // code around it.
    makeFor: (_ordered: AbortSignal, make: () => Promise<unknown>) => make(),
  };
  const step = (name: string, answer?: unknown) =>
    vi.fn(async (): Promise<unknown> => {
      steps.push(name);
      return answer;
    });
  // The framing program travels by way of the disk: walkBorderGcode answers nothing and just
  // writes the file, whereas processGcode answers with a path.
  const builder = {
    preProcessGcodeData: () => parser as unknown as JobDataParser,
    genProcessParams: step('params'),
    processGcode: step('program', { code: 0, gcode: 'task/gcode.txt' }),
    walkBorderGcode: vi.fn(async () => void disk.set('/app/task/border.txt', 'a new frame')),
  };
  const canvas = {
    getCanvasData: async () => [{ id: 'a' }, { id: 'b' }],
    getSpecifiedDisplaysShotById: vi.fn(async () => ({ canvas: { toDataURL: () => 'data:png' } })),
  };
  const dataSource = {
    canvasId: 'c1',
    currentDeviceData: {
      mode: 'LASER_CYLINDER',
      data: {},
      displays: new Map([
        ['a', { processIgnore: false }],
        ['b', { processIgnore: true }],
      ]),
    },
    currentModeData: {},
    canvasManager: { canvas, currentCanvas: canvas },
  };
  // `ext` keeps the function as it is now. A test that later replaces `canvas.getCanvasData`
  // changes what `dataSource.canvasManager` sees, not this copy.
  Object.assign(ext, { gcodeBuilder: builder, dataSource, getCanvasData: canvas.getCanvasData });
  return { ...fake, steps, parser, builder, canvas, dataSource };
}

describe('a job', () => {
  it('is made from the canvas, with a picture of what is processed', async () => {
    const { ext, controller, parser, steps, canvas } = createJob();
    controller.setLightSourcePriority(true);
    await controller.parseData({ isWalkBorder: false });
    expect(await controller.calculateGCode()).toEqual({
      code: 'task/gcode.txt',
      preViewPath: '',
      processingMode: 'LASER_CYLINDER',
    });
    expect(steps).toEqual(['parse', 'params', 'program']);
    expect(parser).toMatchObject({ lightSourceWeights: { blue: 10, red: 20 } });
    // Display 'b' is marked processIgnore, so the picture shows 'a' alone.
    expect(canvas.getSpecifiedDisplaysShotById).toHaveBeenCalledWith({ displayIds: ['a'], scaleNum: 2 });
    expect(controller.canvasSnapshotImg).toBe('data:png');
    expect(ext.taskDeviceInfo.processingMode).toBe('LASER_CYLINDER');
  });

  it('that can not be parsed is not replaced by the one before it', async () => {
    const { ext, controller, parser } = createJob();
    await controller.parseData({ isWalkBorder: false });
    parser.parse.mockImplementation(() => {
      throw new Error('no settings');
    });
    await expect(controller.parseData({ isWalkBorder: false })).rejects.toThrow('no settings');
    // The parser of the first, successful call must be gone, or a later step would go on with the
    // old design.
    expect(ext.dataParser).toBeUndefined();
  });

  it('without a program fails', async () => {
    const { controller, builder } = createJob();
    builder.processGcode.mockResolvedValue({ code: 3 });
    await expect(controller.calculateGCode()).rejects.toThrow('calculateGCode error');
    expect(controller.hasCalculateGCode).toBe(false);
  });

  it('begins where the rotary attachment stands, as long as its place is known', async () => {
    const area = { key: 'LASER_CYLINDER', width: 200, height: 100, startX: 1, startY: 2 };
    const definition = { processingArea: { base: { width: 1, height: 1 }, data: [area] } };
    const centralAxis = { centralAxisPosition: 40 as number | undefined };
    const { ext, controller } = createJob({ definition, machine: { centralAxis } });
    await controller.parseData({ isWalkBorder: false });
    // The position 40 replaces startX 1 while startY stays 2. Once the position is unknown, the
    // area equals its definition again, so the replacement must not be written into the definition
    // itself.
    expect(ext.getCurrentArea('LASER_CYLINDER').current).toMatchObject({ startX: 40, startY: 2 });
    centralAxis.centralAxisPosition = undefined;
    await controller.parseData({ isWalkBorder: false });
    expect(ext.getCurrentArea('LASER_CYLINDER').current).toEqual(area);
  });

  it('waits while another machine prepares its own', async () => {
    // These are two machines with their own controllers, so the wait has to come from something
    // that both share.
    const [first, second] = [createJob(), createJob()];
    let finish!: () => void;
    first.builder.genProcessParams.mockImplementation(
      () => new Promise((resolve) => (finish = () => resolve(0))),
    );
    const preparing = first.controller.parseData({ isWalkBorder: false });
    const waiting = second.controller.parseData({ isWalkBorder: false });
    // `finish` is set once the first machine is inside genProcessParams. From here its preparation
    // is under way, and the second must not even have parsed.
    await vi.waitFor(() => expect(finish).toBeDefined());
    expect(second.steps).toEqual([]);
    finish();
    await Promise.all([preparing, waiting]);
    expect(second.steps).toEqual(['parse', 'params']);
  });
});

describe('the check before a job', () => {
  it.each([
    ['process', true],
    ['walkBoarder', false],
  ] as const)('%s prepares the design; the page opens: %s', async (kind, isVisible) => {
    const { ext, controller, parser } = createJob();
    expect(await controller.checkProcess(kind)).toEqual({ checkStatus: true, msg: '' });
    expect(parser.parse).toHaveBeenCalledOnce();
    expect(controller.canvasAvailableIdsMap.get('c1')).toEqual(['a', 'b']);
    expect(ext.reactiveData).toMatchObject({ processing: { visible: isVisible } });
  });

  it('takes the design as it was set when the job was asked for, with what was still being drawn', async () => {
    const { controller, parser, canvas, dataSource } = createJob();
    const [asked, changed] = [{ processIgnore: false }, { processIgnore: true }];
    // The settings change while the canvas is being read: another mode, new flags and one more
    // element. What existed at the start keeps its old settings, so 'a' stays at processIgnore
    // false. 'new' was unknown then and comes with its current flag, true.
    canvas.getCanvasData = async () => {
      const displays = new Map(['a', 'b', 'new'].map((id) => [id, changed]));
      dataSource.currentDeviceData = { mode: 'LASER_PLANE', data: {}, displays };
      return [{ id: 'a' }, { id: 'new' }];
    };
    await controller.checkProcess('process');
    const [, settings] = parser.parse.mock.calls[0] as unknown[];
    expect(settings).toMatchObject({ mode: 'LASER_CYLINDER' });
    const { displays } = settings as typeof dataSource.currentDeviceData;
    expect([displays.get('a'), displays.get('new')]).toEqual([asked, changed]);
  });

  it('keeps a line whole that comes back to one of its own points', async () => {
    const { controller, parser, canvas } = createJob();
    const driver = new CanvasDriver();
    // The first and last points coincide, but isClosePath is false. The path must keep the final
    // L0,0 and end without a closing Z.
    const points = [
      { x: 0, y: 0 },
      { x: 9, y: 0 },
      { x: 9, y: 9 },
      { x: 0, y: 0 },
    ];
    driver.load([{ type: 'PEN', x: 0, y: 0, isClosePath: false, points, controlPoints: {} }]);
    canvas.getCanvasData = driver.canvas.getCanvasData as unknown as typeof canvas.getCanvasData;
    await controller.checkProcess('process');
    const [elements] = parser.parse.mock.calls[0] as unknown[];
    expect(elements).toMatchObject([{ path: 'M0,0L9,0L9,9L0,0' }]);
    driver.destroy();
  });

  it('uses what is measured and drawn meanwhile, but nothing of another canvas with the same template', async () => {
    const { controller, parser, canvas, dataSource } = createJob();
    const open = (canvasId: string, focalLen: number, ...ids: string[]) => {
      const displays = new Map(ids.map((id) => [id, { processIgnore: false }]));
      const currentDeviceData = { mode: 'LASER_CYLINDER', data: { LASER_CYLINDER: { focalLen } }, displays };
      Object.assign(dataSource, { canvasId, currentDeviceData });
    };
    // Both rounds begin on c1 with focal length 3, and the reading ends on c1 or c2 with 8. On the
    // same canvas the measured 8 and the new 'part' are used. After the switch to c2 neither may
    // leak in, so 3 and 'tag' remain, even though 'tag' exists on both.
    for (const canvasId of ['c1', 'c2']) {
      open('c1', 3, 'tag');
      canvas.getCanvasData = async () => {
        open(canvasId, 8, 'tag', 'part');
        return [{ id: 'part', rootComponentId: 'tag' }];
      };
      await controller.checkProcess('process');
    }
    const used = parser.parse.mock.calls.map((call: unknown[]) => {
      const { data, displays } = call[1] as { data: object; displays: Map<string, object> };
      return [data, [...displays.keys()].sort()];
    });
    expect(used).toEqual([
      [{ LASER_CYLINDER: { focalLen: 8 } }, ['part', 'tag']],
      [{ LASER_CYLINDER: { focalLen: 3 } }, ['tag']],
    ]);
  });

  it('tells when there is no machine or no answer', async () => {
    vi.useFakeTimers();
    const { ext, controller } = createJob();
    // The parsing hangs, so the check has to give up by itself within 120 seconds.
    ext.parseData = () => new Promise(() => undefined);
    const checking = controller.checkProcess('process');
    await vi.advanceTimersByTimeAsync(120_000);
    expect(await checking).toEqual({ checkStatus: false, msg: '' });
    // parseData still hangs and the clock stands still, so this answer must come from a look at
    // the connection before any parsing.
    ext.connected = false;
    const msg = 'device.status.please_connect_device';
    expect(await controller.checkProcess('process')).toEqual({ checkStatus: false, msg });
  });

  // None of these actions opens the page by itself, so an open page at the end comes from the late
  // check.
  it.each<[string, boolean, (job: ReturnType<typeof createJob>) => unknown]>([
    ['nothing', true, () => {}],
    ['another check', false, ({ controller }) => controller.checkProcess('walkBoarder')],
    ['another job', false, ({ controller }) => controller.parseData({ isWalkBorder: false, canvasData: [] })],
    ['another design', false, ({ dataSource }) => Object.assign(dataSource, { canvasId: 'c2' })],
  ])(
    'that took too long still opens the job later, unless something else was begun: %s meanwhile, opened: %s',
    async (_, isOpened, meanwhile) => {
      vi.useFakeTimers();
      const job = createJob();
      const { ext, controller, canvas } = job;
      const { getCanvasData } = canvas;
      // The canvas needs 130 seconds. The check has reported failure by 125, and the reading ends
      // during the last advance, when it is decided whether opening the page is still wanted.
      canvas.getCanvasData = () => sleep(130_000).then(getCanvasData);
      const checking = controller.checkProcess('process');
      await vi.advanceTimersByTimeAsync(125_000);
      expect((await checking).checkStatus).toBe(false);
      // Put back so that the other check or job does not wait for the slow canvas itself.
      canvas.getCanvasData = getCanvasData;
      await meanwhile(job);
      await vi.advanceTimersByTimeAsync(10_000);
      expect(ext.reactiveData).toMatchObject({ processing: { visible: isOpened } });
    },
  );

  it('fails when the machine refuses the job', async () => {
    const { ext, controller } = createJob();
    // The refusal is a plain object, not an Error, and still has to become a failed check instead
    // of a rejection.
    ext.intoProcessing = () => Promise.reject({ code: -1, key: 'flammability' });
    expect(await controller.checkProcess('process')).toEqual({ checkStatus: false, msg: '' });
  });

  // Undefined and an empty string count as missing, but 0 is a real value that a plain test for
  // falsiness would refuse. A model without the need passes even with nothing set.
  it.each([
    [true, undefined, 'device.process.focal_length_is_empty'],
    [true, '', 'device.process.focal_length_is_empty'],
    [true, 0, ''],
    [false, undefined, ''],
  ])('of a model that needs it: %s, with the focal length %s', async (needsFocalLength, focalLen, msg) => {
    const { controller, dataSource } = createJob({ definition: { needsFocalLength } });
    dataSource.currentModeData = { focalLen };
    expect(await controller.checkDeviceLength()).toEqual({ checkStatus: !msg, msg });
  });
});

describe('framing', () => {
  async function createParsedJob(options?: FakeMachineOptions) {
    const job = createJob(options);
    await job.controller.parseData({ isWalkBorder: true });
    return job;
  }

  it('stops a running frame and starts the one of the job', async () => {
    const { ext, controller, report } = await createParsedJob();
    report('FRAME_WORKING');
    expect(controller.isFrameMode.value).toBe(true);
    await controller.walkBorder();
    expect(ext.stopWalkBorder).toHaveBeenCalledOnce();
    // The machine gets the program's text as read from border.txt, not the path of the file.
    expect(ext.startWalkBorder).toHaveBeenCalledWith('a new frame');
  });

  it('does not start without a program', async () => {
    const { ext, controller, builder, disk } = await createParsedJob();
    // Three forms of a missing program follow: no file written, a file with nothing but a line
    // break, and that same file passed by its path without the builder.
    builder.walkBorderGcode.mockImplementation(async () => undefined);
    await expect(controller.walkBorder()).rejects.toThrow('no framing program');
    disk.set('/app/task/border.txt', '\n');
    await expect(controller.walkBorder()).rejects.toThrow('no framing program');
    await expect(controller.startWalkBorder('/app/task/border.txt')).rejects.toThrow('no framing program');
    expect(ext.startWalkBorder).not.toHaveBeenCalled();
  });

  it.each(['stopWalkBorder', 'cancelProcess'] as const)(
    'that is cancelled while it is prepared does not start: %s',
    async (cancel) => {
      const { ext, controller, builder, disk } = await createParsedJob();
      // The program is on the disk before the cancel, so the rejection can't stem from a missing
      // file.
      builder.walkBorderGcode.mockImplementation(async () => {
        disk.set('/app/task/border.txt', 'a frame');
        await controller[cancel]();
      });
      await expect(controller.walkBorder()).rejects.toThrow('was cancelled');
      expect(ext.startWalkBorder).not.toHaveBeenCalled();
    },
  );

  it('that is stopped while its program is sent is stopped again', async () => {
    const { ext, controller } = await createParsedJob();
    // The stop comes while the program is still being sent, so the machine could begin the frame
    // after it. A second stop once the sending is over prevents that, hence two calls.
    vi.mocked(ext.startWalkBorder).mockImplementation(() => controller.stopWalkBorder());
    await expect(controller.walkBorder()).rejects.toThrow('was cancelled');
    expect(ext.stopWalkBorder).toHaveBeenCalledTimes(2);
  });

  it('fails when the machine is lost', async () => {
    const { ext, controller } = await createParsedJob();
    // The request itself succeeds, and the disconnect event during it has to turn the result into
    // a failure.
    vi.mocked(ext.startWalkBorder).mockImplementation(async () => void ext.emit('disconnect'));
    await expect(controller.walkBorder()).rejects.toThrow('disConnect');
  });

  it('keeps its dialog until the machine has stopped', async () => {
    vi.useFakeTimers();
    const changeWalkBorderModal = vi.fn();
    const { ext, controller } = createJob({ machine: { changeWalkBorderModal } });
    // The machine needs 5 seconds, but the caller gives up after 3. The dialog must outlast that
    // timeout and close at 5, since the frame may still be running in between.
    vi.mocked(ext.stopWalkBorder).mockImplementation(
      () => new Promise((resolve) => setTimeout(resolve, 5000)),
    );
    const stopping = expect(controller.stopWalkBorder()).rejects.toThrow('Timed out');
    await vi.advanceTimersByTimeAsync(3000);
    await stopping;
    expect(changeWalkBorderModal).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(2000);
    expect(changeWalkBorderModal).toHaveBeenCalledWith(false);
  });
});

/*
 * Checks that a stop or cancel holds at whatever moment it comes: between two requests, while the
 * printer is asleep, silent or slow, or while the link is down. The broad tests wrap the requests
 * of the app, repeat a run with the stop one or more requests later each time, and list acting
 * orders that follow it. The others replace single requests or handlers of the printer to create
 * one awkward moment. All use one simulated machine, so changed times and handlers are put back
 * when a test has finished.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { Ext } from '@/exts/PV220';
import type { StartAck } from '@/exts/PV220/calibration/resumable-calibration';
import { after, startTestPrinter } from './test-printer';

const { machine, connect } = await startTestPrinter({ job: 1000 });

type Request = (request?: DeviceRequest) => Promise<unknown>;

const openDoors = { plate: 1, frontDoorOpen: true, rearDoorOpen: true };
const works: Record<
  string,
  { switches: object; result: string; start(ext: Ext): Promise<StartAck>; stop(ext: Ext): unknown }
> = {
  'the charts of two heads': {
    switches: openDoors,
    result: 'ext:printCali:result',
    start: ({ printCali }) => printCali.start(),
    stop: ({ printCali }) => printCali.cancel(),
  },
  'the first pattern': {
    switches: openDoors,
    result: 'ext:inkGuide:result',
    start: ({ inkGuide }) => inkGuide.startNeedleBreak(),
    stop: ({ inkGuide }) => inkGuide.invalidate(),
  },
};

/** Calls the stop at one request after the other, and lists the orders by which the printer still acts after it. */
function stopAtRequest(ext: Ext, stop: () => unknown) {
  // Whether a request makes the printer act is either fixed or depends on its content, hence the
  // function below.
  const acting = new Map(ext.networkProtocols!.map(({ name, does }) => [name, does]));
  const apis = ext.apis as unknown as Record<string, Request>;
  const late: string[] = [];
  // Requests left until the stop. Each request lowers it by one, and the stop comes when it
  // reaches 0: with 3, at the third request. Once it is negative, acting requests are listed as
  // late.
  let left = 0;
  for (const [name, send] of Object.entries({ ...apis })) {
    apis[name] = (request = {}) => {
      const does = acting.get(name);
      if (left < 0 && (typeof does === 'function' ? does(request) : does)) late.push(name);
      // Queued as a microtask, so that the request is handed over first and the stop comes while
      // its answer is still open.
      if (--left === 0) queueMicrotask(() => void stop());
      return send(request);
    };
  }
  return {
    late,
    /** Repeats the run with a later stop each time, until it has fewer requests than that. */
    async forEach(run: (step: number) => Promise<unknown>, by = 1): Promise<void> {
      // A count still above 0 after a run means that the run ended before its stop was due, so
      // every later step would be the same. With 6 requests and steps of 4, the runs at 1 and 5
      // are stopped, and the one at 9 goes through and ends the loop.
      for (let step = 1; left <= 0; step += by) {
        left = step;
        await run(step);
      }
    },
  };
}

/**
 * Both sides have to be idle: the printer may still move when the app has finished, and the other
 * way round.
 */
const comesToRest = (ext: Ext) =>
  vi.waitFor(() => expect([machine.ways.phase?.(), ext.runs.isUnderWay()]).toEqual(['idle', false]));

test.each(Object.entries(works))(
  'after its cancel nothing is ordered for %s, at whatever request the cancel comes',
  async (_, { switches, result, start, stop }) => {
    const { ext, next } = await connect(switches);
    const { late, forEach } = stopAtRequest(ext, () => stop(ext));
    await forEach(async (step) => {
      const ended = next(result);
      const { accepted } = await start(ext);
      // A start that is not accepted need not bring a result. The catch keeps a later failure of
      // that wait from counting as an unhandled rejection.
      if (accepted) await ended;
      else ended.catch(() => undefined);
      await comesToRest(ext);
      // The step is on both sides only so that a failure shows at which request the stop came.
      expect({ step, late }).toEqual({ step, late: [] });
    });
  },
);

// The number is the distance between the requests at which the stop is tried: the scan is stopped
// at every fourth one, the others at each.
test.each<[string, number, (ext: Ext) => Promise<unknown>]>([
  // Only a browser shows the picture of a scan that was not stopped.
  ['a scan', 4, (ext) => ext.setBackgroundImg().catch(() => undefined)],
  ['a cleaning', 1, (ext) => ext.cleanPrintHead({ action: 'standard', head: 0 })],
  ['a waking of heads', 1, (ext) => ext.wakePrintHead({ head: 0 })],
  ['a move aside', 1, (ext) => ext.initCalibration.parkPrintHead()],
])('after a stop of the head nothing is ordered for %s, at whatever request', async (...row) => {
  const [, by, start] = row;
  const { ext } = await connect(openDoors);
  const answers: unknown[] = [];
  const { late, forEach } = stopAtRequest(ext, async () => answers.push(await ext.deviceCtrlStopMove()));
  await forEach(async (step) => {
    await start(ext);
    await comesToRest(ext);
    expect({ step, late }).toEqual({ step, late: [] });
  }, by);
  // Without this the test would also pass if a run ended before any stop came. At least three
  // stops must have been made and answered.
  expect(answers.length).toBeGreaterThan(2);
  expect(answers).toEqual(answers.map(() => ({ success: true })));
});

test('a cleaning that is stopped while the printer wakes up for it does not begin', async () => {
  const { ext } = await connect({ asleep: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Sleep'));
  // Not awaited, so that the stop comes while the cleaning is still waiting for the printer to
  // wake up.
  const cleaned = ext.cleanPrintHead({ action: 'standard', head: 0 });
  await ext.deviceCtrlStopMove();
  expect(await cleaned).toMatchObject({ success: false });
});

test('a scan that is still being checked does not begin when the user leaves the printer', async () => {
  const { ext } = await connect({ plate: 1 });
  const { late, forEach } = stopAtRequest(ext, () => ext.endFrameAndRuns());
  await forEach(async (step) => {
    await ext.setBackgroundImg().catch(() => undefined);
    await comesToRest(ext);
    expect({ step, late }).toEqual({ step, late: [] });
  }, 4);
});

test('a move that is still being checked does not begin when its user leaves the printer', async () => {
  const { ext } = await connect();
  const moved = ext.deviceCtrlHomeAll();
  await ext.endFrameAndRuns();
  expect(await moved).toEqual({ success: false });
});

test('a stop that a busy printer has lost is sent again', async () => {
  const { ext } = await connect();
  // A move of 60 s can't end by itself during the test, so an idle printer at the end is the work
  // of the stop.
  machine.times.headMove = 60_000;
  onTestFinished(() => void delete machine.times.headMove);
  void ext.deviceCtrlHomeAll();
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('motion'));
  machine.setSwitches({ silent: true });
  // Sent while the printer is silent, and awaited only after it answers again: the promise has to
  // stay open over the two seconds between.
  const stopped = ext.deviceCtrlStopMove();
  await after(2000);
  machine.setSwitches({ silent: false });
  expect(await stopped).toEqual({ success: true });
  expect(machine.ways.phase?.()).toBe('idle');
});

test.each<[string, (ext: Ext) => unknown]>([
  ['its user leaves the printer', (ext) => ext.endFrameAndRuns()],
  [
    'the printer is opened',
    (ext) => {
      // Closed first, so that there is a change to open whatever the state was before.
      for (const lid of [false, true]) ext.updateDeviceInfo({ lid });
    },
  ],
])('a head that a finger keeps moving stops when %s', async (_, happen) => {
  const { ext } = await connect();
  machine.times.headMove = 60_000;
  onTestFinished(() => void delete machine.times.headMove);
  expect(await ext.deviceCtrlStartMove({ axis: 'y', dir: 1 })).toEqual({ success: true });
  expect(machine.ways.phase?.()).toBe('motion');
  const said = vi.spyOn(ext, 'showMessage');
  // The first stop fails. The user has to be told once, and the app must not forget that the head
  // is moving: the same event has to stop it when the request works again.
  const refused = vi.spyOn(ext.apis!, 'stopMotion').mockRejectedValue({ code: 503 });
  await happen(ext);
  await vi.waitFor(() =>
    expect(said.mock.calls).toMatchObject([[{ key: 'device.pv220.motion_not_stopped' }]]),
  );
  refused.mockRestore();
  await happen(ext);
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
});

test.each<[string, (ext: Ext) => unknown, (ext: Ext) => unknown]>([
  [
    'the lifted finger',
    (ext) => ext.deviceCtrlStartMove({ axis: 'y', dir: 1 }),
    (ext) => ext.deviceCtrlStopMove(),
  ],
  [
    'a user who has left it',
    (ext) => ext.cleanPrintHead({ action: 'standard', head: 0 }),
    (ext) => ext.endFrameAndRuns(),
  ],
  [
    'the end of a calibration',
    (ext) => ext.nozzleInspection({ head: 0, plate: 'big' }),
    (ext) => ext.cancelNozzleInspection(),
  ],
])('a head that a slow printer moves only after %s is stopped again', async (_, start, stop) => {
  const { ext } = await connect();
  // The move would last an hour, so only a stop can bring the printer to rest in time.
  machine.times.headMove = 3_600_000;
  const calls = machine.ways.calls!.new!;
  const path = 'POST /project/control/absolute-move';
  const { [path]: move } = calls;
  onTestFinished(() => {
    delete machine.times.headMove;
    calls[path] = move!;
  });
  const ordered = new Promise<() => void>((resolve) => {
    // The printer accepts the move at once but holds it back until begin is called. Only the first
    // one can be released, as a promise resolves once; later ones are answered and dropped.
    calls[path] = (...request) => {
      resolve(() => void move!(...request));
      return {};
    };
  });
  start(ext);
  const begin = await ordered;
  await after(100);
  await stop(ext);
  await after(2000);
  // The move begins two seconds after the stop was answered, so that stop can't have ended it. The
  // app has to notice the motion and stop it again.
  begin();
  expect(machine.ways.phase?.()).toBe('motion');
  await comesToRest(ext);
});

test('a calibration that is cancelled while its start gets lost is not started again', async () => {
  const { ext, next } = await connect(openDoors);
  // The cancel comes while the start is under way, and the start then fails as if its answer were
  // lost. One call in all shows that the failure did not lead to another try.
  const start = vi.spyOn(ext.apis!, 'startCalibration').mockImplementation(async () => {
    ext.printCali.cancel();
    throw new Error('timeout');
  });
  const ended = next('ext:printCali:result');
  await ext.printCali.start();
  expect(await ended).toMatchObject({ code: 'CANCELLED' });
  expect(start).toHaveBeenCalledOnce();
});

test.each<[string, (ext: Ext) => Promise<unknown>, (ext: Ext) => unknown]>([
  ['guide', ({ inkGuide }) => inkGuide.parkPrintHead(), ({ inkGuide }) => inkGuide.invalidate()],
  ['calibration', (ext) => ext.initCalibration.parkPrintHead(), (ext) => ext.initCalibration.reset()],
])('a head that moves aside for the %s stops when that is cancelled', async (_, park, cancel) => {
  const { ext } = await connect(openDoors);
  const stop = vi.spyOn(ext.apis!, 'stopMotion');
  // Cancels as soon as the move is ordered and never answers, so the parking has to end through
  // the cancel and not through the move.
  vi.spyOn(ext.apis!, 'motionAbsoluteMove').mockImplementation(() => {
    cancel(ext);
    return new Promise(() => {});
  });
  await park(ext);
  expect(stop).toHaveBeenCalledOnce();
});

test.each([
  ['stops the head', false, 'idle'],
  ["does not hold another phone's print", true, 'workplay'],
])('once the link is back, a stop that was lost with it %s', async (_, otherPhonePrints, phase) => {
  const { ext, pullCable, join } = await connect();
  const { times } = machine;
  const { job } = times;
  // The phone's own move takes 1 ms if another phone is to print, so that it is out of the way,
  // and otherwise 60 s, so that the head still moves when the link is back. A job of 20 s outlasts
  // the wait of two seconds below.
  Object.assign(times, { job: 20_000, headMove: otherPhonePrints ? 1 : 60_000 });
  onTestFinished(() => void Object.assign(times, { job, headMove: undefined }));
  await ext.deviceCtrlStartMove({ axis: 'x', dir: 1 });
  pullCable();
  expect(await ext.deviceCtrlStopMove()).toMatchObject({ success: false });
  machine.setSwitches({ otherPhonePrints } as object);
  // The printer must be in this phase before the phone joins, or the repeated stop would not meet
  // the print or the move it is tested with.
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe(otherPhonePrints ? 'workplay' : 'motion'));
  await join();
  await after(2000);
  expect(machine.ways.phase?.()).toBe(phase);
  machine.setSwitches({ otherPhonePrints: false } as object);
  await comesToRest(ext);
});

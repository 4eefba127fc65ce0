/*
 * Runs the UV printer extension against a simulated printer that refuses, ignores, delays or
 * leaves unanswered the orders to pause, cancel, cool or finish. A test brings a print or a
 * calibration to a known step, swaps handlers in the shared table `calls` or mocks the extension's
 * own requests, and then gives the order. It compares what the extension shows or reports with
 * what the printer really does, read through `states()` or the machine's phase. One printer serves
 * the whole file and the table outlives a test, so the tests that swap handlers put the old ones
 * back, mostly before they check that the printer stops in the end.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { withCalibrationMode } from '@/exts/PV220/calibration/calibration-mode';
import { withMeasureMode } from '@/exts/PV220/calibration/measure-mode';
import type { UvPrinterExt } from '@/exts/PV220/device/uv-printer-ext';
import { UvSku } from '@/exts/PV220/model/hardware';
import { DeviceOperationCancelledError } from '@/exts/PV220/motion/cancellation';
import { leaveLan } from '../join-extension';
import { type MachineCalls, MachineRefusal, type MachineRequest } from '../request';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 600_000 });
const { connectPrepared, states } = preparePrints(printer);
/**
 * The live table of the printer's handlers, keyed by method and path. Assigning to a key changes
 * how the next request to that path is answered, so a test has to keep the old function if it
 * wants the order carried out later.
 */
const calls = printer.machine.ways.calls!.new!;

const pause = ({ processManager }: UvPrinterExt) => processManager.pause();
const cancel = ({ processManager }: UvPrinterExt) => processManager.cancel();

test.each([
  ['PRINTING', 'POST /project/device/control', pause, ['PAUSED']],
  ['PRINTING', 'POST /project/task/cancel', cancel, []],
  ['PAUSED', 'POST /project/task/cancel', cancel, []],
])(
  'a printer that is %s, confirms %s and ignores it does not count as stopped, even if it does not report',
  async (status, path, command, left) => {
    const { ext, state } = await connectPrepared();
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
    if (status === 'PAUSED') await pause(ext);
    const stage = status === 'PAUSED' ? 'PAUSE_PROCESS' : 'START_PROCESS';
    await vi.waitFor(() => expect(state().stage).toBe(stage));
    const { [path]: carryOut } = calls;
    const { isMachineSilent } = ext.processManager;
    for (const refusesQuestions of [false, true]) {
      // Holds one set of switches for the first order only. A repeated order pops `undefined`,
      // which spreads to an empty object, so it is confirmed without changing the switches again.
      // In the second round the printer therefore confirms the order and from then on refuses to
      // be asked about its state.
      const answers = [{ refusesQuestions }];
      calls[path] = () => {
        printer.machine.setSwitches({ ...answers.pop() });
        return {};
      };
      await expect(command(ext)).rejects.toThrow('it may still start or go on');
      printer.machine.setSwitches({ refusesQuestions: false });
      // The second round makes the printer refuse questions, so the extension may take it for
      // silent. Waiting until it no longer does keeps that from spilling over into the comparison
      // below and into the next round.
      await vi.waitFor(() => expect(isMachineSilent.value).toBe(false));
      // Checks both sides: the printer still has its one print in the old status, and the
      // extension still shows the old stage instead of the one that was ordered.
      expect([await states(), state().stage]).toEqual([[status], stage]);
    }
    calls[path] = carryOut!;
    // The same command has to work after two failed attempts, so a failure must not leave the
    // extension unable to order again. A pause leaves one paused print, a cancel leaves an empty
    // queue.
    await command(ext);
    expect(await states()).toEqual(left);
  },
);

test.each([
  ['WorkPlay', 'POST /project/device/control', 200, pause, ['PAUSED']],
  ['WorkPlay', 'POST /project/task/cancel', 404, cancel, []],
  ['Idle', 'POST /project/task/cancel', 404, cancel, []],
])(
  'a printer that knows of no print between two steps (%s), and answers %s with %i, stops in the end',
  async (mode, path, code, command, left) => {
    const { ext, state } = await connectPrepared();
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
    const before = { ...calls };
    // Puts back the handlers by copying the old entries over the new ones. This suffices only for
    // keys that were in the table before: `Object.assign` removes nothing, so a handler under a
    // new key would stay.
    const restore = () => void Object.assign(calls, before);
    onTestFinished(restore);
    const tellMode = () =>
      ext.deviceMqttMsgParsing({ url: '/v1/platform/device/state', data: { mode, taskId: '' } });
    Object.assign(calls, {
      'GET /project/task/list': () => ({ print_tasks: [], history_tasks: [] }),
      'POST /platform/device/state/sync': () => ({}),
      // Neither answer touches the print. With 200 the order is confirmed and dropped, with 404 it
      // is refused as if there were no such print, while the real print still runs in the
      // simulated machine.
      [path]: () => (code === 200 ? {} : Promise.reject(new MachineRefusal(code, 'no such task'))),
    });
    tellMode();
    // The command starts while the printer denies having a print, and the true handlers return
    // after 4 seconds. To reach the expected queue, the extension must not settle for the empty
    // list or the first answer, but has to see to the order once the printer knows its print
    // again.
    await Promise.all([command(ext), after(4000).then(restore)]);
    await vi.waitFor(async () => expect(await states()).toEqual(left));
  },
);

test('the next print stays shown when the one that was cancelled during a rest ends only after it was ordered', async () => {
  const { ext, state } = await connectPrepared();
  const { taskId: cancelled } = await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const before = { ...calls };
  const goOn = () => void Object.assign(calls, before);
  onTestFinished(goOn);
  const path = 'GET /project/task/list';
  const tellMode = (mode: string) =>
    ext.deviceMqttMsgParsing({ url: '/v1/platform/device/state', data: { mode, taskId: '' } });
  Object.assign(calls, {
    // Hides just the cancelled print from the real list, so that the one ordered next remains
    // visible. It calls the handler kept in `before`, since `calls[path]` is by now this very
    // function and would call itself without end.
    [path]: (...request: Parameters<MachineCalls[string]>) => {
      const { print_tasks: tasks } = before[path]!(...request) as { print_tasks: { id: string }[] };
      return { print_tasks: tasks.filter(({ id }) => id !== cancelled), history_tasks: [] };
    },
    'POST /platform/device/state/sync': () => ({}),
    'POST /project/task/cancel': () => Promise.reject(new MachineRefusal(404, 'no such task')),
  });
  tellMode('Idle');
  // This cancel has to resolve although the printer answers 404, because the print is neither
  // listed nor reported. The first print in fact still runs, and comes to light again at `goOn()`,
  // after the second has been ordered.
  await ext.processManager.cancel();
  const { taskId } = await ext.processManager.startTask();
  goOn();
  tellMode('WorkPlay');
  // The old print is in the queue again and the printer reports that it works. The stage must
  // belong to the new `taskId` all the same, and not to the print that was cancelled.
  await vi.waitFor(() =>
    expect(state()).toMatchObject({ stage: 'START_PROCESS', taskId, isLocalTask: true }),
  );
  await ext.processManager.cancel();
  // An empty queue means that the first print is gone too, although the last cancel names no
  // print.
  expect(await states()).toEqual([]);
});

test.each([
  ['says nothing of its queue', {}],
  ['lists the print without its id', { print_tasks: [{ id: null, status: 'PRINTING', index: 0 }] }],
])('a print is shown as going on when the printer refuses its cancel and %s', async (_, queue) => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const [list, end] = ['GET /project/task/list', 'POST /project/task/cancel'] as const;
  const { [list]: tell, [end]: carryOut } = calls;
  const restore = () => Object.assign(calls, { [list]: tell, [end]: carryOut });
  onTestFinished(() => void restore());
  // The refusal says nothing about whether the print still exists, and neither form of the queue
  // can settle it: one has no list at all, the other an entry that can't be matched by its id. The
  // extension then has to go on showing the print.
  Object.assign(calls, { [list]: () => queue, [end]: () => Promise.reject(new MachineRefusal(500, 'busy')) });
  await expect(cancel(ext)).rejects.toBeDefined();
  restore();
  expect([await states(), state().stage]).toEqual([['PRINTING'], 'START_PROCESS']);
});

test("another phone's print is cancelled, though the printer says nothing of its queue", async () => {
  const path = 'GET /project/task/list';
  const { [path]: tell } = calls;
  const restore = () => Object.assign(calls, { [path]: tell });
  onTestFinished(() => void restore());
  calls[path] = () => ({});
  const { ext } = await connectPrepared();
  // Registered before the switch is turned on, so that the other phone's print is switched off
  // again even if a later expectation fails.
  onTestFinished(() => printer.turn({ otherPhonePrints: false }));
  printer.turn({ otherPhonePrints: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  // The print was not started by this extension, so its id comes from what the printer reported,
  // and the cancel names it explicitly.
  await ext.processManager.tasks.cancel(ext.deviceInfo.taskId!);
  restore();
  expect(await states()).toEqual([]);
});

test('a cancel that a lost link cuts off is not reported as done, though the printer has just sent a report', async () => {
  const { ext, state, pullCable } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  // Counts the reports before the cancel. Only a higher number later proves that a report came in
  // while the cancel was under way.
  const { reports } = ext.modeWatch;
  onTestFinished(() => printer.turn({ answerDelay: 0, lidOpen: false }));
  printer.turn({ answerDelay: 60_000 });
  // Not awaited, since the answer is held back for a minute. Opening the lid then makes the
  // printer report, and the link is cut only once that report has arrived. A cancel that took any
  // fresh report for its confirmation would resolve here instead of rejecting.
  const cancelled = cancel(ext);
  printer.turn({ lidOpen: true });
  await vi.waitFor(() => expect(ext.modeWatch.reports).toBeGreaterThan(reports));
  pullCable();
  await expect(cancelled).rejects.toBeDefined();
  expect(state().stage).toBe('DISCONNECT');
});

test("when only the cloud reaches a silent printer, the cloud's stored reports do not count as new", async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const { machine, turn } = printer;
  leaveLan(ext, machine);
  // Read once, before the printer falls silent. The mock below hands out this same record at every
  // request, as a cloud would that only repeats what it has stored. If such a repeat counted as a
  // sign of life, `isMachineSilent` would turn false within the 10 seconds.
  const record = { attribute: machine.ways.lastReports!() };
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementation(async () => ext.takeAllDeviceInfo(record));
  turn({ silent: true });
  await expect(ext.processManager.cancel()).rejects.toThrow('it may still start or go on');
  await after(10_000);
  expect(ext.processManager.isMachineSilent.value).toBe(true);
});

test('a pause goes through the cloud soon when the LAN keeps silent', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  leaveLan(ext, printer.machine, { bringsReplies: true });
  // Makes the extension believe that the LAN still works. Without this it could choose the cloud
  // at once, and the test would not show that it gives up waiting for a LAN that keeps silent.
  Object.assign(ext.connector!, { isLocalConnected: true });
  // Replaces the local requests with promises that never settle, so the pause can succeed only by
  // another road. A wait without a time limit would hang here, and a long one would break the
  // limit of 6 seconds below.
  for (const name of Object.keys(ext.apis!)) Object.assign(ext.apis!, { [name]: keepSilent });
  const start = Date.now();
  await pause(ext);
  expect(Date.now() - start).toBeLessThan(6000);
  expect(await states()).toEqual(['PAUSED']);
});

test('a print goes on though its pause also comes late through the cloud', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  leaveLan(ext, printer.machine);
  const connector = ext.connector!;
  const { requestByCloud } = connector;
  // Delays what goes through the cloud by 3 seconds before it is delivered, while the LAN below
  // carries out the order at once and only answers 1.5 seconds later. A second copy of the pause,
  // sent meanwhile through the cloud, thus arrives after the first was confirmed, when the user
  // may already have tapped "go on".
  connector.requestByCloud = (...request) => after(3000).then(() => requestByCloud!(...request)) as never;
  Object.assign(connector, { isLocalConnected: true });
  const { processingControl } = ext.apis!;
  vi.spyOn(ext.apis!, 'processingControl').mockImplementation(async (request) => {
    const answer = await processingControl(request);
    await after(1500);
    return answer as never;
  });
  await pause(ext);
  await ext.processManager.continueProcess();
  // Longer than the cloud's delay of 3 seconds, so that a late pause has had time to arrive before
  // the queue is read.
  await after(5000);
  expect(await states()).toEqual(['PRINTING']);
});

test('a slow printer that has only just been found again is paused', async () => {
  const { ext, state, reconnect } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await reconnect();
  onTestFinished(() => printer.turn({ answerDelay: 0 }));
  // Slowed down only after the reconnection, which thus runs at normal speed. The pause is then
  // the first order to meet answers that take 2.5 seconds.
  printer.turn({ answerDelay: 2500 });
  await pause(ext);
  expect(await states()).toEqual(['PAUSED']);
});

test('a print that has ended just before its cancel is not shown as going on', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const path = 'POST /project/task/cancel';
  const { [path]: carryOut } = calls;
  // Ends the print for real and then refuses, as if it had ended by itself just before. The cancel
  // has to resolve nevertheless, because a rejection would pass through `finally` and fail the
  // test.
  calls[path] = async (...request) => {
    await carryOut!(...request);
    return refuse();
  };
  await cancel(ext).finally(() => {
    calls[path] = carryOut!;
  });
  expect(await states()).toEqual([]);
});

test('a cancel is confirmed though the printer lists no ended prints, and still reports for a while to be working', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const before = { ...calls };
  onTestFinished(() => void Object.assign(calls, before));
  const { 'GET /project/task/list': list, 'POST /project/task/cancel': carryOut } = before;
  // Serves both as a handler, hence the empty answer, and as a callback for the timer. Whenever
  // the extension asks for the state, it is told again that the printer works, without the id of a
  // print.
  const tellWork = () => {
    const data = { mode: 'WorkPlay', taskId: '' };
    ext.deviceMqttMsgParsing({ url: '/v1/platform/device/state', data });
    return {};
  };
  Object.assign(calls, {
    'GET /project/task/list': async (...request: Parameters<MachineCalls[string]>) => ({
      ...((await list!(...request)) as object),
      history_tasks: [],
    }),
    'POST /platform/device/state/sync': tellWork,
    'POST /project/task/cancel': async (...request: Parameters<MachineCalls[string]>) => {
      await carryOut!(...request);
      // Comes shortly after the cancel was carried out, so that the extension also hears of work
      // that it didn't ask about. With the emptied history, only the absence of the print from the
      // list speaks for its end.
      setTimeout(tellWork, 50);
      return {};
    },
  });
  await cancel(ext);
  expect(await states()).toEqual([]);
});

test('a pause stops the print, though it was tapped right after "go on"', async () => {
  const { ext, state } = await connectPrepared();
  const { processManager: job } = ext;
  await job.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await job.pause();
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  // Not awaited, so that the pause is ordered while this is still under way. It may fail or
  // succeed, and the `catch` keeps a rejection from failing the test: only the paused print at the
  // end counts.
  const goingOn = job.continueProcess().catch(() => undefined);
  await job.pause();
  await goingOn;
  expect(await states()).toEqual(['PAUSED']);
});

test('a cancelled print neither goes on nor is shown again, whatever the printer reports late', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await ext.pauseProcessing();
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  const { getDeviceTasks, processingControl } = ext.apis!;
  // Records the orders but still passes them on. It is set up after the pause, whose own order
  // would otherwise be counted by the check that none was sent.
  const order = vi.spyOn(ext.apis!, 'processingControl').mockImplementation(processingControl);
  let cancelled: Promise<unknown> | undefined;
  // Runs the whole cancel between reading the queue and returning it. The resumption thus gets a
  // list in which the print is still paused, and must notice by other means that it was cancelled.
  // The mock applies once, so the reads that follow are real.
  vi.spyOn(ext.apis!, 'getDeviceTasks').mockImplementationOnce((async () => {
    const queue = await getDeviceTasks();
    cancelled = cancel(ext);
    await cancelled;
    return queue;
  }) as typeof getDeviceTasks);
  await expect(ext.continueProcess()).rejects.toThrow();
  await cancelled;
  await after(3000);
  expect(order).not.toHaveBeenCalled();
  expect(state().stage).toBe('IDLE');
});

test('a paused print can be resumed though one after it is cancelled', async () => {
  const { ext, state } = await connectPrepared();
  const { processManager: job } = ext;
  await job.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const { taskId: next } = await job.startTask();
  await job.pause();
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  // Both orders run at the same time. Cancelling the later print by its id must not be taken for a
  // cancel of the paused one, which would withdraw its resumption.
  await Promise.all([job.continueProcess(), job.cancel(next!)]);
  expect(await states()).toEqual(['PRINTING']);
});

test.each(['being checked', 'being sent', 'just over'])(
  'cancelling an upload that is %s does not cancel the print before it',
  async (at) => {
    const { ext, state } = await connectPrepared();
    const { processManager: job, apis } = ext;
    const { taskId: before } = await job.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
    const roads = [
      () => job.cancelUpload(),
      () => ext.cancelUploadRipSource(''),
      () => ext.processing.cancelUploadGCode(),
    ];
    for (const cancelUpload of roads) {
      // A transfer that never ends keeps the upload in this state until it is cancelled. The start
      // itself must still resolve, as it is awaited two lines further on, so it doesn't wait for
      // the transfer.
      if (at === 'being sent') vi.spyOn(apis!, 'processingUpload').mockReturnValueOnce(new Promise(() => {}));
      const started = job.startTask();
      if (at !== 'being checked') await started;
      const { ripSourceTransferringTasks: sent } = ext.taskQueue;
      if (at === 'just over') await vi.waitFor(() => expect(sent.size).toBe(0));
      await cancelUpload();
      await started;
      await ext.taskQueue.readTasks();
      // The match demands exactly one entry, so it fails both if the earlier print was cancelled
      // and if the upload left a print of its own behind. The queue was read from the printer just
      // before.
      expect(ext.taskQueue.deviceProTasks).toMatchObject([{ id: before, status: 'PRINTING' }]);
    }
  },
);

test('cancelling an upload that has just ended cancels its print, even if another start was refused meanwhile', async () => {
  const { ext } = await connectPrepared();
  const { processManager: job, taskQueue, apis } = ext;
  const { processingUpload: send } = apis!;
  let goOn = () => {};
  const refused = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Holds back the first upload until the second start has been refused. The function given to
  // `Promise` runs at once, so `goOn` is already the true resolver when it is called below.
  vi.spyOn(apis!, 'processingUpload').mockImplementationOnce((request) => refused.then(() => send(request)));
  await job.startTask();
  vi.spyOn(ext, 'startPrintingCheck').mockRejectedValueOnce({ key: 'detectTaskQueue', message: 'busy' });
  expect(await job.startTask()).toMatchObject({ code: -1 });
  goOn();
  // Asked every millisecond, so that the cancel follows as closely as possible on the end of the
  // transfer. The refused start must not have made the extension forget which print that upload
  // belonged to.
  await vi.waitFor(() => expect(taskQueue.isBringingPrint).toBe(false), { interval: 1 });
  await job.cancelUpload();
  expect(await states()).toEqual([]);
});

test('a pause stops a print for which the printer is still getting ready', async () => {
  const { ext } = await connectPrepared();
  await ext.processManager.startTask();
  // Reads the phase from the machine itself and at short intervals, as the pause has to come
  // before the print proper. The wait of 3 seconds afterwards would reveal a print that starts
  // anyway once the preparation is over.
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('workready'), { interval: 1 });
  await ext.processManager.pause();
  await after(3000);
  expect(await states()).toEqual(['PAUSED']);
});

/**
 * Some tests above use these helpers, which works because their bodies run only after the module
 * has been evaluated. The tables of `test.each` are built during that evaluation, so a table that
 * names one of them has to stand below it.
 */
const refuse = () => {
  throw new MachineRefusal(503, 'busy');
};
const ignore = () => ({});
const keepSilent = () => new Promise<object>(() => {});
const openDoors = { plate: 1, frontDoorOpen: true, rearDoorOpen: true };
const atRest = { timeout: 10_000 };

const CANCEL = 'POST /project/calibration/cancel';
const PUMP = 'POST /project/maintain/white-pump';
const { DOUBLE_UV, DOUBLE_UV_DTG } = UvSku;
type Start = (ext: UvPrinterExt) => Promise<unknown>;
const printCharts: Start = ({ printCali }) => printCali.start();
const alignHeads: Start = ({ scanAlign }) => scanAlign.startCalibration();
const pumpInk: Start = ({ inkGuide }) => inkGuide.startWhiteInkCycle(false);

test.each([
  // After a cancel, this run would wait for minutes for the cleaning to end.
  ['refused', { phase: 'cleaning' }, printCharts, refuse, CANCEL, DOUBLE_UV],
  ['ignored', { phase: 'cleaning' }, printCharts, ignore, CANCEL, DOUBLE_UV],
  ['ignored', { step: 'printheadY' }, alignHeads, ignore, CANCEL, DOUBLE_UV],
  ['refused', { phase: 'moisturizing' }, pumpInk, refuse, CANCEL, DOUBLE_UV_DTG],
  ['ignored', { phase: 'cycling' }, pumpInk, ignore, PUMP, DOUBLE_UV],
  ['not answered', { phase: 'cycling' }, pumpInk, keepSilent, PUMP, DOUBLE_UV],
])('a cancel that is %s at %o is reported soon, and the printer stops in the end', async (...row) => {
  const [, step, start, answer, path, sku] = row;
  const { ext, next } = await printer.connect({ ...openDoors, sku });
  const said = vi.spyOn(ext, 'showMessage');
  const told = vi.spyOn(ext, 'emitExtMsg');
  const types = new Map([
    [printCharts, 'ext:printCali:state'],
    [alignHeads, 'ext:scanAlign:state'],
    [pumpInk, 'ext:inkGuide:state'],
  ]);
  const { [path]: carryOut } = calls;
  // Listens before the start, since a step that is reached quickly would otherwise be missed.
  const reached = next(types.get(start)!, step);
  await start(ext);
  await reached;
  await after(300);
  // Replaced only now, so that the run reaches its step with a printer that behaves normally.
  calls[path] = answer;
  ext.runs.cancel(new DeviceOperationCancelledError('calibration'));
  await after(12_000);
  calls[path] = carryOut!;
  const text = 'device.pv220.calibration_not_stopped';
  // The match demands exactly one message in the 12 seconds, however often the cancel is repeated
  // meanwhile.
  expect(said.mock.calls).toMatchObject([[{ key: text }]]);
  expect(told).toHaveBeenCalledWith('ext:native:toast', { text, type: 'warning' });
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('idle'), atRest);
});

test('when the link dies during the cancel of a calibration, the user is told that the printer goes on, and it is stopped later', async () => {
  const { ext, next, pullCable, join } = await printer.connect(openDoors);
  const said = vi.spyOn(ext, 'showMessage');
  const { [CANCEL]: carryOut } = calls;
  const reached = next('ext:scanAlign:state', { step: 'printheadY' });
  await alignHeads(ext);
  await reached;
  calls[CANCEL] = keepSilent;
  ext.scanAlign.cancel();
  await after(1000);
  pullCable();
  await vi.waitFor(() =>
    expect(said.mock.calls).toMatchObject([[{ key: 'device.pv220.calibration_not_stopped' }]]),
  );
  // Put back before the link returns, so that a cancel sent on rejoining is carried out.
  calls[CANCEL] = carryOut!;
  await join();
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('idle'), atRest);
});

test('leaving a printer that is slow to end a calibration shows no warning', async () => {
  const { ext, next, pullCable } = await printer.connect(openDoors);
  const said = vi.spyOn(ext, 'showMessage');
  const { [CANCEL]: carryOut } = calls;
  const reached = next('ext:scanAlign:state', { step: 'printheadY' });
  await alignHeads(ext);
  await reached;
  // Confirms at once but ends the calibration only 6.5 seconds later. The link is cut after 5
  // seconds, so the printer stops while nobody can see it, and the 12 seconds that follow leave
  // time for a warning that must not come.
  calls[CANCEL] = (...request) => {
    void after(6500).then(() => carryOut!(...request));
    return {};
  };
  void ext.endFrameAndRuns();
  await after(5000);
  pullCable();
  await after(12_000);
  calls[CANCEL] = carryOut!;
  expect(said).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('idle'), atRest);
});

test.each([
  ['measure', withMeasureMode],
  ['calibration', withCalibrationMode],
])('a printer that confirms the end of its mode "%s" and forgets it is told again', async (mode, within) => {
  const { ext } = await printer.connect();
  const path = `POST /project/${mode}/finish`;
  const { [path]: carryOut } = calls;
  // Puts back the true handler during its first call. The first order to finish is thus confirmed
  // and lost, and only a second one can take the printer out of its mode.
  calls[path] = () => {
    calls[path] = carryOut!;
    return {};
  };
  await within(ext, new AbortController().signal, () => after(500));
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('idle'), atRest);
});

test('an inspection of nozzles whose cancel is refused is not reported as cancelled', async () => {
  const { ext } = await printer.connect(openDoors);
  const { [CANCEL]: carryOut } = calls;
  const inspection = ext.nozzleInspection({ head: 1, plate: 'big' });
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('calibration'), { interval: 1 });
  calls[CANCEL] = refuse;
  // The result is checked on the inspection, not on this call: its promise has to reject with the
  // message that the printer was not stopped, and not as an ordinary cancel.
  void ext.cancelNozzleInspection();
  await expect(inspection).rejects.toMatchObject({ message: 'device.pv220.calibration_not_stopped' });
  calls[CANCEL] = carryOut!;
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('idle'), atRest);
});

test('a scan of the plate whose cancel is confirmed but ignored is not reported as cancelled', async () => {
  const { ext, next } = await printer.connect({ plate: 1 });
  const path = 'POST /project/measure/cancel';
  const { [path]: carryOut } = calls;
  const reached = next('ext:cisScan:step', { step: 'scanning' });
  void ext.setBackgroundImg();
  await reached;
  calls[path] = ignore;
  await expect(ext.cancelCisScan()).rejects.toMatchObject({ message: 'device.pv220.motion_not_stopped' });
  calls[path] = carryOut!;
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('idle'), atRest);
});

test('the user is soon told when the printer does not answer the stop of a scan', async () => {
  const { ext, next } = await printer.connect({ plate: 1 });
  const paths = ['measure/cancel', 'control/stop-move', 'device/scan/stop'].map(
    (name) => `POST /project/${name}`,
  );
  const carryOut = Object.fromEntries(paths.map((path) => [path, calls[path]!]));
  const reached = next('ext:cisScan:step', { step: 'scanning' });
  void ext.setBackgroundImg();
  await reached;
  // Silences the three requests together, as any one that still worked could stop the scan. The
  // waits for them must add up to less than 12 seconds.
  for (const path of paths) calls[path] = keepSilent;
  const start = Date.now();
  await expect(ext.cancelCisScan()).rejects.toMatchObject({ message: 'device.pv220.motion_not_stopped' });
  expect(Date.now() - start).toBeLessThan(12_000);
  Object.assign(calls, carryOut);
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('idle'), atRest);
});

test('warm heads are cooled, and their cooling ended, through the cloud when the LAN keeps silent', async () => {
  const { ext } = await printer.connect();
  await ext.startHeating(1, 40);
  leaveLan(ext, printer.machine);
  Object.assign(ext.connector!, { isLocalConnected: true });
  vi.spyOn(ext.apis!, 'startHeating').mockImplementation(keepSilent as never);
  vi.spyOn(ext.apis!, 'stopHeadCooling').mockImplementation(keepSilent as never);
  await ext.stopHeating();
  expect(await ext.stopHeadCooling()).toEqual({ ok: true });
});

test('heads that were warmed are cooled when the printer is left, even by a restarted app', async () => {
  const path = 'POST /project/device/thermal/start';
  const { [path]: carryOut } = calls;
  const targets: unknown[] = [];
  calls[path] = (...request) => {
    // Cooling goes out on the same path as heating, only with a lower target, so this list shows
    // both in their order: 40 for the warming, 25 for the cooling.
    targets.push(request[1].data.target_temp1);
    return carryOut!(...request);
  };
  const { ext, stored } = await printer.connect();
  await ext.startHeating(1, 40);
  // The second app gets what the first one stored, which is how it can know of heads that it
  // didn't warm itself.
  const { ext: second } = await printer.connect({}, stored);
  await vi.waitFor(() => expect(second.deviceInfo.currentDeviceMode).toBe('Idle'));
  // Keeps the start pending for a second. Leaving during that time must not cool the heads, so the
  // list still holds only 40. After the start has settled, the first leave adds 25 and the second
  // adds nothing.
  second.startPrintingCheck = () => after(1000) as never;
  const started = second.processManager.startTask();
  await second.endFrameAndRuns();
  expect(targets).toEqual([40]);
  await started;
  await second.endFrameAndRuns();
  await second.endFrameAndRuns();
  calls[path] = carryOut!;
  expect(targets).toEqual([40, 25]);
});

test.each([
  'its print',
  'a lost link',
  'a cancel without a link',
  'an order that a lost link has cut off',
  'an order that was refused',
  'a start that was withdrawn',
])('heads that were left warm are cooled after %s', async (what) => {
  const { ext, state, pullCable, join } = await connectPrepared();
  await ext.startHeating();
  const targets: unknown[] = [];
  const listen = ({ path, data }: MachineRequest) =>
    void (path.endsWith('/thermal/start') && targets.push(data.target_temp1));
  // Only listens, so the orders are still carried out. It begins after the heating was ordered,
  // whose target is therefore not in the list.
  printer.machine.on('command', listen);
  onTestFinished(() => void printer.machine.off('command', listen));
  if (what === 'a lost link') {
    pullCable();
    await ext.endFrameAndRuns();
    await join();
  } else if (what === 'a cancel without a link') {
    pullCable();
    await expect(ext.stopHeating()).rejects.toThrow('disconnected');
    await join();
  } else if (what === 'an order that a lost link has cut off') {
    vi.spyOn(ext.apis!, 'startHeating').mockRejectedValue(new Error('socket hang up'));
    await ext.endFrameAndRuns();
    pullCable();
    await join();
  } else if (what === 'an order that was refused') {
    // Fails once only, so that a repeated order can get through. The empty list below shows that
    // the refused one never reached the printer.
    vi.spyOn(ext.apis!, 'startHeating').mockRejectedValueOnce({ code: 503 });
    await ext.endFrameAndRuns();
    expect(targets).toEqual([]);
  } else if (what === 'a start that was withdrawn') {
    const started = ext.processManager.startTask();
    await ext.endFrameAndRuns();
    expect(targets).toEqual([]);
    ext.processManager.abandon();
    expect(await started).toMatchObject({ msg: 'CANCEL' });
  } else {
    const { taskId } = await ext.processManager.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
    await ext.endFrameAndRuns();
    // Leaving during a print must not cool heads that the print needs. The cooling is due only
    // after the cancel.
    expect(targets).toEqual([]);
    await ext.processManager.cancel(taskId!);
  }
  // The order to cool is repeated as long as the one to heat may still arrive.
  await vi.waitFor(() => expect(new Set(targets)).toEqual(new Set([25])));
});

test('a pause stops a print that was about to go on with a hot head while its doors are still being checked', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await ext.pauseProcessing();
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  await vi.waitFor(() => expect(ext.getHeadTempCoolingState().hasRunningTask).toBe(true));
  const goingOn = ext.headTempContinueProcess();
  await ext.pauseProcessing();
  // The overtaken resumption resolves with a refusal instead of rejecting, so its caller has to
  // look at `accepted`.
  expect(await goingOn).toEqual({ accepted: false });
  expect(await states()).toEqual(['PAUSED']);
});

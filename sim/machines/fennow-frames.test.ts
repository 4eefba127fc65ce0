/*
 * Checks when a frame may start its next round, when it has to end, and that it is not mistaken
 * for a job. A test starts FRAME on a shared machine, waits until it runs, and then disturbs it
 * with a sleeping phone, a lost link, a cancel or a late report. machine.job.phase shows what the
 * machine really does, while ext.deviceInfo.currentStatus shows what the app has heard. The two
 * may differ for a while, so each wait has to be for the one that the next step relies on.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { sleepPhone, startFastClock } from './fast-clock';
import { connect, FRAME, machineOf, NEW, OLD, sendDesign } from './fennow-bench';
import { leaveLan, loseWork } from './join-extension';

test('a frame that has ended while the phone slept does not start another round', async () => {
  const { ext, machine } = await connect(OLD);
  // The clock starts here at once; what is registered is the function that ends it. Connecting has
  // already happened in real time.
  onTestFinished(startFastClock());
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  sleepPhone(20);
  // At 50 times the speed this takes about 100 ms of real time, and it leaves room for many frames
  // of the 200 ms that the bench sets.
  await sleep(5000);
  expect(machine.job.phase).toBe('idle');
  expect(ext.frame.isRunning).toBe(false);
});

test('a phone that wakes after its frame has ended does not end a job that another one has begun since', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(startFastClock(5));
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  // What the machine reports while the phone sleeps is kept here and handed to the app in the same
  // order after it wakes.
  const unheard: Parameters<typeof ext.deviceCmdParsing>[] = [];
  const hearing = vi.spyOn(ext, 'deviceCmdParsing').mockImplementation((...report) => {
    unheard.push(report);
  });
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
  const other = await connect(OLD);
  expect(await sendDesign(other.ext)).toBe('success');
  machine.pressButton();
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  // The sleep has to come before the replay, so that the app hears of the end of its frame while
  // the other phone's job is already running.
  sleepPhone(20);
  hearing.mockRestore();
  for (const report of unheard) ext.deviceCmdParsing(...report);
  await sleep(1500);
  // The bench gives a job 60 seconds, so it can't have ended by itself within 1.5.
  expect(machine.job.phase).toBe('running');
});

test('a frame during whose upload the phone has slept does not start another round', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(startFastClock());
  // Taken before the spy replaces it, otherwise the mock would call itself.
  const { uploadGcode } = ext.apis!;
  vi.spyOn(ext.apis!, 'uploadGcode').mockImplementationOnce(async (...args) => {
    const answer = await uploadGcode!(...args);
    sleepPhone(20);
    return answer;
  });
  await ext.frame.start(FRAME);
  await sleep(5000);
  expect(machine.job.phase).toBe('idle');
  // Another round would have to upload its program again and would show up as a second call.
  expect(ext.apis!.uploadGcode).toHaveBeenCalledTimes(1);
});

test('a frame does not start another round when the cloud reports the end of the last one after the LAN was lost', async () => {
  const { ext, machine } = await connect(OLD);
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  // The app misses the end over the LAN, so the message from the cloud below is the first it hears
  // of it.
  const byLan = vi.spyOn(ext, 'deviceCmdParsing').mockReturnValue();
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
  byLan.mockRestore();
  leaveLan(ext, machine);
  // Spied on this late, so that the start of the frame itself doesn't count.
  const start = vi.spyOn(ext.frame, 'start');
  const data = { level: 'notice', module: 'STATUS_CONTROLLER', type: 'WORK_FINISHED', info: '' };
  ext.deviceMqttMsgParsing({ data });
  expect(start).not.toHaveBeenCalled();
  expect(ext.page.walkBorder.visible).toBe(false);
});

test('a frame does not start another round after a cancel that comes as the last one ends', async () => {
  const { ext, machine } = await connect(OLD);
  await ext.frame.start(FRAME);
  // Resolves inside the machine's own report, so the cancel comes at nearly the same moment as the
  // app hears of the end.
  await new Promise<void>((resolve) => {
    machine.on('report', ({ type }) => type === 'WORK_FINISHED' && resolve());
  });
  await ext.job.cancel();
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  // Long enough for three rounds of 200 ms.
  await sleep(600);
  expect(rounds).not.toHaveBeenCalled();
  expect(ext.page.walkBorder.visible).toBe(false);
});

test('leaving as a round begins keeps the next one from starting, even if the round ends before its stop arrives', async () => {
  const { ext, machine } = await connect(OLD);
  // The cleanup of connect doesn't reset this delay, and the machine is shared.
  onTestFinished(() => machine.setSwitches({ haltDelay: 0 }));
  // Longer than a round of 200 ms, so the round ends by itself before the stop takes effect.
  machine.setSwitches({ haltDelay: 700 });
  let rounds = 0;
  const left = new Promise((resolve) => {
    machine.on('report', ({ type }) => {
      // Resolving with the promise of the leave makes "await left" wait for the leave as well, not
      // just for the second round.
      if (type === 'WORK_STARTED' && ++rounds === 2) resolve(ext.endFrameAndRuns());
    });
  });
  await ext.frame.start(FRAME);
  await left;
  await sleep(1000);
  expect(rounds).toBe(2);
});

test.each<[string, (phone: Awaited<ReturnType<typeof connect>>) => void]>([
  ['the machine has ended', ({ machine }) => machine.job.stop()],
  [
    'went with the power, which the cloud has not noticed',
    ({ ext, machine }) => {
      // The link drops and returns around the loss of work, so the app isn't told of the end by a
      // report.
      ext.onConnectStatusChange(false, true);
      loseWork(machine);
      ext.onConnectStatusChange(true, true);
    },
  ],
])('a frame that %s does not go on after the marks of a calibration', async (_, endFrame) => {
  const phone = await connect(OLD);
  const { ext, machine } = phone;
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  endFrame(phone);
  await vi.waitFor(() => expect(ext.page.walkBorder.visible).toBe(false));
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  // The marks are a job of their own. Their end must not be taken for the end of a round, which
  // would bring the frame back.
  await ext.uploadCalibLaserGcode(3);
  machine.pressButton();
  machine.job.finish();
  machine.job.stop();
  // Counts from here, after the marks have started and ended.
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  await sleep(400);
  expect(rounds).not.toHaveBeenCalled();
});

test.each([
  ['while it frames', 'Work'],
  ['before that, when it is idle', 'P_IDLE'],
])('a frame does not pass for a job, though the machine names its last one %s', async (_, mode) => {
  const { ext, machine } = await connect();
  await sendDesign(ext);
  const { taskId } = machine.job.current!;
  machine.job.stop();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  // Makes the machine name its finished job in a change of mode, either before the frame starts or
  // while it runs.
  const name = () => machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode, taskId });
  if (mode === 'P_IDLE') name();
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  if (mode === 'Work') name();
  // The task's id has to have arrived, or the checks below would prove nothing.
  await vi.waitFor(() => expect(ext.deviceInfo.taskId).toBe(taskId));
  expect(ext.delivery.frames.isAtWork).toBe(true);
  await ext.frame.end();
  expect(machine.job.phase).toBe('idle');
});

test('a frame does not pass for the last job either if that was sent before the app was started', async () => {
  const taskId = 'of last week';
  // Set before connecting, so the app finds this id on the machine without having sent such a job
  // itself.
  machineOf(NEW).configs.taskId = taskId;
  const { ext, machine } = await connect();
  await ext.frame.start(FRAME);
  machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'Work', taskId });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await sleep(50);
  await ext.frame.end();
  expect(machine.job.phase).toBe('idle');
});

test.each([
  ['cancelled', ({ ext }) => ext.job.cancel()],
  ['ended by the machine', async ({ machine }) => machine.job.stop()],
  [
    'lost with its link',
    async ({ link, machine }) => {
      // The link goes first, so the app doesn't hear that the machine stops.
      link.loseLink();
      machine.job.stop();
      await link.findLink();
    },
  ],
] as [string, (phone: Awaited<ReturnType<typeof connect>>) => Promise<unknown>][])(
  'a job goes on while the phone sleeps, even after a frame that was %s',
  async (_, endFrame) => {
    const phone = await connect(OLD);
    const { ext, machine } = phone;
    onTestFinished(startFastClock(5));
    await ext.frame.start(FRAME);
    await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
    await endFrame(phone);
    await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
    expect(await sendDesign(ext)).toBe('success');
    machine.pressButton();
    await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
    // A sleep that ends a frame must not end a job, even if traces of the earlier frame were left
    // behind.
    sleepPhone(20);
    await sleep(1500);
    expect(machine.job.phase).toBe('running');
  },
);

/** Reports the end of a round, as newer firmware may do while it goes on framing. */
async function tellEndOfRound({ ext, machine }: Awaited<ReturnType<typeof connect>>): Promise<void> {
  // Waiting for the handler makes sure that the report has reached the app before the caller goes
  // on.
  const ends = vi.spyOn(ext.deviceCmdHandler, 'handleSocketMessage');
  machine.notice('STATUS_CONTROLLER', 'WORK_FINISHED', 'framing');
  await vi.waitFor(() => expect(ends).toHaveBeenCalled());
}

test('leaving ends a frame that repeats itself, even once the machine has reported the end of a round', async () => {
  const phone = await connect();
  const { ext, machine } = phone;
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await tellEndOfRound(phone);
  // The reported end must not convince the app that there is nothing left to stop.
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('leaving ends a frame, also after a job whose end was not reported', async () => {
  const { ext, machine } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  // With its notices muted the machine stops unheard, and the app goes on believing that a job
  // waits for the button.
  const report = vi.spyOn(machine, 'notice').mockReturnValue();
  machine.job.stop();
  report.mockRestore();
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(ext.frame.isRunning).toBe(true));
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('a job is not reported as cancelled when somebody ends his frame again after its start', async () => {
  const { ext, machine } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await ext.frame.end();
  // Spied on after the needless end of the frame, so the first status it sees is that of the
  // finished job.
  const told = vi.spyOn(ext.work, 'updateCurrentStatus');
  machine.job.finish();
  await vi.waitFor(() => expect(told).toHaveBeenCalled());
  expect(told).toHaveBeenCalledWith('FINISH_PROCESS');
});

test.each<[string, (ext: Awaited<ReturnType<typeof connect>>['ext']) => void]>([
  [
    'the machine came back to the LAN',
    (ext) => {
      ext.onConnectStatusChange(false, true);
      ext.onConnectStatusChange(true, true);
    },
  ],
  ['the end of the one before was reported', ({ work }) => work.handleProcessingStatusChange('WORK_STOPED')],
])('a frame that was being sent as %s repeats itself', async (_, happen) => {
  const { ext, machine } = await connect(OLD);
  const chooseTool = ext.apis!.setToolType!;
  // Lets the event happen in the middle of sending, between the start of the frame and the choice
  // of the tool. The 150 ms give its effects time to arrive before the sending goes on.
  ext.apis!.setToolType = async (request) => {
    happen(ext);
    await sleep(150);
    return chooseTool(request);
  };
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  await ext.frame.start(FRAME);
  ext.apis!.setToolType = chooseTool;
  // More than one start shows that the event did not cancel the repetition.
  await vi.waitFor(() => expect(rounds.mock.calls.length).toBeGreaterThan(1));
});

test('a frame whose answer is lost fails soon: until then no stop is confirmed', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(startFastClock());
  const { distort } = machine;
  onTestFinished(() => void Object.assign(machine, { distort }));
  // The answer to the upload never comes, while other requests are answered as usual.
  machine.distort = (name, answer) => (name.includes('upload/config') ? new Promise(() => {}) : answer);
  const start = Date.now();
  await expect(ext.frame.start(FRAME)).rejects.toThrow('it may still start');
  // Date follows the fast clock, so 60,000 ms here are about 1.2 s of real time.
  expect(Date.now() - start).toBeLessThan(60_000);
});

test('a frame that the machine refuses fails', async () => {
  const { ext, set } = await connect();
  set({ refuses: true });
  const told = vi.spyOn(ext, 'emitError');
  await expect(ext.startWalkBorder(FRAME)).rejects.toBeDefined();
  expect(told).toHaveBeenCalledExactlyOnceWith('device.process.gcode_upload_fail');
});

// The first program goes too far along X, the second below zero along Y.
test.each(['G0X10Y10\nG1X400Y10\n', 'G0 X10 Y-40\nG1 X20\n'])(
  'a frame that would move the head against its end stop does not begin: %j',
  async (program) => {
    const { ext, machine } = await connect();
    await expect(ext.startWalkBorder(program)).rejects.toMatchObject({ key: 'boundary' });
    expect(machine.job.phase).toBe('idle');
  },
);

test('a frame that does not stop keeps the button that ends it', async () => {
  const phone = await connect();
  const { ext, set } = phone;
  await ext.startWalkBorder(FRAME);
  // The failed stop leaves the frame running, so not even a reported end of a round may hide the
  // button.
  set({ refuses: true });
  await expect(ext.stopWalkBorder()).rejects.toBeDefined();
  await tellEndOfRound(phone);
  expect(ext.page.walkBorder.visible).toBe(true);
  set({ refuses: false });
  await ext.stopWalkBorder();
  expect(ext.page.walkBorder.visible).toBe(false);
});

test("a frame that was paused by the machine's button is not taken for another phone's job after a lost link", async () => {
  const { ext, machine, link } = await connect();
  // The machine still names its last job.
  machine.configs.taskId = 'T0';
  await ext.startWalkBorder(FRAME);
  machine.pressButton();
  link.loseLink();
  await link.findLink();
  // The empty taskId shows that the paused work is still known as a frame, although the machine
  // names T0.
  expect(ext.job.state).toMatchObject({ stage: 'PAUSE_PROCESS', taskId: '' });
  expect(await ext.getDeviceTaskId()).toBeUndefined();
  // The page has to show the button that ends the frame.
  expect(ext.page.walkBorder.visible).toBe(true);
  await ext.stopWalkBorder();
  expect(machine.job.phase).toBe('idle');
});

test('the button that ends a frame is back after a lost link, even when the machine reports its state late', async () => {
  const { ext, link } = await connect();
  await ext.startWalkBorder(FRAME);
  link.loseLink();
  // The first question after the reconnection fails, so the button has to come back through a
  // later one. The fast clock shortens that wait.
  vi.spyOn(ext.processing, 'readState').mockRejectedValueOnce(new Error('timeout'));
  onTestFinished(startFastClock(5));
  await link.findLink();
  await vi.waitFor(() => expect(ext.page.walkBorder.visible).toBe(true));
});

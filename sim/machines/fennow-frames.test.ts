import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { sleepPhone, startFastClock } from './fast-clock';
import { connect, FRAME, OLD, sendDesign } from './fennow-bench';
import { leaveLan, loseWork } from './join-extension';

test('a frame that has come to rest while the phone slept does not go round again', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(startFastClock());
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  sleepPhone(20);
  await sleep(5000);
  expect(machine.job.phase).toBe('idle');
  expect(ext.frame.isRunning).toBe(false);
});

test('a phone that wakes behind its frame ends no job that another one has begun since', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(startFastClock(5));
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  const unheard: Parameters<typeof ext.deviceCmdParsing>[] = [];
  const hearing = vi.spyOn(ext, 'deviceCmdParsing').mockImplementation((...report) => {
    unheard.push(report);
  });
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
  const other = await connect(OLD);
  expect(await sendDesign(other.ext)).toBe('success');
  machine.pressButton();
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  sleepPhone(20);
  hearing.mockRestore();
  for (const report of unheard) ext.deviceCmdParsing(...report);
  await sleep(1500);
  expect(machine.job.phase).toBe('running');
});

test('a frame over whose upload the phone has slept does not go round again', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(startFastClock());
  const { uploadGcode } = ext.apis!;
  vi.spyOn(ext.apis!, 'uploadGcode').mockImplementationOnce(async (...args) => {
    const answer = await uploadGcode!(...args);
    sleepPhone(20);
    return answer;
  });
  await ext.frame.start(FRAME);
  await sleep(5000);
  expect(machine.job.phase).toBe('idle');
  expect(ext.apis!.uploadGcode).toHaveBeenCalledTimes(1);
});

test('no round of a frame follows one whose end the cloud tells behind the loss of the LAN', async () => {
  const { ext, machine } = await connect(OLD);
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  const byLan = vi.spyOn(ext, 'deviceCmdParsing').mockReturnValue();
  await vi.waitFor(() => expect(machine.job.phase).toBe('idle'));
  byLan.mockRestore();
  leaveLan(ext, machine);
  const start = vi.spyOn(ext.frame, 'start');
  const data = { level: 'notice', module: 'STATUS_CONTROLLER', type: 'WORK_FINISHED', info: '' };
  ext.deviceMqttMsgParsing({ data });
  expect(start).not.toHaveBeenCalled();
  expect(ext.page.walkBorder.visible).toBe(false);
});

test('no round of a frame follows a cancel that comes as the one before ends', async () => {
  const { ext, machine } = await connect(OLD);
  await ext.frame.start(FRAME);
  await new Promise<void>((resolve) => {
    machine.on('report', ({ type }) => type === 'WORK_FINISHED' && resolve());
  });
  await ext.job.cancel();
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  await sleep(600);
  expect(rounds).not.toHaveBeenCalled();
  expect(ext.page.walkBorder.visible).toBe(false);
});

test('whoever leaves as a round begins leaves no other behind, though it ends ahead of its stop', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(() => machine.setSwitches({ haltDelay: 0 }));
  machine.setSwitches({ haltDelay: 700 });
  let rounds = 0;
  const left = new Promise((resolve) => {
    machine.on('report', ({ type }) => {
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
    'went with the power, of which the cloud knew nothing',
    ({ ext, machine }) => {
      ext.onConnectStatusChange(false, true);
      loseWork(machine);
      ext.onConnectStatusChange(true, true);
    },
  ],
])('a frame that %s does not go on behind the marks of a calibration', async (_, endFrame) => {
  const phone = await connect(OLD);
  const { ext, machine } = phone;
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(machine.job.phase).toBe('running'));
  endFrame(phone);
  await vi.waitFor(() => expect(ext.page.walkBorder.visible).toBe(false));
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  await ext.uploadCalibLaserGcode(3);
  machine.pressButton();
  machine.job.finish();
  machine.job.stop();
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  await sleep(400);
  expect(rounds).not.toHaveBeenCalled();
});

test.each([
  ['cancelled', ({ ext }) => ext.job.cancel()],
  ['ended by the machine', async ({ machine }) => machine.job.stop()],
  [
    'lost with its link',
    async ({ link, machine }) => {
      link.loseLink();
      machine.job.stop();
      await link.findLink();
    },
  ],
] as [string, (phone: Awaited<ReturnType<typeof connect>>) => Promise<unknown>][])(
  'a job goes on while the phone sleeps, also behind a frame that was %s',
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
    sleepPhone(20);
    await sleep(1500);
    expect(machine.job.phase).toBe('running');
  },
);

/** Newer firmware may tell it, and frames on. */
async function tellEndOfRound({ ext, machine }: Awaited<ReturnType<typeof connect>>): Promise<void> {
  const ends = vi.spyOn(ext.deviceCmdHandler, 'handleSocketMessage');
  machine.notice('STATUS_CONTROLLER', 'WORK_FINISHED', 'framing');
  await vi.waitFor(() => expect(ends).toHaveBeenCalled());
}

test('leaving ends a frame that goes round by itself, also once the machine has told the end of a round', async () => {
  const phone = await connect();
  const { ext, machine } = phone;
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await tellEndOfRound(phone);
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('leaving ends a frame, also behind a job whose end was not heard', async () => {
  const { ext, machine } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('BEFORE_START'));
  const report = vi.spyOn(machine, 'notice').mockReturnValue();
  machine.job.stop();
  report.mockRestore();
  await ext.frame.start(FRAME);
  await vi.waitFor(() => expect(ext.frame.isRunning).toBe(true));
  await ext.endFrameAndRuns();
  expect(machine.job.phase).toBe('idle');
});

test('a job behind whose start somebody ends his frame once more is not told as cancelled', async () => {
  const { ext, machine } = await connect();
  expect(await sendDesign(ext)).toBe('success');
  machine.pressButton();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  await ext.frame.end();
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
  ['the end of the one before was told', ({ work }) => work.handleProcessingStatusChange('WORK_STOPED')],
])('a frame that was on its way as %s goes round', async (_, happen) => {
  const { ext, machine } = await connect(OLD);
  const chooseTool = ext.apis!.setToolType!;
  ext.apis!.setToolType = async (request) => {
    happen(ext);
    await sleep(150);
    return chooseTool(request);
  };
  const rounds = vi.fn();
  machine.on('report', ({ type }) => type === 'WORK_STARTED' && rounds());
  await ext.frame.start(FRAME);
  ext.apis!.setToolType = chooseTool;
  await vi.waitFor(() => expect(rounds.mock.calls.length).toBeGreaterThan(1));
});

test('a frame whose answer is lost fails soon: until then no stop is confirmed', async () => {
  const { ext, machine } = await connect(OLD);
  onTestFinished(startFastClock());
  const { distort } = machine;
  onTestFinished(() => void Object.assign(machine, { distort }));
  machine.distort = (name, answer) => (name.includes('upload/config') ? new Promise(() => {}) : answer);
  const start = Date.now();
  await expect(ext.frame.start(FRAME)).rejects.toThrow('it may still start');
  expect(Date.now() - start).toBeLessThan(60_000);
});

test('a frame that the machine refuses fails', async () => {
  const { ext, set } = await connect();
  set({ refuses: true });
  const told = vi.spyOn(ext, 'emitError');
  await expect(ext.startWalkBorder(FRAME)).rejects.toBeDefined();
  expect(told).toHaveBeenCalledExactlyOnceWith('device.process.gcode_upload_fail');
});

test.each(['G0X10Y10\nG1X400Y10\n', 'G0 X10 Y-40\nG1 X20\n'])(
  'a frame that leads the head against its stop does not begin: %j',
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
  set({ refuses: true });
  await expect(ext.stopWalkBorder()).rejects.toBeDefined();
  await tellEndOfRound(phone);
  expect(ext.page.walkBorder.visible).toBe(true);
  set({ refuses: false });
  await ext.stopWalkBorder();
  expect(ext.page.walkBorder.visible).toBe(false);
});

test('a frame that its button holds is no job of another phone behind a lost link', async () => {
  const { ext, machine, link } = await connect();
  // The last job, which it keeps naming.
  machine.configs.taskId = 'T0';
  await ext.startWalkBorder(FRAME);
  machine.pressButton();
  link.loseLink();
  await link.findLink();
  expect(ext.job.state).toMatchObject({ stage: 'PAUSE_PROCESS', taskId: '' });
  expect(await ext.getDeviceTaskId()).toBeUndefined();
  // It has the button that ends the frame.
  expect(ext.page.walkBorder.visible).toBe(true);
  await ext.stopWalkBorder();
  expect(machine.job.phase).toBe('idle');
});

test('a frame gets its button back behind a lost link, also when the machine tells its state late', async () => {
  const { ext, link } = await connect();
  await ext.startWalkBorder(FRAME);
  link.loseLink();
  vi.spyOn(ext.processing, 'readState').mockRejectedValueOnce(new Error('timeout'));
  onTestFinished(startFastClock(5));
  await link.findLink();
  await vi.waitFor(() => expect(ext.page.walkBorder.visible).toBe(true));
});

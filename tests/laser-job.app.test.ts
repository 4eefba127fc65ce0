/*
 * Plays through the life of a laser job between the app's page and simulated machines: upload,
 * frame, start, pause, cancel, lost links and restarts. On the shared page, `beforeAll` installs
 * `atStep`, which makes a cancel fall at an exact moment, and `command`, which turns the end of a
 * command into text. `connectLaser` sets the global `laser` that both use. The machines are
 * steered with `setSwitches` and read through `job` and `program`, so the tests can compare what
 * the page shows with what the machine does.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright';
import { afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { SabloMaxDevice } from '@/exts/laser/device/sablo-max-device';
import type { MachineSwitches } from '@/sim/machines/machine';
import { workpieceOf } from '@/sim/machines/workpiece';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

/**
 * "During" means that the step has been called but its promise is not awaited yet; "after" means
 * that it has succeeded.
 */
type When = 'before' | 'during' | 'after';
type Command =
  'cancelProcessing' | 'cancelUploadGCode' | 'pauseProcessing' | 'startProcess' | 'stopWalkBorder';

declare global {
  /** The extension of the connected laser. */
  var laser: SabloMaxDevice;
  var PROGRAMS: { job: string; frame: string };
  /** Calls when the app reaches the named step of an upload or of framing. */
  var atStep: (step: string, when: When, call: () => void) => void;
  /** Answers how the command has ended. */
  var command: (name: Command) => Promise<string>;
}

/**
 * S and F hold until they are set again: S40 F60000 counts for the four moves of the frame, S500
 * F600 for the three that the job adds to them.
 */
const FRAME = 'G90\nG0X10Y10\nG1X60Y10S40F60000\nG1X60Y40\nG1X10Y40\nG1X10Y10\n';
const programs = { frame: FRAME, job: `${FRAME}G1X20Y20S500F600\nG1X50Y20\nG1X50Y30\n` };

const phone = await startPhone();
const cloud = await startCloud(phone.address);
const machines = await startMachines(phone, cloud);
const { page, errors } = await openPage(phone.address, cloud.url, { speed: 10 });

/** Has the page find the machine and connect it. */
async function connectLaser(target: Page, address: string): Promise<void> {
  await target.waitForFunction(() => globalThis.KWS && globalThis.QO?.onlineDeviceManager);
  await target.evaluate(() => KWS.kwsExtService.scanDevice());
  // Runs inside the page, where variables of the test don't exist, so the address is handed over
  // as an argument.
  const isFound = (ip: string) => QO.onlineDeviceManager.allDevices.some((device) => device.ip === ip);
  await target.waitForFunction(isFound, address);
  await target.evaluate(async (ip) => {
    // A later connection on the same page replaces this global. Who needs an earlier laser as well
    // has to keep a handle to it.
    globalThis.laser = (await KWS.kwsExtService.connectExtSimple({ ip })) as unknown as SabloMaxDevice;
  }, address);
}

beforeAll(async () => {
  await page.waitForFunction(() => globalThis.QoApi);
  await page.evaluate((texts) => {
    globalThis.PROGRAMS = texts;
    globalThis.atStep = (step, when, call) => {
      // The first of the three parts that has the step is taken, and `in` also finds inherited
      // methods. A name that none of them has throws on the next lines, before anything is
      // wrapped.
      const owner = [laser.processor, laser.apis, laser].find((part) => part && step in part) as unknown as {
        [name: string]: (...args: unknown[]) => Promise<unknown>;
      };
      const run = owner[step]!;
      owner[step] = async (...args) => {
        // The original goes back before it runs, so the hook fires once. Further calls of the
        // step, even those caused by `call`, run unwrapped.
        owner[step] = run;
        if (when === 'before') call();
        // The step runs up to its first real wait before "during" fires. If it fails, the `await`
        // below throws and "after" never fires.
        const running = run.apply(owner, args);
        if (when === 'during') call();
        const result = await running;
        if (when === 'after') call();
        return result;
      };
    };
    // A rejection becomes a text that starts with "failed" and holds code and message, so the
    // tests can match either of them. An error without a code leaves that place empty.
    globalThis.command = (name) =>
      (laser.processManager[name]() as Promise<unknown>).then(
        () => 'done',
        (error) => `failed: ${error?.code ?? ''} ${error?.message ?? error}`,
      );
  }, programs);
});

// The same tests run for both protocols, which differ in the names and number of their steps. The
// order in the lists matters: the tests of a lost link take the last entry as the step during
// which the cable goes.
describe.each([
  {
    protocol: 'new',
    machine: machines.machineOf('LR320SIM0001'),
    uploadSteps: ['uploadGcode', 'uploadGcodeConfig'],
    frameSteps: ['uploadWalkBorder', 'uploadWalkBorderConfig'],
  },
  {
    protocol: 'old',
    machine: machines.machineOf('LR320SIM0002'),
    uploadSteps: ['uploadGCodeByNative'],
    frameSteps: ['uploadWalkBorder'],
  },
])('with the $protocol protocol', ({ machine, uploadSteps, frameSteps }) => {
  // Waits for the machine after the change, so that the next command already meets the new
  // switches.
  async function turn(switches: Partial<MachineSwitches>): Promise<void> {
    machine.setSwitches(switches);
    await machine.ready;
  }
  const stage = () => page.evaluate(() => laser.processManager.getProcessingState().stage);
  const command = (name: Command) => page.evaluate((it) => globalThis.command(it), name);
  const upload = (autoStart: number) =>
    page.evaluate(async (start) => {
      // The upload gets no program as an argument, so the file has to be written first. A frame is
      // handed over as text instead.
      await QoApi.fileHelper.writeData('task/gcode.txt', PROGRAMS.job);
      return laser.processManager.uploadGCode({ autoStart: start });
    }, autoStart);
  const frame = () => page.evaluate(() => laser.processManager.startWalkBorder(PROGRAMS.frame));

  /** The machine is idle and stays so, and the page says the same. */
  async function expectIdle(): Promise<void> {
    // Looks twice: the poll waits until the machine has become idle, and the look 150 ms later
    // catches a job that starts late, after its cancel.
    await expect.poll(() => machine.job.phase).toBe('idle');
    await sleep(150);
    expect(machine.job.phase).toBe('idle');
    expect(['IDLE', 'CANCEL_PROCESS']).toContain(await stage());
  }

  beforeAll(() => connectLaser(page, machine.address));
  beforeEach(async () => {
    // Stops what the test before may have left running. The page hears of it with a delay, hence
    // the poll at the end: otherwise a test could take the old START_PROCESS for its own.
    machine.job.stop();
    await turn({ refuses: false, answerDelay: 0 });
    await expect.poll(stage).not.toBe('START_PROCESS');
  });
  afterEach(() => expect(errors).toEqual([]));

  // Two moments for each step: four with the new protocol, two with the old one.
  const moments = uploadSteps.flatMap((step) => [
    { step, when: 'during' as const },
    { step, when: 'after' as const },
  ]);
  // Two moments around the tar file join the others, and each is tried with both cancels: (2 + 4)
  // × 2 = 12 cases with the new protocol, (2 + 2) × 2 = 8 with the old one.
  test.each(
    [
      { step: 'createTarFile', when: 'before' as const },
      { step: 'createTarFile', when: 'after' as const },
      ...moments,
    ].flatMap((moment) => [
      { ...moment, cancel: 'cancelProcessing' as const },
      { ...moment, cancel: 'cancelUploadGCode' as const },
    ]),
  )('$cancel $when $step leaves the machine idle', async (moment) => {
    // Answers that take 50 ms keep a request open long enough for the cancel to meet it.
    await turn({ answerDelay: 50 });
    // Not awaited here, because it ends only when the upload below reaches the step. It comes
    // before the upload so that the hook is in place by then.
    const cancelled = page.evaluate(
      ({ step, when, cancel }) =>
        new Promise((resolve) => atStep(step, when, () => resolve(globalThis.command(cancel)))),
      moment,
    );
    await expect(upload(1)).rejects.toThrow();
    expect(await cancelled).toBe('done');
    await expectIdle();
  });

  test.each(['cancelProcessing', 'cancelUploadGCode'] as const)(
    '%s while the upload is still checked leaves the machine idle',
    async (cancel) => {
      // Upload and cancel are called in one go inside the page, with no wait between them. Two
      // separate calls from the test would let the upload get further first.
      const ends = page.evaluate(async (name) => {
        await QoApi.fileHelper.writeData('task/gcode.txt', PROGRAMS.job);
        const uploaded = laser.processManager.uploadGCode({ autoStart: 1 }).catch(() => 'failed');
        return [await globalThis.command(name), await uploaded];
      }, cancel);
      expect(await ends).toEqual(['done', 'failed']);
      await expectIdle();
    },
  );

  test.each([{ step: 'createTarFile', when: 'before' as const }, ...moments])(
    "the process page's own cancel $when $step does too",
    async (moment) => {
      await turn({ answerDelay: 50 });
      await page.evaluate(async ({ step, when }) => {
        await QoApi.fileHelper.writeData('task/gcode.txt', PROGRAMS.job);
        const { processing } = laser;
        // Calls the cancel of `processing` itself instead of going through `processManager`, as
        // the tests above do.
        const cancel = new Promise((resolve) =>
          atStep(step, when, () => resolve(processing.cancelUploadGCode())),
        );
        const ignore = () => undefined;
        // Whether the upload rejects is left open here; what counts is that the cancel ends and
        // the machine is idle.
        await processing.uploadGCode(ignore, ignore, ignore).catch(ignore);
        // Also proves that the step was reached: without it this promise would stay open and the
        // test would time out.
        await cancel;
      }, moment);
      await expectIdle();
    },
  );

  test.each(
    frameSteps.flatMap(
      (step) =>
        [
          { step, when: 'during' },
          { step, when: 'after' },
        ] as const,
    ),
  )('a frame cancelled $when $step does not run', async (moment) => {
    await turn({ answerDelay: 50 });
    const cancelled = page.evaluate(
      ({ step, when }) =>
        new Promise((resolve) => atStep(step, when, () => resolve(globalThis.command('stopWalkBorder')))),
      moment,
    );
    await expect(frame()).rejects.toThrow();
    expect(await cancelled).toBe('done');
    await expectIdle();
  });

  // Either cancel has to end a frame, including the one that is named for jobs.
  test.each(['cancelProcessing', 'stopWalkBorder'] as const)('%s ends a frame', async (name) => {
    await frame();
    await expect.poll(stage).toBe('FRAME_WORKING');
    expect(await command(name)).toBe('done');
    await expectIdle();
  });

  test.each(['cancelProcessing', 'cancelUploadGCode'] as const)('%s drops a job that waits', async (name) => {
    // With `autoStart` 0 the job stays at the machine and waits for its start, which the page
    // shows as BEFORE_START.
    await upload(0);
    await expect.poll(stage).toBe('BEFORE_START');
    expect(await command(name)).toBe('done');
    await expectIdle();
  });

  test('a cancel during the start counts', async () => {
    await upload(0);
    // Slows the answers only after the upload, so that it is the start that is still open when the
    // cancel comes.
    await turn({ answerDelay: 50 });
    const ends = page.evaluate(
      () =>
        new Promise((resolve) => atStep('startPrint', 'during', () => resolve(command('cancelProcessing')))),
    );
    // How the start itself ends is not checked, as the cancel overtakes it.
    await command('startProcess');
    expect(await ends).toBe('done');
    await expectIdle();
  });

  test('a job is uploaded, started, paused, resumed at the machine and cancelled', async () => {
    expect(await upload(0)).toBe(true);
    await expect.poll(stage).toBe('BEFORE_START');
    expect(await command('startProcess')).toBe('done');
    await expect.poll(stage).toBe('START_PROCESS');
    expect(machine.program?.motion).toBe(programs.job);
    expect(await command('pauseProcessing')).toBe('done');
    expect(machine.job.phase).toBe('paused');
    expect(await stage()).toBe('PAUSE_PROCESS');
    // The button resumes the paused job without any command from the page, which therefore has to
    // learn it from the machine.
    machine.pressButton();
    await expect.poll(stage).toBe('START_PROCESS');
    expect(await command('cancelProcessing')).toBe('done');
    await expectIdle();
  });

  test('what the machine refuses fails, and the page goes on showing what it does', async () => {
    await upload(0);
    // Set after the upload, which would otherwise be refused itself.
    await turn({ refuses: true });
    expect(await command('startProcess')).toMatch('failed');
    expect(await stage()).toBe('BEFORE_START');
    await turn({ refuses: false });
    await command('startProcess');
    await expect.poll(stage).toBe('START_PROCESS');
    await turn({ refuses: true });
    for (const name of ['pauseProcessing', 'cancelProcessing', 'cancelUploadGCode'] as const) {
      expect(await command(name)).toMatch('failed');
    }
    // Three refused commands later the job still runs, and the page must not show a pause or a
    // cancel that never happened.
    expect(machine.job.phase).toBe('running');
    expect(await stage()).toBe('START_PROCESS');
  });

  /** Resolves as soon as the call is running, without waiting for its end. */
  const reach = (step: string, call: 'upload' | 'frame') => {
    // Hooked in before the call below starts, and returned without waiting for it.
    const reached = page.evaluate(
      (it) => new Promise<void>((resolve) => atStep(it, 'during', resolve)),
      step,
    );
    const running = call === 'upload' ? upload(1) : frame();
    // The link is cut while this call is open, so it may fail later. Without a handler that
    // rejection would fail the test run.
    running.catch(() => undefined);
    return reached;
  };

  test.each([
    {
      moment: 'the job runs',
      async arrive() {
        await upload(1);
        await expect.poll(stage).toBe('START_PROCESS');
      },
    },
    { moment: 'the job is on its way', arrive: () => reach(uploadSteps.at(-1)!, 'upload') },
    { moment: 'the frame is on its way', arrive: () => reach(frameSteps.at(-1)!, 'frame') },
  ])('if the link is lost while $moment, the cancel fails and the true state returns', async ({ arrive }) => {
    // At 100 ms per answer, the link can be cut while the step still waits for its own.
    await turn({ answerDelay: 100 });
    await arrive();
    // Both ways to the machine go, since the cloud alone would still carry commands.
    await turn({ lan: false, cloud: false });
    // This cancel may set out before the page has noticed the loss. The second one, after
    // DISCONNECT, has to fail with the code for it.
    expect(await command('cancelProcessing')).toMatch('failed');
    await expect.poll(stage).toBe('DISCONNECT');
    expect(await command('cancelProcessing')).toMatch('COMMON_DISCONNECTED');
    await turn({ lan: true, cloud: true, answerDelay: 0 });
    // The last messages may have waited until the cable was back, also the cancel.
    const isTrue = async () =>
      ['START_PROCESS', 'FRAME_WORKING'].includes(await stage()) === (machine.job.phase === 'running');
    // DISCONNECT is ruled out separately: with an idle machine, "not working" and "not running"
    // would agree and pass for the true state.
    await expect.poll(async () => (await stage()) !== 'DISCONNECT' && isTrue()).toBe(true);
    // The cloud may be back before the machine itself, and carries no job.
    await expect.poll(() => command('cancelProcessing')).toBe('done');
    await expectIdle();
    const isOnLan = () => page.evaluate(() => laser.connector?.isLocalConnected);
    // Ends only when the local link is back, so that the next test doesn't begin on the cloud
    // alone.
    await expect.poll(isOnLan, { timeout: 30_000 }).toBe(true);
  });
});

test('what happens while a dead cable still counts as connected is shown as soon as it no longer does', async () => {
  const machine = machines.machineOf('LR320SIM0001');
  machine.job.stop();
  await connectLaser(page, machine.address);
  await page.evaluate(async (job) => {
    await QoApi.fileHelper.writeData('task/gcode.txt', job);
    await laser.processManager.uploadGCode({ autoStart: 1 });
  }, programs.job);
  const stage = () => page.evaluate(() => laser.processManager.getProcessingState().stage);
  await expect.poll(stage).toBe('START_PROCESS');
  // The cloud stays on, so the pause that follows still has a way to the page.
  machine.setSwitches({ lan: false });
  await machine.ready;
  machine.pressButton();
  await expect.poll(stage).toBe('PAUSE_PROCESS');
  machine.setSwitches({ lan: true });
  await machine.ready;
  machine.job.stop();
  // The cable is back, and the page must follow the machine again instead of keeping the pause.
  await expect.poll(stage).not.toBe('PAUSE_PROCESS');
});

test('each machine gets the job that was made for it, and burns the design', async () => {
  // The first laser gets the design at x = 10, the second the one at x = 100, so a mixed-up
  // program shows in the coordinates.
  const lasers = [machines.machineOf('LR320SIM0001'), machines.machineOf('LR330SIM0003')];
  const left = [10, 100];
  for (const x of left) {
    const path = `M${x} 20L${x + 50} 20L${x + 50} 50L${x} 50Z`;
    const displays = [{ id: 'a', type: 'PATH', x, y: 20, width: 50, height: 30, path }];
    const project = { canvasId: 'one', canvas: [{ id: 'one', displays }] };
    await phone.files.write(`${x}.vyx`, JSON.stringify(project));
  }
  const exts = [];
  for (const [at, { address }] of lasers.entries()) {
    await connectLaser(page, address);
    // Connecting the second laser replaces the global `laser`; the handle keeps the first one
    // within reach.
    exts.push(await page.evaluateHandle(() => laser));
    const vyx = `/AppData/${left[at]}.vyx`;
    await exts[at]!.evaluate(
      ({ processManager }, path) => processManager.generateGcodeFromVyx(path, 'one'),
      vyx,
    );
  }
  // Uploads begin after both programs are made. If the lasers shared one place for them, the first
  // would now burn the design of the second.
  for (const [at, ext] of exts.entries()) {
    await ext.evaluate(({ processManager }) => processManager.uploadGCode({ autoStart: 1 }));
    const { burns } = workpieceOf(lasers[at]!.program!.motion);
    // The starts of the four burnt lines, in order. For the first laser they are (10, 20), (60,
    // 20), (60, 50) and (10, 50).
    expect(burns.map(([x1, y1]) => [x1, y1])).toEqual([
      [left[at], 20],
      [left[at]! + 50, 20],
      [left[at]! + 50, 50],
      [left[at], 50],
    ]);
    lasers[at]!.job.stop();
  }
});

test('a design that is opened on the page of the jobs is burnt as it is drawn', async () => {
  const { page: jobs } = await openPage(phone.address);
  await jobs.goto(new URL('dev/jobs/index.html', jobs.url()).href);
  await jobs.getByRole('radio', { name: 'Photo' }).click();
  await jobs.getByRole('button', { name: 'Open in the app' }).click();
  await jobs.getByText('is open in the app').waitFor();
  const lr360 = machines.machineOf('LR360SIM0004');
  await connectLaser(page, lr360.address);
  await page.evaluate(async () => {
    await laser.processManager.generateGcodeFromVyx('/AppData/vyxFile.vyx', '');
    await laser.processManager.uploadGCode({ autoStart: 0 });
  });
  const { motion, description } = lr360.program!;
  expect(description).toMatchObject({ mode: 'LASER_PLANE', light: 'blue' });
  const { burns } = workpieceOf(motion);
  // Gives the lowest and the highest value, rounded: [20.3, 50, 91.8] becomes [20, 92]. `reduce`
  // also passes an index and the array, which would turn a bare `Math.min` into NaN, so the inner
  // function hands on two values.
  const range = (values: number[]) =>
    [Math.min, Math.max].map((end) => Math.round(values.reduce((a, b) => end(a, b))));
  expect(range(burns.flatMap(([x1, , x2]) => [x1, x2]))).toEqual([20, 92]);
  expect(range(burns.flatMap(([, y1, , y2]) => [y1, y2]))).toEqual([20, 74]);
});

test('after a restart the page finds its job with the time that it has run, without pauses', async () => {
  const machine = machines.machineOf('LR320SIM0001');
  machine.job.stop();
  const { page: phonePage } = await openPage(phone.address, cloud.url);
  await connectLaser(phonePage, machine.address);
  await phonePage.evaluate(async (job) => {
    await QoApi.fileHelper.writeData('task/gcode.txt', job);
    await laser.processManager.uploadGCode({ autoStart: 1 });
  }, programs.job);
  const state = () => phonePage.evaluate(() => laser.processManager.getProcessingState());
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', isLocalTask: true });
  const { taskId } = await state();
  const url = phonePage.url();
  // With the page gone, nobody in the app sees the pause and the resuming that follow.
  await phonePage.goto('about:blank');
  machine.pressButton();
  await sleep(3000);
  machine.pressButton();
  await phonePage.goto(url);
  await connectLaser(phonePage, machine.address);
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', isLocalTask: true, taskId });
  // The time comes from the machine, which is asked last.
  const difference = async () => Math.abs((await state()).elapsedTimeMs - machine.job.elapsed);
  // The pause lasted 3000 ms. A page that counted it as running time would be off by about that
  // much and miss the limit of 1500.
  await expect.poll(difference).toBeLessThan(1500);
});

test('a stop that a laser with old firmware has lost is sent again before the first one is given up', async () => {
  const machine = machines.machineOf('LR320SIM0002');
  const { page: phonePage } = await openPage(phone.address, cloud.url, { speed: 10 });
  await connectLaser(phonePage, machine.address);
  await phonePage.evaluate(async (job) => {
    await QoApi.fileHelper.writeData('task/gcode.txt', job);
    await laser.processManager.uploadGCode({ autoStart: 1 });
  }, programs.job);
  // The job has been sent by now, so it is the stop that gets lost.
  machine.setSwitches({ silent: true });
  const cancelled = phonePage.evaluate(() => laser.processManager.cancelProcessing());
  await sleep(150);
  machine.setSwitches({ silent: false });
  // The machine answers again, but the first stop is gone: it can become idle only through one
  // that is sent later.
  await cancelled;
  expect(machine.job.phase).toBe('idle');
});

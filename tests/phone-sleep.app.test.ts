/*
 * Lets the page's clock jump ahead in the middle of jobs, frames and a calibration, while the
 * simulated machines go on in real time. A sleep has a length in page time and a much shorter one
 * in real milliseconds, so what should happen during it must be timed in real ones. The checks
 * compare the phase of the machine with the states and notices that the app has pushed. The
 * machines are shared by the tests, so each test of a job or frame first runs prepare to clear
 * what the last one left.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, describe, expect, test } from 'vitest';
import { startNativeScreens } from './harness/native-screens';
import { passPageTime, sleepPage } from './harness/page-clock';

/*
 * The phone sleeps in the middle of things: what runs goes on, nothing begins by itself, no old state is shown as the
 * present one, a cancel wins, and the user is told how it ended.
 */

const { page, errors, isReady, machineOf, ask, pushes, lastPush, connect } = await startNativeScreens({
  speed: 20,
});

const PROGRAM = 'G90\nG0X10Y10\nG1X60Y10S400F6000\n';
const job = { autoStart: 1, ignoreKeys: ['flammability'] };
/** Real milliseconds that a machine takes to answer. */
const ANSWER_MS = 60;

/** One laser is tried with all lengths of sleep, the others only where they differ. */
const lasers = [
  { id: 'SabloMax', sn: 'LR320SIM0001', sleeps: [20, 45, 100] },
  { id: 'SabloMax', sn: 'LR320SIM0002', sleeps: [45] },
  { id: 'LR360', sn: 'LR360SIM0004', sleeps: [100] },
  { id: 'CM420', sn: 'CM420SIM0042', sleeps: [100], frame: 'cm420/startWalkBorder' },
  { id: 'FennowMax', sn: 'HN690SIM0020', sleeps: [20], frame: 'fennowm/startWalkBorder' },
];

/**
 * What the app has told last, which may lag behind the phase of the machine. The tests therefore
 * poll it.
 */
const status = () => lastPush<string>('currentDeviceStatus');

afterEach(() => expect(errors).toEqual([]));

describe('a calibration', () => {
  const laser = machineOf('LR360SIM0004');
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const next = page.getByTestId('red-blue-next');

  const begin = page.getByTestId('setting-start-calibration-btn');

  async function openSettings(): Promise<void> {
    laser.job.stop();
    await connect(laser.model.sn);
    await page.evaluate(() => {
      location.hash = '#/deviceSetting';
    });
    await button('Calibration').click();
  }

  test.each([20, 45, 100])('goes on after %i s in each step', async (seconds) => {
    // For 45 the page sees 45,000 ms go by, while the test waits for only about 200 real ones.
    const nap = (realMs = 200) => sleepPage(page, seconds * 1000, realMs);
    // A try that has failed leaves its sheet open.
    if (await next.isVisible()) {
      await page.reload();
      await isReady();
    }
    // A round that has passed ends where the next can begin, so the settings are opened only if
    // the start button isn't there.
    if (!(await begin.isVisible())) await openSettings();
    await begin.click();
    await page.getByTestId('red-blue-start').click();
    // Holds the button down for half a second, as the delay is the time between press and release.
    await next.click({ delay: 500 });
    await nap();
    await page.getByTestId('red-blue-engrave').click();
    await expect.poll(() => laser.job.phase).toBe('ready');
    await nap();
    // The sleep must neither start nor end the engraving: the machine still waits for its button.
    expect(laser.job.phase).toBe('ready');
    laser.pressButton();
    // The job ends after 100 real milliseconds, within the 200 of the sleep, so the page has to
    // find out afterwards.
    setTimeout(() => laser.job.finish(), 100);
    await nap();
    await next.click();
    await button('Align automatically').click();
    // By then the phone's algorithms have begun, and work on.
    await sleep(200);
    await nap(4000);
    await next.click();
    await page.getByText('Overlapped', { exact: true }).click();
    await next.click();
    await page.getByText('Calibration complete').waitFor();
    expect(laser.configs).toMatchObject({ flameAlarm: true, secondOffsetFlag: true });
    await button('Confirm').click();
  });
});

describe.each(lasers)('$sn', ({ id, sn, sleeps, frame }) => {
  const machine = machineOf(sn);
  const turn = async (switches: object) => {
    machine.setSwitches(switches);
    await machine.ready;
  };
  const phase = () => machine.job.phase;
  // Polls every 5 ms, so that the next step comes soon after the change of phase, while an answer
  // may still be under way.
  const becomes = (expected: string) => expect.poll(phase, { interval: 5 }).toBe(expected);
  const startJob = (autoStart = 1) => ask('uploadGCodeWithCheck', { ...job, autoStart });
  // Two of the machines have a native call for a frame. For the others the extension in the page
  // is called directly, and its rejection is turned into an object with a message, so that both
  // ways give an answer that can be searched.
  const startFrame = () =>
    frame
      ? ask(frame, { gcode: PROGRAM })
      : page.evaluate(
          ([owner, gcode]) =>
            (
              QO.deviceManager.getExt(owner!) as never as { frame: { start(text: string): Promise<void> } }
            ).frame
              .start(gcode!)
              .then(
                () => 'done',
                (error) => ({ msg: error.message }),
              ),
          [`${id}:${sn}`, PROGRAM],
        );

  /** The phone falls asleep as soon as the next order is given. */
  const sleepAtOrder = (seconds: number) =>
    page.evaluate(
      ([owner, ms]) => {
        // The wrapper works once: it puts the real method back before calling it, or it would call
        // itself without end. The sleep starts after the order has begun but before its signal is
        // returned, so the order is caught before it reaches the machine.
        const { orders } = QO.deviceManager.getExt(owner as string)!;
        const { begin } = orders;
        orders.begin = (kind) => {
          orders.begin = begin;
          const signal = orders.begin(kind);
          void pageClock.sleep(ms as number, 100);
          return signal;
        };
      },
      [`${id}:${sn}`, seconds * 1000],
    );

  async function prepare(): Promise<void> {
    machine.job.stop();
    await turn({ answerDelay: 0 });
    // Connecting again is skipped if this machine is the present one already, so tests of one
    // machine share a connection.
    if (lastPush<{ snCode: string }>('currentDeviceInfo')?.snCode !== sn) await connect(sn);
    // The last sleep may have cost the LAN.
    const isLocal = (owner: string) => QO.deviceManager.getExt(owner)?.deviceInfo.localConnected;
    await expect.poll(() => page.evaluate(isLocal, `${id}:${sn}`)).toBe(true);
    await page.evaluate((text) => QoApi.fileHelper.writeData('task/gcode.txt', text), PROGRAM);
    // Jobs and frames last so long that within a test they end only by a cancel or by finish.
    Object.assign(machine.times, { job: 60_000, frame: 60_000, done: 100 });
    // The app may still show the state of the last test, which the next one would take for its
    // own.
    await expect.poll(status).not.toMatch(/^(START|PAUSE|BEFORE|FRAME|DISC)/);
    // An order right after the last sleep would count as given before it.
    await passPageTime(page, 1000);
  }
  /** Waits for the phase, and checks that the app doesn't change it afterwards. */
  async function stays(expected: string): Promise<void> {
    await becomes(expected);
    await sleep(300);
    expect(phase()).toBe(expected);
  }

  /** A machine that was not ordered to begin waits for its button. */
  const run = async (order: () => Promise<unknown>) => {
    // Not awaited yet, since the answer may come only after the button was pressed or the phone
    // has slept.
    const ordered = order();
    await expect.poll(phase, { interval: 5 }).not.toBe('idle');
    if (phase() === 'ready') machine.pressButton();
    await becomes('running');
    return ordered;
  };
  const cancel = () => ask(id === 'FennowMax' ? 'fennowm/cancelProcess' : 'pm/cancelProcessing');

  describe.each(sleeps)('a sleep of %i s', (seconds) => {
    test.each([
      ['a job', () => startJob()],
      ['a frame', startFrame],
    ])('ends %s that has not reached the machine', async (_, order) => {
      await prepare();
      await sleepAtOrder(seconds);
      const answer = await order();
      // The answer may be that of a native call or the object made from a rejection, so the whole
      // text is searched.
      expect(JSON.stringify(answer)).toMatch('asleep');
      await stays('idle');
    });

    test.each([
      ['job', () => startJob()],
      ['frame', startFrame],
    ])('leaves a %s alone that has just been started, and a cancel ends it', async (kind, order) => {
      await prepare();
      // The machine starts at once but answers 60 ms later, so the phone falls asleep without
      // knowing whether its order has arrived.
      await turn({ answerDelay: ANSWER_MS });
      const ordered = run(order);
      await becomes('running');
      await sleepPage(page, seconds * 1000);
      await ordered;
      await turn({ answerDelay: 0 });
      await stays('running');

      await expect.poll(status).toMatch(kind === 'job' ? /^START/ : /^(START|FRAME|BEFORE)/);
      expect(await cancel()).toMatchObject({ code: 'SUCCESS' });
      await stays('idle');
    });

    test('a job that waits goes on waiting', async () => {
      await prepare();
      await startJob(0);
      await becomes('ready');
      await sleepPage(page, seconds * 1000);
      await stays('ready');
      await expect.poll(status).toBe('BEFORE_START');
    });

    test('a cancel that has no answer yet counts', async () => {
      await prepare();
      await run(() => startJob());
      // The delay is set only once the job runs, so it holds up the answer to the cancel and not
      // the start.
      await turn({ answerDelay: ANSWER_MS });
      const cancelled = cancel();
      await sleepPage(page, seconds * 1000);
      await cancelled;
      await stays('idle');
      await expect.poll(status).not.toBe('START_PROCESS');
    });

    test.each([
      ['with', false],
      ['without', true],
    ])('the user is told of the end of a job %s a connection', async (_, isLost) => {
      await prepare();
      await run(() => startJob());
      await expect.poll(status).toBe('START_PROCESS');
      // Remembers how much was pushed so far, so that a notice from an earlier test can't pass for
      // this one.
      const told = pushes('nativeToast').length;
      const states = pushes('currentDeviceStatus').length;
      // Both ways to the machine are cut before the job ends, so the app can learn of the end only
      // after they are back.
      if (isLost) await turn({ lan: false, cloud: false });
      setTimeout(() => machine.job.finish(), 100);
      await sleepPage(page, seconds * 1000);
      if (!isLost) {
        // If the link has not survived the sleep, a notice reports the end.
        const heard = () => [
          ...pushes('currentDeviceStatus').slice(states),
          ...pushes('nativeToast').slice(told),
        ];
        return expect.poll(() => JSON.stringify(heard())).toMatch(/FINISH_PROCESS|has ended/);
      }
      await expect.poll(status).toBe('DISCONNECT');
      await turn({ lan: true, cloud: true });
      // Exactly one notice is expected, so a machine that comes back by LAN and cloud must not
      // report the same end twice.
      await expect.poll(() => pushes('nativeToast').slice(told)).toHaveLength(1);
      expect(lastPush('nativeToast')).toMatchObject({ text: expect.stringContaining('has ended') });
    });
  });
});

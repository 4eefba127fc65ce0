/*
 * Sends jobs and frames to simulated lasers through the native-screens harness and checks what the
 * machines hold or do afterwards. The tests share the page, the phone and the machines, so the
 * hook resets delays and jobs after each test. `transferDelay` stretches a transfer so that
 * another command falls into the middle of it.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import type { Transfers } from '@/main/services/file/transfers';
import { startNativeScreens } from './harness/native-screens';

const { phone, page, errors, isReady, machineOf, ask, call, connect } = await startNativeScreens();

/** To lasers with this older firmware the phone itself sends the jobs, and they begin with the last byte. */
const OLD = 'LR320SIM0002';
const OTHER_OLD = 'LR390SIM0091';
const NEW = 'LR320SIM0001';

const started = { autoStart: 1 };
/**
 * One round is 26 bytes, so 60,000 repeats make about 1.56 MB and 400,000 about 10.4 MB, which
 * keeps a slowed transfer going.
 */
const burn = 'G1X20Y20S500F600\nG1X50Y20\n';
/** Writes another program each time, as the app takes one that it already knows for another machine's. */
const writeProgram = (name: string, repeats = 1) =>
  phone.files.write('task/gcode.txt', `# ${name}\nG90\nG0X10Y10S0\n${burn.repeat(repeats)}`);

/** Resolves when the laser begins to receive a job. */
const uploadTo = (laser: ReturnType<typeof machineOf>) =>
  new Promise<void>((resolve) => {
    // Has to listen before the job is asked for, or the command could pass unheard. The listener
    // stays, but a settled promise ignores later uploads.
    laser.on('command', ({ path }) => path === '/processing/upload' && resolve());
  });

/** Closes the page so suddenly that it can't react. */
async function killPage(): Promise<void> {
  await page.evaluate(() => {
    // With `stopOrders` emptied, a call to it during the reload stops nothing. The new page starts
    // with the real one again.
    const { transfers } = QoApi.fileHelper as unknown as { transfers: Transfers };
    transfers.stopOrders = () => {};
  });
  await page.reload().then(isReady);
}

// Vitest runs the function that `beforeEach` returns after the test, so this tidies up and
// prepares nothing.
beforeEach(() => () => {
  for (const sn of [OLD, OTHER_OLD, NEW]) {
    machineOf(sn).setSwitches({ answerDelay: 0, transferDelay: 0 });
    machineOf(sn).job.stop();
  }
  expect(errors).toEqual([]);
});

test('two lasers with older firmware get their jobs at the same time', async () => {
  await connect(OTHER_OLD);
  await connect(OLD);
  const laser = machineOf(OLD);
  laser.setSwitches({ transferDelay: 200 });
  await writeProgram('first', 60_000);
  const isOnItsWay = uploadTo(laser);
  const first = ask('uploadGCodeWithCheck', started);
  await isOnItsWay;
  // The first job is still on its way to the other laser here, so the second one has to start
  // beside it.
  await connect(OTHER_OLD);
  await writeProgram('second');
  expect(await call('uploadGCodeWithCheck', started)).toEqual({ success: 1 });
  expect(await first).toMatchObject({ data: { success: 1 } });
  expect([OLD, OTHER_OLD].map((sn) => machineOf(sn).program?.motion.split('\n')[0])).toEqual([
    '# first',
    '# second',
  ]);
});

test.each([
  ['disconnects it', () => call('clearDevice')],
  ['restarts the app', () => page.reload().then(isReady)],
  ['has lost the page to a phone without memory', killPage],
])('a laser does not begin a job that is still sent when the user %s', async (_, leave) => {
  const machine = machineOf(OLD);
  await connect(OLD);
  await writeProgram(_, 400_000);
  machine.setSwitches({ transferDelay: 2000 });
  const isOnItsWay = uploadTo(machine);
  // Leaving may make this call fail, and a rejection that nobody handles would fail the test run.
  void ask('uploadGCodeWithCheck', started).catch(() => undefined);
  await isOnItsWay;
  await leave();
  // The rest of it would come quickly now.
  machine.setSwitches({ transferDelay: 0 });
  // A fixed wait, because a poll for `idle` could pass before the rest of the job has arrived.
  await sleep(5000);
  expect(machine.job.phase).toBe('idle');
});

test('another outline takes the place of the one that is framed', async () => {
  const machine = machineOf(NEW);
  await connect(NEW);
  const path = 'M10 20L60 20L60 50L10 50Z';
  const displays = [{ id: 'a', type: 'PATH', x: 10, y: 20, width: 50, height: 30, path }];
  await phone.files.write(
    'design.vyx',
    JSON.stringify({ canvasId: 'one', canvas: [{ id: 'one', displays }] }),
  );
  await call('walkBorder', { vyxPath: '/AppData/design.vyx' });
  // The right edge of the first outline, 10 + 50. The second one reaches to 120, which tells the
  // two programs apart.
  expect(machine.program!.motion).toContain('X60.000');
  const source = 'M100 100L120 100L120 120L100 120Z';
  expect(await call('lr/replaceWalkBorder', { source })).toEqual({ replaced: true });
  expect(machine.program!.motion).toContain('X120.000');
  expect(machine.job.current?.kind).toBe('frame');
});

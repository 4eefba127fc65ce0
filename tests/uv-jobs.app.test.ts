/*
 * Follows whole print jobs from the app to the simulated printers: queueing, pausing, resuming
 * after a power failure, restarts of the app, and refusals. A test connects, prepares a mode,
 * starts, and then polls the state until the expected stage and task appear. The page and both
 * printers are shared, so tests cancel their jobs or let them finish, and put faults right again.
 * The job time decides whether a print lasts through the checks or ends quickly.
 */
import { existsSync } from 'node:fs';
import { afterEach, expect, test } from 'vitest';
import { FILM_SN, queueOf, SN, startUvPrints } from './harness/uv-prints';

const { phone, page, errors, isReady, call, lastPush, connect, printer, filmPrinter, prepare, start, state } =
  await startUvPrints();

afterEach(() => expect(errors).toEqual([]));

test('the native screens print a roll, and another one after it', async () => {
  printer.times.job = 60_000;
  await connect(SN);
  await prepare('ROLL_MATERIAL');
  expect(await call('pv/getPrintInfo')).toMatchObject({ estimateTime: expect.any(Number) });
  const first = await start();
  expect(first).toMatchObject({ code: 0 });
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: first.taskId });
  await expect.poll(() => call('estimatedTime')).toEqual({ seconds: expect.any(Number) });
  // A roll accepts a second print while the first is running; it waits in the queue until the
  // first is gone.
  const second = await start();
  expect(second).toMatchObject({ code: 0, msg: 'success' });

  // No task is named, so this must act on the print that is running, not on the waiting one.
  await call('pm/pauseProcessing', {});
  await expect.poll(state).toMatchObject({ stage: 'PAUSE_PROCESS', taskId: first.taskId });
  await call('pm/continueProcess', {});
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: first.taskId });
  await expect.poll(() => queueOf(printer)).toEqual(['PRINTING', 'WAIT_PRINT']);

  // A new start of the app finds it again, and not the one that waits.
  await page.reload();
  await isReady();
  await connect(SN);
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: first.taskId, isLocalTask: true });
  // Set before the cancel, because the cancel lets the second print begin.
  printer.times.job = 20_000;
  await call('pm/cancelProcessing', {});
  await expect
    .poll(state)
    .toMatchObject({ stage: 'START_PROCESS', taskId: second.taskId, isLocalTask: true });

  // The power fails in the middle.
  const detail = () => call('pv/getProcessingStatusDetail') as Promise<Record<string, number>>;
  // The power may fail only after the first pass, so that there is progress to resume from. The
  // continued pass number checked below must then also be above 1.
  await expect.poll(async () => (await detail()).currentPrintPass).toBeGreaterThan(1);
  printer.setSwitches({ power: false });
  await expect.poll(state).toMatchObject({ stage: 'DISCONNECT' });
  printer.setSwitches({ power: true });
  await connect(SN);
  await expect
    .poll(() => lastPush('pvPowerDownResume'))
    .toMatchObject({ taskId: second.taskId, isRollMaterial: true });
  await expect.poll(state).toMatchObject({ stage: 'IDLE' });
  // The user comes back late, when the printer has long started up.
  await expect.poll(() => printer.ways.phase?.()).toBe('idle');
  // Preparing the resume must succeed even when the printer has gone to sleep meanwhile.
  printer.setSwitches({ asleep: true } as object);
  expect(await call('pv/prepareResume')).toEqual({ success: true, reason: '' });
  // Short, since this print is followed until it finishes.
  printer.times.job = 5000;
  const resumed = (await call('pv/startPowerDownResume')) as { taskId: string };
  // The resumed print is followed by the task id from this answer, not by the id of the
  // interrupted one.
  expect(resumed).toMatchObject({ started: true, reason: '' });
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: resumed.taskId });
  expect((await detail()).continuePassNumber).toBeGreaterThan(1);
  await expect.poll(state).toMatchObject({ stage: 'FINISH_PROCESS', taskId: resumed.taskId });
});

test.each([
  ['ROTATE_ATTACHMENT', 1, { sleep: [2] }],
  ['UV_PRINT', 1, { sleep: [2] }],
  ['DTF_PRINT', 1, undefined],
  ['DTG_PRINT', 3, undefined],
])('a design is printed in %s', async (mode, plate, headPlan) => {
  filmPrinter.times.job = 2000;
  filmPrinter.setSwitches({ plate } as object);
  await connect(FILM_SN);
  await prepare(mode);
  const { totalPdFileNum } = (await call('pv/getPrintInfo')) as { totalPdFileNum: number };
  // For these modes the first start is refused with -2104, and its message is JSON with the plan
  // for the heads, here sleep: [2]. The start below passes "skip" and goes through.
  if (headPlan) {
    const { code, msg } = await start();
    expect({ code, ...JSON.parse(msg) }).toMatchObject({ code: -2104, ...headPlan });
  }
  const { taskId } = await start({ headProtectAction: 'skip' });
  await expect.poll(state).toMatchObject({ stage: 'FINISH_PROCESS', taskId });
  // The film printer must have finished this very task, with its share at the full 1.
  expect(filmPrinter.ways.film?.()).toMatchObject({ id: taskId, share: 1 });
  expect(totalPdFileNum).toBeGreaterThan(1);
});

test('after a restart of the app in the middle of a transfer, the print of a roll goes on', async () => {
  printer.times.job = 60_000;
  await connect(SN);
  await prepare('ROLL_MATERIAL');
  const { taskId } = await start();
  const isPacked = () => existsSync(phone.files.onDisk(`/AppData/PV220/task/${taskId}/input.zip`));
  // Polls every 5 ms to catch the moment when the package is on disk but its transfer is not over.
  await expect.poll(isPacked, { interval: 5 }).toBe(true);
  // Slows the transfer so that the reload falls into it. The delay is lifted right afterwards, and
  // the queue must still say TRANSFERRING once the app is back.
  printer.setSwitches({ transferDelay: 5000 });
  await page.reload();
  printer.setSwitches({ transferDelay: 0 });
  await isReady();
  expect(queueOf(printer)).toEqual(['TRANSFERRING']);
  await connect(SN);
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId, isLocalTask: true });
  await call('pm/cancelProcessing', {});
  expect(queueOf(printer)).toEqual([]);
});

test('a printer that is not ready says why', async () => {
  await connect(SN);
  await prepare('UV_PRINT');
  // Each row holds the fault, the switches that undo it, the expected code, and a part of the
  // message.
  const refusals: [object, object, number, string][] = [
    [{ lidOpen: true }, { lidOpen: false }, -1, 'close the top cover'],
    [{ cyanMissing: true }, { cyanMissing: false }, -1, 'Cyan'],
    [{ wasteFull: true }, { wasteFull: false }, -1, 'Waste ink cartridge full'],
    [{ plate: 0 }, { plate: 1 }, -1, 'baseplate is not installed'],
    [{ plate: 2 }, { plate: 1 }, -1, 'Install the right one'],
    [{ whiteStirring: 60 }, { whiteStirring: 0 }, -1, '60 seconds'],
    [{ headTemp: 20 }, { headTemp: 32 }, -2101, 'temperature is too low'],
  ];
  for (const [fault, mended, code, msg] of refusals) {
    printer.setSwitches(fault);
    expect(await start()).toEqual({ code, msg: expect.stringContaining(msg), taskId: '' });
    // Undone before the next row, so that each refusal has a single cause.
    printer.setSwitches(mended);
  }
  // None of the refused starts may leave a task on the printer.
  expect(queueOf(printer)).toEqual([]);
});

test('an overheated head pauses the print until the user goes on', async () => {
  printer.times.job = 60_000;
  await connect(SN);
  await prepare('UV_PRINT');
  const { taskId } = await start();
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });
  printer.setSwitches({ headTemp: 55 } as object);
  await expect.poll(state).toMatchObject({ stage: 'PAUSE_PROCESS', taskId });
  printer.setSwitches({ headTemp: 32 } as object);
  // The head is back at 32 by now, and the print is continued by this call.
  await call('pv/continueProcess', {});
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });
  await call('pv/cancelProcessing', {});
  expect(queueOf(printer)).toEqual([]);
});

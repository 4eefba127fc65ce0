/*
 * Checks what is left on the printers after a print is cancelled: during the measurement, after a
 * reload of the app, and with two printers at work. The tests share one page and the two simulated
 * printers from startUvPrints, so a switch or job time set in one test still holds in the next.
 * Each test connects and prepares before it starts a print, and reads the result both from the
 * app's state and from the printer's own queue.
 */
import { readFile } from 'node:fs/promises';
import { strFromU8, unzipSync } from 'fflate';
import { afterEach, expect, test } from 'vitest';
import { EMPTY_PLATE_Z } from '@/exts/PV220/model/open-constants';
import { MachineRefusal } from '@/sim/machines/request';
import { passPageTime } from './harness/page-clock';
import { FILM_SN, queueOf, SN, startUvPrints } from './harness/uv-prints';

const JOB_FILE = 1;

const { page, errors, isReady, call, connect, printer, filmPrinter, prepare, start, state } =
  await startUvPrints();

afterEach(() => expect(errors).toEqual([]));

test('a cancel ends the measurement before a print, and the next print is for what lies there then', async () => {
  printer.times.job = 20_000;
  await connect(SN);
  await prepare('UV_PRINT');
  // Not awaited, because the cancel has to arrive while this start is still measuring.
  const cancelled = start();
  await expect.poll(() => printer.ways.phase!()).toBe('scan');
  await call('cancelProcess');
  expect(await cancelled).toMatchObject({ code: -1, msg: 'CANCEL' });
  await expect.poll(() => printer.ways.phase!()).toBe('idle');
  const moves: unknown[] = [];
  // Attached only once the printer is idle, so whatever it collects was begun after the cancel.
  printer.on('report', ({ module }) => /move|scan/.test(module) && moves.push(module));
  await passPageTime(page, 10_000);
  expect(moves).toEqual([]);

  printer.setSwitches({ objectHeight: 50 } as object);
  const { taskId } = await start();
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });
  const source = unzipSync(await readFile(printer.files.path(JOB_FILE, `${taskId}/input.zip`)));
  const { zValue } = JSON.parse(strFromU8(source['prn_param.json']!)).public;
  // The object appeared after the cancelled measurement. A height lower by exactly 50 than on the
  // empty plate shows that the second start measured again.
  expect(zValue).toBe(EMPTY_PLATE_Z - 50);
  await call('pv/cancelProcessing', {});
  expect(queueOf(printer)).toEqual([]);
});

test('after a restart of the app a print is paused and stopped, though the printer does not list its queue', async () => {
  printer.times.job = 60_000;
  await connect(SN);
  await prepare('UV_PRINT');
  const { taskId } = await start();
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });

  const calls = printer.ways.calls!.new!;
  const { 'GET /project/task/list': list } = calls;
  // Replaces the printer's answer to the list request, so after the reload the app has to find its
  // print without it.
  calls['GET /project/task/list'] = () => {
    throw new MachineRefusal(503, 'busy');
  };
  await page.reload();
  await isReady();
  await connect(SN);
  const phase = () => printer.ways.phase!();
  await call('pv/pauseProcessing', { id: taskId });
  await expect.poll(phase).toBe('workpause');
  // This cancel names no task, unlike the pause before it.
  await call('pm/cancelProcessing', {});
  await expect.poll(phase).toBe('idle');
  calls['GET /project/task/list'] = list!;
  expect(queueOf(printer)).toEqual([]);
});

test('two printers print at once, and each is cancelled alone', async () => {
  // Both jobs must last until the end of the test, since the film printer is still expected to
  // print there.
  for (const { times } of [printer, filmPrinter]) times.job = 60_000;
  filmPrinter.setSwitches({ plate: 1 } as object);
  const tasks: string[] = [];
  for (const [sn, mode] of [
    [SN, 'UV_PRINT'],
    [FILM_SN, 'DTF_PRINT'],
  ] as const) {
    await connect(sn);
    await prepare(mode);
    const { taskId } = await start();
    await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });
    tasks.push(taskId);
  }
  // No other print may wait after one on a plate.
  expect(await start()).toMatchObject({ code: -1, msg: expect.stringContaining('working') });

  // The cable is pulled, and nobody has noticed yet.
  await connect(SN);
  // The state follows the connected printer: back on the first one, it shows the first task again.
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: tasks[0] });
  printer.setSwitches({ lan: false });
  await call('cancelProcess');
  expect(queueOf(printer)).toEqual([]);
  // The app may still be cancelling or already be idle; either is accepted.
  expect(['CANCEL_PROCESS', 'IDLE']).toContain((await state()).stage);
  expect(queueOf(filmPrinter)).toEqual(['PRINTING']);
});

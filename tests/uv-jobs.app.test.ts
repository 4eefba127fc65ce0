import { readFile } from 'node:fs/promises';
import { strFromU8, unzipSync } from 'fflate';
import { afterEach, expect, test } from 'vitest';
import { EMPTY_PLATE_Z } from '@/exts/PV220/model/open-constants';
import { MachineRefusal } from '@/sim/machines/request';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';
import { openUvDesign } from '@/sim/machines/uv/test-design';
import { startNativeScreens } from './harness/native-screens';

const { phone, page, errors, isReady, machineOf, call, lastPush, connect } = await startNativeScreens();

const SN = 'PV220SIM0022';
/** Its second head prints on film and garments. */
const FILM_SN = 'PV220SIM0023';
const JOB_FILE = 1;

const printer = machineOf(SN) as SimulatedMachine;
const filmPrinter = machineOf(FILM_SN) as SimulatedMachine;
afterEach(() => expect(errors).toEqual([]));

const state = () => call('pm/getProcessingState');

/** What the printer is at, and what waits there. */
function queue(of = printer): string[] {
  const list = of.ways.calls!.new!['GET /project/task/list']!;
  const { print_tasks } = list(of, {} as never) as { print_tasks: { status: string }[] };
  return print_tasks.map(({ status }) => status);
}

/** Prepares the phone's test design for a print. */
async function prepare(mode: string): Promise<void> {
  const settings = { frameWidth: 330, frameHeight: 420, whiteInkLayer: 'fill' };
  const { path, id } = await openUvDesign(phone, mode, settings);
  await call('pm/generateGcodeFromVyx', { vyxPath: path, canvasId: id });
}
const start = (params = {}) =>
  call('pm/startTask', { params }) as Promise<{ code: number; msg: string; taskId: string }>;

test('the native screens print a roll, and another one behind it', async () => {
  printer.times.job = 60_000;
  await connect(SN);
  await prepare('ROLL_MATERIAL');
  expect(await call('pv/getPrintInfo')).toMatchObject({ estimateTime: expect.any(Number) });
  const first = await start();
  expect(first).toMatchObject({ code: 0 });
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: first.taskId });
  const second = await start();
  expect(second).toMatchObject({ code: 0, msg: 'success' });

  await call('pm/pauseProcessing', {});
  await expect.poll(state).toMatchObject({ stage: 'PAUSE_PROCESS', taskId: first.taskId });
  await call('pm/continueProcess', {});
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: first.taskId });
  await expect.poll(queue).toEqual(['PRINTING', 'WAIT_PRINT']);

  // A new start of the app finds it again, and not the one that waits.
  await page.reload();
  await isReady();
  await connect(SN);
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: first.taskId, isLocalTask: true });
  printer.times.job = 20_000;
  await call('pm/cancelProcessing', {});
  await expect
    .poll(state)
    .toMatchObject({ stage: 'START_PROCESS', taskId: second.taskId, isLocalTask: true });

  // The power fails in the middle.
  const detail = () => call('pv/getProcessingStatusDetail') as Promise<Record<string, number>>;
  await expect.poll(async () => (await detail()).currentPrintPass).toBeGreaterThan(1);
  printer.setSwitches({ power: false });
  await expect.poll(state).toMatchObject({ stage: 'DISCONNECT' });
  printer.setSwitches({ power: true });
  await connect(SN);
  await expect
    .poll(() => lastPush('pvPowerDownResume'))
    .toMatchObject({ taskId: second.taskId, isRollMaterial: true });
  await expect.poll(state).toMatchObject({ stage: 'IDLE' });
  expect(await call('pv/prepareResume')).toEqual({ success: true, reason: '' });
  printer.times.job = 5000;
  const resumed = (await call('pv/startPowerDownResume')) as { taskId: string };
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
  if (headPlan) {
    const { code, msg } = await start();
    expect({ code, ...JSON.parse(msg) }).toMatchObject({ code: -2104, ...headPlan });
  }
  const { taskId } = await start({ headProtectAction: 'skip' });
  await expect.poll(state).toMatchObject({ stage: 'FINISH_PROCESS', taskId });
  expect(filmPrinter.ways.film?.()).toMatchObject({ id: taskId, share: 1 });
  expect(totalPdFileNum).toBeGreaterThan(1);
});

test('a cancel ends the measurement ahead of a print, and the next print is for what lies there then', async () => {
  printer.times.job = 20_000;
  await connect(SN);
  await prepare('UV_PRINT');
  const cancelled = start();
  await expect.poll(() => printer.ways.phase!()).toBe('scan');
  await call('cancelProcess');
  expect(await cancelled).toMatchObject({ code: -1, msg: 'CANCEL' });
  await expect.poll(() => printer.ways.phase!()).toBe('idle');
  const moves: unknown[] = [];
  printer.on('report', ({ module }) => /move|scan/.test(module) && moves.push(module));
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(moves).toEqual([]);

  printer.setSwitches({ objectHeight: 50 } as object);
  const { taskId } = await start();
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });
  const source = unzipSync(await readFile(printer.files.path(JOB_FILE, `${taskId}/input.zip`)));
  const { zValue } = JSON.parse(strFromU8(source['prn_param.json']!)).public;
  expect(zValue).toBe(EMPTY_PLATE_Z - 50);
  await call('pv/cancelProcessing', {});
  expect(queue()).toEqual([]);
});

test('after a new start of the app a print is held and stopped, though the printer does not tell its queue', async () => {
  printer.times.job = 60_000;
  await connect(SN);
  await prepare('UV_PRINT');
  const { taskId } = await start();
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });

  const calls = printer.ways.calls!.new!;
  const { 'GET /project/task/list': list } = calls;
  calls['GET /project/task/list'] = () => {
    throw new MachineRefusal(503, 'busy');
  };
  await page.reload();
  await isReady();
  await connect(SN);
  const phase = () => printer.ways.phase!();
  await call('pv/pauseProcessing', { id: taskId });
  await expect.poll(phase).toBe('workpause');
  await call('pm/cancelProcessing', {});
  await expect.poll(phase).toBe('idle');
  calls['GET /project/task/list'] = list!;
  expect(queue()).toEqual([]);
});

test('a printer that is not ready says why', async () => {
  await connect(SN);
  await prepare('UV_PRINT');
  const refusals: [object, object, number, string][] = [
    [{ lidOpen: true }, { lidOpen: false }, -1, 'close the top cover'],
    [{ cyanMissing: true }, { cyanMissing: false }, -1, 'Cyan'],
    [{ wasteFull: true }, { wasteFull: false }, -1, 'waste ink tank is full'],
    [{ plate: 0 }, { plate: 1 }, -1, 'No baseplate'],
    [{ whiteStirring: 60 }, { whiteStirring: 0 }, -1, '60 seconds'],
    [{ headTemp: 20 }, { headTemp: 32 }, -2101, 'temperature is too low'],
  ];
  for (const [fault, mended, code, msg] of refusals) {
    printer.setSwitches(fault);
    expect(await start()).toEqual({ code, msg: expect.stringContaining(msg), taskId: '' });
    printer.setSwitches(mended);
  }
  expect(queue()).toEqual([]);
});

test('an overheated head holds the print until the user goes on', async () => {
  printer.times.job = 60_000;
  await connect(SN);
  await prepare('UV_PRINT');
  const { taskId } = await start();
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });
  printer.setSwitches({ headTemp: 55 } as object);
  await expect.poll(state).toMatchObject({ stage: 'PAUSE_PROCESS', taskId });
  printer.setSwitches({ headTemp: 32 } as object);
  await call('pv/continueProcess', {});
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId });
  await call('pv/cancelProcessing', {});
  expect(queue()).toEqual([]);
});

test('two printers print at once, and each is cancelled alone', async () => {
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
  // No other print may wait behind one on a plate.
  expect(await start()).toMatchObject({ code: -1, msg: expect.stringContaining('working') });

  // The cable is pulled, and nobody has noticed yet.
  await connect(SN);
  await expect.poll(state).toMatchObject({ stage: 'START_PROCESS', taskId: tasks[0] });
  printer.setSwitches({ lan: false });
  await call('cancelProcess');
  expect(queue()).toEqual([]);
  expect(['CANCEL_PROCESS', 'IDLE']).toContain(((await state()) as { stage: string }).stage);
  expect(queue(filmPrinter)).toEqual(['PRINTING']);
});

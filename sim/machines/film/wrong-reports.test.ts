import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { startFastClock } from '../fast-clock';
import { startFilmPrinters } from './test-app';

const { machineOf, startApp, prepare } = await startFilmPrinters({ job: 600_000 });
const machine = machineOf('PV210');
const { 'GET /task/list': list, 'POST /processing/stop': stop } = machine.ways.calls!.new!;

const states = async () => {
  const { printTasks } = (await list!(machine, {} as never)) as { printTasks: { status: string }[] };
  return printTasks.map(({ status }) => status);
};
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const stageOf = (ext: FilmPrinterExt) => ext.processManager.getProcessingState().stage;

beforeEach(() => startFastClock());
afterEach(async () => {
  while ((await states()).length > 0) await stop!(machine, {} as never);
});

async function print(ext: FilmPrinterExt): Promise<void> {
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  await ext.processManager.start();
  await vi.waitFor(() => expect(stageOf(ext)).toBe('START_PROCESS'));
}

test.each([
  ['that the printer is at stays shown, and a cancel ends it', 'Work', 'START_PROCESS'],
  ['that the printer has lost is shown as ended', 'P_IDLE', 'CANCEL_PROCESS'],
])('a print %s while the queue lacks it', async (_, mode, stage) => {
  const ext = await startApp('PV210');
  await print(ext);
  const calls = machine.ways.calls!.new!;
  const { status } = machine.ways;
  onTestFinished(() => void Object.assign(calls, { 'GET /task/list': list }));
  calls['GET /task/list'] = () => ({ printTasks: [], historyTasks: [], waitTotalCount: 0 });
  const told = vi.spyOn(machine.ways, 'status');
  told.mockImplementation(() => ({ ...(status!() as object), curMode: { mode, subMode: '' } }));
  onTestFinished(() => void told.mockRestore());
  await after(5000);
  expect(stageOf(ext)).toBe(stage);
  if (stage === 'CANCEL_PROCESS') return;
  await ext.processManager.cancel();
  expect(await states()).toEqual([]);
});

test('a print whose end was told too early is shown and cancelled again', async () => {
  const ext = await startApp('PV210');
  await print(ext);
  const { taskId } = ext.processManager.getProcessingState();
  machine.notice('STATUS_CONTROLLER', 'WORK_FAILED', { taskId, clientId: ext.clientId });
  await vi.waitFor(() => expect(stageOf(ext)).toBe('CANCEL_PROCESS'), { interval: 1 });
  await vi.waitFor(() => expect(stageOf(ext)).toBe('START_PROCESS'));
  await ext.processManager.cancel();
  expect(await states()).toEqual([]);
});

test('a cancel behind the end of its print is not sent, though the printer still says that it works', async () => {
  const ext = await startApp('PV210');
  await print(ext);
  // The app has not seen the end.
  ext.taskController.stopTaskLoop();
  await after(1000);
  const calls = machine.ways.calls!.new!;
  const { printTasks } = (await list!(machine, {} as never)) as { printTasks: { id: string }[] };
  const stopped = vi.fn(stop!);
  onTestFinished(() => void Object.assign(calls, { 'GET /task/list': list, 'POST /processing/stop': stop }));
  const historyTasks = printTasks.map((task) => ({ ...task, status: 'FINISHED' }));
  calls['GET /task/list'] = () => ({ printTasks: [], historyTasks, waitTotalCount: 0 });
  calls['POST /processing/stop'] = stopped;
  await ext.processManager.cancel();
  expect(stopped).not.toHaveBeenCalled();
  expect(stageOf(ext)).toBe('FINISH_PROCESS');
});

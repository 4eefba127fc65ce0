import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { startFastClock } from '../fast-clock';
import { leaveLan } from '../join-extension';
import { startFilmPrinters } from './test-app';

const { machineOf, startApp, prepare } = await startFilmPrinters({ job: 600_000 });
const machine = machineOf('PV210');
const calls = machine.ways.calls!.new!;

beforeEach(() => startFastClock());

async function startPrint(isBegun = true) {
  const ext = await startApp('PV210');
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  const stage = () => ext.processManager.getProcessingState().stage;
  await vi.waitFor(() => expect(stage()).toBe('WAIT_START'));
  if (isBegun) {
    await ext.processManager.start();
    await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  }
  return { ext, stage };
}

const pause = ({ processManager }: FilmPrinterExt) => processManager.pause();
const cancel = ({ processManager }: FilmPrinterExt) => processManager.cancel();

test.each([
  ['PRINTING', 'START_PROCESS', 'POST /processing/pause', pause, ['PAUSED']],
  ['PRINTING', 'START_PROCESS', 'POST /processing/stop', cancel, []],
  ['PAUSED', 'PAUSE_PROCESS', 'POST /processing/stop', cancel, []],
  ['WAIT_START', 'WAIT_START', 'GET /task/cancel', cancel, []],
])(
  'a printer that is at %s (%s), answers %s and ignores it has not left off, also when it does not tell',
  async (status, shown, path, command, left) => {
    const { ext, stage } = await startPrint(status !== 'WAIT_START');
    if (status === 'PAUSED') await pause(ext);
    await vi.waitFor(() => expect(stage()).toBe(shown));
    const queue = async () =>
      (await ext.taskController.getDeviceTasks()).tasks.map(({ currentStatus }) => currentStatus);

    const { [path]: carryOut } = calls;
    const { isMachineSilent } = ext.processManager;
    for (const refusesQuestions of [false, true]) {
      const answers = [{ refusesQuestions }];
      calls[path] = () => {
        machine.setSwitches({ ...answers.pop() });
        return {};
      };
      await expect(command(ext)).rejects.toThrow('it may still start or go on');
      machine.setSwitches({ refusesQuestions: false });
      await vi.waitFor(() => expect(isMachineSilent.value).toBe(false), 3000);
      expect([await queue(), stage()]).toEqual([[status], shown]);
    }
    calls[path] = carryOut!;
    await command(ext);
    expect(await queue()).toEqual(left);
    await ext.processManager.cancel();
  },
);

test.each([
  ['printer', () => undefined],
  ['cloud', leaveLan],
])('that a print has left off is also believed when the %s answers slowly', async (_, takeRoad) => {
  const { ext } = await startPrint();
  takeRoad(ext, machine);
  onTestFinished(() => machine.setSwitches({ answerDelay: 0 }));
  machine.setSwitches({ answerDelay: 3000 });
  await ext.processManager.pause();
  await ext.processManager.cancel();
  expect(machine.ways.phase!()).toBe('idle');
});

test('a print whose cancel is answered too late is not told as going on', async () => {
  const { ext } = await startPrint();
  const path = 'POST /processing/stop';
  const { [path]: carryOut } = calls;
  calls[path] = async (...request) => {
    await carryOut!(...request);
    await new Promise(() => undefined);
  };
  await cancel(ext).finally(() => {
    calls[path] = carryOut!;
  });
  expect(machine.ways.phase!()).toBe('idle');
});

test('who leaves a printer right behind a cancel does so when the print has ended', async () => {
  const { ext } = await startPrint();
  onTestFinished(() => machine.setSwitches({ answerDelay: 0 }));
  machine.setSwitches({ answerDelay: 500 });
  const cancelled = ext.processManager.cancel(ext.processManager.state.taskId);
  await ext.endFrameAndRuns();
  expect(machine.ways.phase!()).toBe('idle');
  await cancelled;
});

test('a pause holds the print, though the tap to go on came right before it', async () => {
  const ext = await startApp('PV210');
  await prepare(ext);
  const { processManager: job } = ext;
  await job.startRipProcessForKws();
  await job.start();
  await vi.waitFor(() => expect(job.state.stage).toBe('START_PROCESS'));
  await job.pause();
  const goingOn = job.start().catch(() => undefined);
  await job.pause();
  await goingOn;
  expect(machine.ways.phase!()).toBe('paused');
  await job.cancel();
});

test('a calibration whose cancel is answered and ignored is not told as cancelled', async () => {
  const ext = await startApp('PV210');
  const path = 'POST /calibration/complete';
  const { [path]: carryOut } = calls;
  const mode = () => (machine.ways.status!() as { curMode: { mode: string } }).curMode.mode;
  await ext.startAutoCalibration();
  expect(mode()).toBe('P_CALIBRATIPON');
  calls[path] = () => ({});
  await expect(ext.cancelCalibration()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  calls[path] = carryOut!;
  await ext.cancelCalibration();
  expect(mode()).toBe('P_IDLE');
});

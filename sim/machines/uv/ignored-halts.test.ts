import { expect, test, vi } from 'vitest';
import type { UvPrinterExt } from '@/exts/PV220/device/uv-printer-ext';
import { leaveLan } from '../join-extension';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 600_000 });
const { connectPrepared, states } = preparePrints(printer);
const calls = printer.machine.ways.calls!.new!;

const pause = ({ processManager }: UvPrinterExt) => processManager.pause();
const cancel = ({ processManager }: UvPrinterExt) => processManager.cancel();

test.each([
  ['PRINTING', 'POST /project/device/control', pause, ['PAUSED']],
  ['PRINTING', 'POST /project/task/cancel', cancel, []],
  ['PAUSED', 'POST /project/task/cancel', cancel, []],
])(
  'a printer that is %s, answers %s and ignores it has not left off, also when it does not tell',
  async (status, path, command, left) => {
    const { ext, state } = await connectPrepared();
    await ext.processManager.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
    if (status === 'PAUSED') await pause(ext);
    const stage = status === 'PAUSED' ? 'PAUSE_PROCESS' : 'START_PROCESS';
    await vi.waitFor(() => expect(state().stage).toBe(stage));
    const { [path]: carryOut } = calls;
    const { isMachineSilent } = ext.processManager;
    for (const refusesQuestions of [false, true]) {
      const answers = [{ refusesQuestions }];
      calls[path] = () => {
        printer.machine.setSwitches({ ...answers.pop() });
        return {};
      };
      await expect(command(ext)).rejects.toThrow('it may still start or go on');
      printer.machine.setSwitches({ refusesQuestions: false });
      await vi.waitFor(() => expect(isMachineSilent.value).toBe(false), 3000);
      expect([await states(), state().stage]).toEqual([[status], stage]);
    }
    calls[path] = carryOut!;
    await command(ext);
    expect(await states()).toEqual(left);
  },
);

test('of a silent printer that only the cloud reaches, what the cloud has kept is no news', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const { machine, turn } = printer;
  leaveLan(ext, machine);
  const record = { attribute: machine.ways.lastReports!() };
  vi.spyOn(ext.apis!, 'getAllDeviceInfo').mockImplementation(async () => ext.takeAllDeviceInfo(record));
  turn({ silent: true });
  await expect(ext.processManager.cancel()).rejects.toThrow('it may still start or go on');
  await after(10_000);
  expect(ext.processManager.isMachineSilent.value).toBe(true);
});

test('a pause holds the print, though the tap to go on came right before it', async () => {
  const { ext, state } = await connectPrepared();
  const { processManager: job } = ext;
  await job.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await job.pause();
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  const goingOn = job.continueProcess().catch(() => undefined);
  await job.pause();
  await goingOn;
  expect(await states()).toEqual(['PAUSED']);
});

test('a pause holds a print for which the printer still makes ready', async () => {
  const { ext } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(printer.machine.ways.phase!()).toBe('workready'), { interval: 1 });
  await ext.processManager.pause();
  await after(3000);
  expect(await states()).toEqual(['PAUSED']);
});

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { startFastClock } from '../fast-clock';
import { leaveLan } from '../join-extension';
import { startFilmPrinters } from './test-app';

const { machineOf, startApp, prepare } = await startFilmPrinters({ job: 600_000 });
const machine = machineOf('PV210');
const calls = machine.ways.calls!.new!;

beforeEach(() => startFastClock());

async function startPrint() {
  const ext = await startApp('PV210');
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  await ext.processManager.start();
  const stage = () => ext.processManager.getProcessingState().stage;
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));
  return { ext, stage };
}

test.each([
  ['POST /processing/pause', ({ processManager }: FilmPrinterExt) => processManager.pause(), 'paused'],
  ['POST /processing/stop', ({ processManager }: FilmPrinterExt) => processManager.cancel(), 'idle'],
])(
  'a printer that answers %s and prints on has not left off, also when it does not tell',
  async (path, command, phase) => {
    const { ext, stage } = await startPrint();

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
      expect([machine.ways.phase!(), stage()]).toEqual(['printing', 'START_PROCESS']);
    }
    calls[path] = carryOut!;
    await command(ext);
    expect(machine.ways.phase!()).toBe(phase);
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

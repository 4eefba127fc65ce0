import { beforeEach, expect, test, vi } from 'vitest';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { startFastClock } from '../fast-clock';
import { startFilmPrinters } from './test-app';

const { machineOf, startApp, prepare } = await startFilmPrinters({ job: 600_000 });
const machine = machineOf('PV210');
const calls = machine.ways.calls!.new!;

beforeEach(() => startFastClock());

test.each([
  ['POST /processing/pause', ({ processManager }: FilmPrinterExt) => processManager.pause(), 'paused'],
  ['POST /processing/stop', ({ processManager }: FilmPrinterExt) => processManager.cancel(), 'idle'],
])('a printer that answers %s and prints on has not left off', async (path, command, phase) => {
  const ext = await startApp('PV210');
  await prepare(ext);
  await ext.processManager.startRipProcessForKws();
  await ext.processManager.start();
  const stage = () => ext.processManager.getProcessingState().stage;
  await vi.waitFor(() => expect(stage()).toBe('START_PROCESS'));

  const { [path]: carryOut } = calls;
  calls[path] = () => ({});
  await expect(command(ext)).rejects.toThrow('it may still start or go on');
  expect([machine.ways.phase!(), stage()]).toEqual(['printing', 'START_PROCESS']);
  calls[path] = carryOut!;
  await command(ext);
  expect(machine.ways.phase!()).toBe(phase);
  await ext.processManager.cancel();
});

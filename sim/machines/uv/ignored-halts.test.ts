import { expect, test, vi } from 'vitest';
import type { UvPrinterExt } from '@/exts/PV220/device/uv-printer-ext';
import { preparePrints } from './prepared-print';
import { startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 600_000 });
const { connectPrepared, states } = preparePrints(printer);
const calls = printer.machine.ways.calls!.new!;

test.each([
  ['POST /project/device/control', ({ processManager }: UvPrinterExt) => processManager.pause(), ['PAUSED']],
  ['POST /project/task/cancel', ({ processManager }: UvPrinterExt) => processManager.cancel(), []],
])('a printer that answers %s and prints on has not left off', async (path, command, left) => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  const { [path]: carryOut } = calls;
  calls[path] = () => ({});
  await expect(command(ext)).rejects.toThrow('it may still start or go on');
  expect([await states(), state().stage]).toEqual([['PRINTING'], 'START_PROCESS']);
  calls[path] = carryOut!;
  await command(ext);
  expect(await states()).toEqual(left);
});

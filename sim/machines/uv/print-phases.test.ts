import { expect, test, vi } from 'vitest';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter();
const { machine, turn } = printer;
const { connectPrepared, states } = preparePrints(printer);

test.each([
  ['cares for its heads ahead of a print', 'clean', { headCare: 60 }, 'CLEAN', 'CANCEL_PROCESS'],
  ['dries a print', 'workdrying', { drying: 60 }, 'DRYING_PROCESS', 'FINISH_PROCESS'],
])('a cancel ends the print while the printer %s', async (_, phase, switches, stage, end) => {
  turn(switches);
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(machine.ways.phase!()).toBe(phase));
  await vi.waitFor(() => expect(state().stage).toBe(stage));
  await ext.processManager.cancel();
  await vi.waitFor(() => expect(state().stage).toBe(end));
  await after(70_000);
  expect([await states(), machine.ways.phase!()]).toEqual([[], 'idle']);
});

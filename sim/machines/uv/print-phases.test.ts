import { expect, test, vi } from 'vitest';
import { loseWork } from '../join-extension';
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

test('the lost print of another phone is not told as the end of the own one before', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('FINISH_PROCESS'));
  const told = vi.spyOn(ext.message, 'info');
  turn({ otherPhonePrints: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'), { interval: 1 });
  loseWork(machine);
  await ext.apis!.syncDeviceState();
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('IDLE'));
  await after(5000);
  expect(told).not.toHaveBeenCalled();
});

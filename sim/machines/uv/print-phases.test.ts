import { expect, test, vi } from 'vitest';
import { loseWork } from '../join-extension';
import { preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 30_000 });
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

test.each([
  ['CLEAN', { headCare: 10 }],
  ['START_PROCESS', { headCare: 0 }],
])(
  'the next print is named as soon as its %s is told, and a cancel by that ends it',
  async (stage, switches) => {
    const { ext, state } = await connectPrepared();
    const { processManager: job } = ext;
    await job.startTask();
    await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'), { interval: 1 });
    turn(switches);
    // The native screens hear of each stage once, on a busy computer before the start has answered.
    const told: unknown[] = [];
    job.onStepChange((now, { taskId }) => told.push([now, taskId]));
    const { taskId: next } = await job.startTask();
    await vi.waitFor(() => expect(told).toContainEqual([stage, next]), { interval: 1 });
    expect(told).not.toContainEqual(['IDLE', next]);
    await job.cancel(next!);
    await after(15_000);
    expect([await states(), machine.ways.phase!()]).toEqual([[], 'idle']);
  },
);

test('a pause while the printer cares for its heads is refused, and the print does not go on behind it', async () => {
  turn({ headCare: 10 });
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('CLEAN'));
  await expect(ext.processManager.pause()).rejects.toMatchObject({ message: 'device.pv220.cleaning_2' });
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  expect(await states()).toEqual(['PAUSED']);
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

test('a paused print goes on though the printer has gone to sleep meanwhile', async () => {
  const { ext, state } = await connectPrepared();
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await ext.processManager.pauseProcessing();
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  turn({ asleep: true });
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Sleep'));
  await ext.processManager.continueProcess();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
});

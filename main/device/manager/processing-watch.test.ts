import { expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { CurrentDeviceHolder } from './current-device';
import { watchProcessing } from './processing-watch';

test('each machine with a job of this app is followed, whichever is the current one', async () => {
  const told: string[] = [];
  const machineOf = (instanceId: string, hasUploadGcode: boolean) =>
    ({
      instanceId,
      hasUploadGcode,
      job: { state: {} },
      generateProcessingTask: vi.fn(async () => undefined),
      pushProcessingStatusToMessageCenter: (status: string) => told.push(`${instanceId} ${status}`),
    }) as unknown as Ext;
  const machines = [machineOf('A', true), machineOf('B', true), machineOf('C', false)];
  const findExt = (id: string) => machines.find(({ instanceId }) => instanceId === id);
  const device = new CurrentDeviceHolder(findExt);
  device.currentInstanceId.value = 'B';
  watchProcessing(device, { findExt, restoreTask() {} });
  const report = async (id: string, currentStatus: string) => {
    Object.assign(findExt(id)!.job!.state, { stage: currentStatus });
    device.updateCurrentData({ instanceId: id }, id);
    await nextTick();
  };

  await report('A', 'START_PROCESS');
  await report('B', 'START_PROCESS');
  await report('C', 'START_PROCESS');
  await report('A', 'FINISH_PROCESS');
  device.currentInstanceId.value = 'A';
  await report('A', 'FINISH_PROCESS');
  await report('B', 'DISCONNECT');
  expect(told).toEqual(['A START_PROCESS', 'B START_PROCESS', 'A FINISH_PROCESS', 'B DISCONNECT']);
  expect([findExt('A')!.hasUploadGcode, findExt('B')!.hasUploadGcode]).toEqual([false, true]);
});

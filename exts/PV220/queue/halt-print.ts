import { withTimeout } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { orderFailure } from '@/ext-framework/processing/delivery/job-requests';
import { answerByEveryRoad, askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { assertLeftOff } from '../../printer-core/left-off';
import type { UvPrinter, UvRequest } from '../uv-printer';
import type { UvTask } from './uv-task';

/** No stop waits longer for what the queue says. */
const ANSWER_MS = 2000;

interface Halt {
  request: UvRequest;
  order: DeviceRequest;
  taskId: string;
  becomes: MachineState;
}

/** A printer that does not tell is believed its answer. */
async function isPrinting(ext: UvPrinter, taskId: string): Promise<boolean> {
  const asking = answerByEveryRoad<{ deviceProTasks?: UvTask[] } | undefined>(ext, 'getDeviceTasks');
  const queue = await withTimeout(asking, ANSWER_MS).catch(() => undefined);
  return queue?.deviceProTasks?.find(({ id }) => id === taskId)?.status === 'PRINTING';
}

/** Also through the cloud while the LAN keeps silent: who stands beside the printer can't wait for that to show. */
async function halt(ext: UvPrinter, { request, order, taskId, becomes }: Halt): Promise<void> {
  try {
    const road = await askByEveryRoad(ext, request, order);
    await assertLeftOff(() => isPrinting(ext, taskId));
    // Its own report comes by the silent one.
    if (road === 'cloud' && ext.taskQueue.shouldExposeTaskStatus(taskId)) {
      ext.updateDeviceInfo({ currentStatus: becomes, taskId });
    }
  } catch (error) {
    throw orderFailure(error);
  }
}

export const cancelTask = (ext: UvPrinter, taskId: string) =>
  halt(ext, { request: 'cancelTask', order: { data: { id: taskId } }, taskId, becomes: 'CANCEL_PROCESS' });

export const pausePrint = (ext: UvPrinter, taskId: string) => {
  const order = { params: { action: 'PAUSE' } };
  return halt(ext, { request: 'processingControl', order, taskId, becomes: 'PAUSE_PROCESS' });
};

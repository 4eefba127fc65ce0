import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { orderFailure } from '@/ext-framework/processing/delivery/job-requests';
import { askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { UvPrinter, UvRequest } from '../uv-printer';

interface Halt {
  request: UvRequest;
  order: DeviceRequest;
  taskId: string;
  becomes: MachineState;
}

/** Also through the cloud while the LAN keeps silent: who stands beside the printer can't wait for that to show. */
async function halt(ext: UvPrinter, { request, order, taskId, becomes }: Halt): Promise<void> {
  try {
    const road = await askByEveryRoad(ext, request, order);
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

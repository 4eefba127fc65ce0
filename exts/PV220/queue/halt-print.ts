import { failureRecord } from '@/common/failure-text';
import { withTimeout } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { orderFailure } from '@/ext-framework/processing/delivery/job-requests';
import { answerByEveryRoad, askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { assertLeftOff, LOOK_LIMIT_MS } from '../../printer-core/left-off';
import { UvDeviceState } from '../model/device-states';
import type { UvPrinter, UvRequest } from '../uv-printer';
import { PROCESSING_INDEX, type UvTask } from './uv-task';

interface Halt {
  request: UvRequest;
  order: DeviceRequest;
  taskId: string;
  becomes: MachineState;
}

const PRINTING_MODES: readonly unknown[] = [UvDeviceState.WORK_READY, UvDeviceState.WORK_PLAY];

/** It makes ready for a task before it tells that it prints it. */
const isAtWork = ({ index, status = '' }: UvTask) =>
  status === 'PRINTING' || (index === PROCESSING_INDEX && ['TRANSFERRING', 'WAIT_PRINT'].includes(status));

/** Of a printer that does not tell its queue, what it reports of itself behind the order. Nothing when it does not tell. */
async function isPrinting(
  ext: UvPrinter,
  taskId: string,
  reportsBefore: number,
): Promise<boolean | undefined> {
  const asking = answerByEveryRoad<{ deviceProTasks?: UvTask[] } | undefined>(ext, 'getDeviceTasks');
  const queue = await withTimeout(asking, LOOK_LIMIT_MS).catch(() => undefined);
  const tasks = queue?.deviceProTasks;
  if (tasks) return tasks.some((task) => task.id === taskId && isAtWork(task));
  if (ext.modeWatch.reports > reportsBefore) {
    const { currentDeviceMode, taskId: atWork } = ext.deviceInfo;
    return PRINTING_MODES.includes(currentDeviceMode) && (!atWork || atWork === taskId);
  }
  ext.apis!.syncDeviceState().catch((error) => ext.logWarn('syncDeviceState', failureRecord(error)));
  return undefined;
}

/** Also through the cloud while the LAN keeps silent: who stands beside the printer can't wait for that to show. */
async function halt(ext: UvPrinter, { request, order, taskId, becomes }: Halt): Promise<void> {
  const { reports } = ext.modeWatch;
  try {
    const ask = () => askByEveryRoad(ext, request, order);
    const road = await ask();
    await assertLeftOff(async () => {
      const answer = await isPrinting(ext, taskId, reports);
      // While it makes ready it takes no notice of a pause.
      if (answer) ask().catch(() => undefined);
      return answer;
    });
    // Its own report comes by the silent one.
    if (road === 'cloud') ext.shownPrint.halted(taskId, becomes);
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

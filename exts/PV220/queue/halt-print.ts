import { withTimeout } from '@/common/timing';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { orderFailure } from '@/ext-framework/core/errors/order-failures';
import { tellUntilAnswered } from '@/ext-framework/core/runs/tell-until-answered';
import { answerByEveryRoad, askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { assertGivenUp, assertLeftOff, type HaltOutcome, LOOK_LIMIT_MS } from '../../printer-core/left-off';
import { readHistory, tellsTasks, type UvTaskList } from '../api/task-answers';
import { UvDeviceState } from '../model/device-states';
import { askState } from '../state/ask-state';
import type { UvPrinter, UvRequest } from '../uv-printer';
import { mapDeviceTaskStatus, terminalTaskStatuses } from './task-status';
import { PROCESSING_INDEX, type UvTask } from './uv-task';

interface Halt {
  name: UvRequest;
  request: DeviceRequest;
  taskId: string;
  becomes: MachineState;
  /** The tasks and modes that show that the printer has not obeyed. */
  isUndone(task: UvTask): boolean;
  undoneModes: readonly unknown[];
}

const PRINTING_MODES = [UvDeviceState.WORK_READY, UvDeviceState.WORK_PLAY];

/** The printer prepares a task before it reports that it is printing. */
const isAtWork = ({ index, status = '' }: UvTask) =>
  status === 'PRINTING' || (index === PROCESSING_INDEX && ['TRANSFERRING', 'WAIT_PRINT'].includes(status));

/** A paused or waiting task can still be printed. */
export const isKept = ({ status }: UvTask) => {
  const stage = mapDeviceTaskStatus(status, false);
  return !stage || !terminalTaskStatuses.includes(stage);
};

/** Also while the printer rests between two steps of the print, and reports that it is idle. */
export const isUnderWay = (task: UvTask) =>
  isKept(task) && (task.index === PROCESSING_INDEX || ['PRINTING', 'DRYING'].includes(task.status ?? ''));

/** If the printer doesn't tell its queue, the outcome is judged by what it has reported since the order. */
async function findOutcome(
  ext: UvPrinter,
  { taskId, becomes, isUndone, undoneModes }: Halt,
  reportsBefore: number,
): Promise<HaltOutcome> {
  const asking = answerByEveryRoad<UvTaskList | undefined>(ext, 'getDeviceTasks');
  const queue = await withTimeout(asking, LOOK_LIMIT_MS).catch(() => undefined);
  const tasks = queue && tellsTasks(queue) && (queue.deviceProTasks as UvTask[]);
  const { currentDeviceMode, taskId: atWork } = ext.deviceInfo;
  if (tasks) {
    const isMeant = ({ id }: { id: string }) => id === taskId;
    const task = tasks.find(isMeant);
    const isOver =
      taskId === ext.endedTaskId ||
      readHistory(queue).some(isMeant) ||
      tasks.some(({ id, index }) => id && index === PROCESSING_INDEX);
    // While it rests, the printer may refuse the stop, and then go on.
    const isResting = task && currentDeviceMode === UvDeviceState.IDLE && isUnderWay(task);
    if (task && isUndone(task)) return isResting ? 'resting' : 'ignored';
    if (task || isOver) return 'obeyed';
    const isPrinting = undoneModes.includes(currentDeviceMode) && (!atWork || atWork === taskId);
    // A paused print would still be in the queue.
    const isHidden =
      becomes === 'PAUSE_PROCESS' ? currentDeviceMode !== UvDeviceState.WORK_PAUSE : isPrinting;
    if (isHidden) askState(ext);
    return isHidden ? 'resting' : 'obeyed';
  }
  // An idle printer has not paused anything: it may only rest between two steps.
  const isRestUnclear = becomes === 'PAUSE_PROCESS' && currentDeviceMode === UvDeviceState.IDLE;
  // The mode is empty when the link is lost. Then nobody knows what the printer does, whatever it has reported before.
  if (currentDeviceMode && !isRestUnclear && ext.modeWatch.reports > reportsBefore) {
    const isUndoneYet = undoneModes.includes(currentDeviceMode) && (!atWork || atWork === taskId);
    return isUndoneYet ? 'ignored' : 'obeyed';
  }
  askState(ext);
  return 'untold';
}

/**
 * Sends the order also through the cloud while the LAN is silent: a user beside the printer can't wait until the loss of the
 * LAN shows.
 */
async function halt(ext: UvPrinter, order: Halt): Promise<void> {
  const { name, request, taskId, becomes } = order;
  const { reports } = ext.modeWatch;
  try {
    const ask = () => askByEveryRoad(ext, name, request);
    const cancel = () => ask().catch((error) => assertGivenUp(error, () => findOutcome(ext, order, reports)));
    // A pause names no task. If it was sent again, it could pause the next one.
    const road = await (becomes === 'CANCEL_PROCESS' ? tellUntilAnswered(cancel) : ask());
    await assertLeftOff(async () => {
      const outcome = await findOutcome(ext, order, reports);
      // While it prepares a print, the printer ignores a pause. So that is sent again, unless the print was cancelled since.
      const isDue = becomes === 'CANCEL_PROCESS' || !ext.taskQueue.givenUp.isCancelled(taskId);
      if (isDue && (outcome === 'ignored' || outcome === 'resting')) ask().catch(() => undefined);
      return outcome;
    });
    // After an answer through the cloud the LAN is silent, and can't bring the printer's own report.
    if (road === 'cloud') ext.shownPrint.halted(taskId, becomes);
  } catch (error) {
    throw orderFailure(error);
  }
}

export const cancelTask = (ext: UvPrinter, taskId: string) =>
  halt(ext, {
    name: 'cancelTask',
    request: { data: { id: taskId } },
    taskId,
    becomes: 'CANCEL_PROCESS',
    isUndone: isKept,
    undoneModes: [...PRINTING_MODES, UvDeviceState.WORK_PAUSE, UvDeviceState.WORK_DRYING],
  });

/** A pause names no print. If this one was cancelled meanwhile, the pause would hold the next one. */
export const pausePrint = (ext: UvPrinter, taskId: string) =>
  ext.taskQueue.givenUp.isCancelled(taskId)
    ? cancelTask(ext, taskId)
    : halt(ext, {
        name: 'processingControl',
        request: { params: { action: 'PAUSE' } },
        taskId,
        becomes: 'PAUSE_PROCESS',
        isUndone: isAtWork,
        undoneModes: PRINTING_MODES,
      });

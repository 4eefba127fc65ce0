import { hasPassed } from '@/common/timing';
import type { MachineState, ReportedState } from '@/ext-framework/contract/machine-state';
import { type UvDeviceState, uvStateToMachineState } from '../model/device-states';
import type { PrintingPrinter } from '../queue/printing-parts';
import { terminalTaskStatuses } from '../queue/task-status';
import type { UvTask } from '../queue/uv-task';
import { modeFields, type UvInfo } from '../uv-info';
import { askState } from './ask-state';

/** How long after its end the last reports of a print may still come. */
const LATE_MS = 3000;

/** What was done with a task's report. */
export type ReportOutcome = 'shown' | 'queued' | 'printing' | 'stale';

/**
 * The only place that changes which print pages and native screens show, and in which stage. Each method tells what has
 * happened. `ext.job`, the pushes, the minimised jobs and the pages follow.
 */
export class ShownPrint {
  constructor(private readonly ext: PrintingPrinter) {}

  private show(currentStatus: ReportedState, fields: UvInfo = {}): void {
    this.ext.updateDeviceInfo({ ...fields, currentStatus });
    this.ext.updateReactiveData('processing.stepId', currentStatus);
  }

  // What the queue tells.

  /** The printer has told its present task; undefined when it has none. */
  taskRead(task: UvTask | undefined): void {
    this.ext.updateReactiveData('processingTaskDetail', task ?? {});
    this.ext.services.headTemp.onTaskUpdated();
  }

  /** After a restart, the app finds the printer at work. */
  found(taskId: string, stage: MachineState): void {
    // The printer may have reported its mode before, and won't do so again.
    const isTold = stage === 'PRINTING' && this.ext.deviceInfo.currentStatus === 'START_PROCESS';
    this.show(isTold ? 'START_PROCESS' : stage, { taskId });
  }

  /** The printer no longer has the print, and doesn't tell how it has ended. */
  vanished(): void {
    this.show('IDLE');
  }

  // What this app does with the print.

  sendingBegun(taskId: string): void {
    // The link may have been lost right after the printer's answer.
    if (this.ext.isDeviceDisconnected()) return;
    if (this.ext.taskQueue.shouldExposeTaskStatus(taskId)) this.show('TRANSFERRING', { taskId });
  }

  /** Shows what the printer has reported about itself during the transfer. */
  sent(taskId: string): void {
    const { deviceInfo, taskQueue } = this.ext;
    const { currentStatus, taskId: shown, currentDeviceMode } = deviceInfo;
    const isShown = currentStatus === 'TRANSFERRING' && (!shown || shown === taskId);
    if (!isShown || !taskQueue.shouldExposeTaskStatus(taskId)) return;
    const stage = uvStateToMachineState[currentDeviceMode as UvDeviceState];
    if (stage && stage !== 'IDLE') this.show(stage, { taskId });
  }

  /** A pause or cancel was confirmed through the cloud, while the printer's own report doesn't arrive. */
  halted(taskId: string, stage: MachineState): void {
    if (this.ext.taskQueue.shouldExposeTaskStatus(taskId)) this.show(stage, { taskId });
  }

  // Takes in a report about a task or, without an id, about the one that the printer works on.

  taskReported(taskId: string, stage: MachineState): ReportOutcome {
    if (taskId && !this.ext.taskQueue.shouldExposeTaskStatus(taskId)) return 'queued';
    // The printer's mode tells this more precisely, but a late report of the transfer may have hidden it.
    if (stage === 'PRINTING') {
      this.sent(taskId);
      this.checkEnd(taskId);
      return 'printing';
    }
    if (this.isStale(taskId, stage)) return 'stale';
    this.show(stage, taskId ? { taskId } : {});
    return 'shown';
  }

  /**
   * Reports may overtake each other. But one that comes long after the end means that the printer has reported the end too
   * early.
   */
  private checkEnd(taskId: string): void {
    const { deviceInfo, endedTaskId } = this.ext;
    const { currentStatus = '', lastProcessingTime = 0 } = deviceInfo;
    const isOver = taskId === endedTaskId && terminalTaskStatuses.includes(currentStatus);
    if (isOver && hasPassed(LATE_MS, lastProcessingTime)) askState(this.ext);
  }

  /** A task that has ended doesn't begin again. Only another kind of end may still be reported. */
  private isStale(taskId: string, incoming: MachineState): boolean {
    const { deviceInfo, endedTaskId } = this.ext;
    const { currentStatus: before = '' } = deviceInfo;
    if (taskId !== (deviceInfo.taskId || endedTaskId) || !terminalTaskStatuses.includes(before)) return false;
    const isOtherEnd = incoming === 'CANCEL_PROCESS' && before !== 'FINISH_PROCESS';
    return incoming !== 'FINISH_PROCESS' && !isOtherEnd;
  }

  // What the printer reports about itself.

  /** Takes in the printer's mode, with what it means for the print, if anything. */
  modeReported(mode: string, print: { stage?: MachineState; taskId?: string } = {}): void {
    const { stage, taskId } = print;
    const fields = { ...modeFields(mode), ...(taskId && { taskId }) };
    if (stage) this.show(stage, fields);
    else this.ext.updateDeviceInfo(fields);
  }

  /** A mode has lasted through which the printer might only have passed. */
  modeLasted(stage: 'PAUSE_PROCESS' | 'IDLE'): void {
    this.show(stage);
  }

  /** Call the result if the measurement comes to nothing: it shows the stage from before. */
  measuringBegun(): () => void {
    const { currentStatus: before = 'IDLE' } = this.ext.deviceInfo;
    this.show('MEASURE');
    return () => {
      // If the link was lost meanwhile, the printer must not be shown as idle.
      if (this.ext.deviceInfo.currentStatus === 'MEASURE') this.show(before);
    };
  }
}

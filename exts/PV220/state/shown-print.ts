import { hasPassed } from '@/common/timing';
import type { MachineState, ReportedState } from '@/ext-framework/contract/machine-state';
import { type UvDeviceState, uvStateToMachineState } from '../model/device-states';
import type { PrintingPrinter } from '../queue/printing-parts';
import { terminalTaskStatuses } from '../queue/task-status';
import type { UvTask } from '../queue/uv-task';
import { modeFields, type UvInfo } from '../uv-info';
import { askState } from './ask-state';

/** The last reports of a print may come behind its end. */
const LATE_MS = 3000;

/** What has become of a task's report. */
export type ReportOutcome = 'shown' | 'queued' | 'printing' | 'stale';

/**
 * The print that pages and native screens see, and its stage, are written here alone: each method says what has happened.
 * `ext.job`, the pushes, the minimised jobs and the pages follow.
 */
export class ShownPrint {
  constructor(private readonly ext: PrintingPrinter) {}

  private show(currentStatus: ReportedState, fields: UvInfo = {}): void {
    this.ext.updateDeviceInfo({ ...fields, currentStatus });
    this.ext.updateReactiveData('processing.stepId', currentStatus);
  }

  // What the queue says.

  /** The printer has told of the task that it is at; nothing when it is at none. */
  taskRead(task: UvTask | undefined): void {
    this.ext.updateReactiveData('processingTaskDetail', task ?? {});
    this.ext.services.headTemp.onTaskUpdated();
  }

  /** A new start of the app finds the printer at work. */
  found(taskId: string, stage: MachineState): void {
    // The printer's state may have come first, and won't be told again.
    const isTold = stage === 'PRINTING' && this.ext.deviceInfo.currentStatus === 'START_PROCESS';
    this.show(isTold ? 'START_PROCESS' : stage, { taskId });
  }

  /** The printer does not have it any more, nor tells how it has ended. */
  vanished(): void {
    this.show('IDLE');
  }

  // What this app does with it.

  sendingBegun(taskId: string): void {
    // The printer may have been lost right behind its answer.
    if (this.ext.isDeviceDisconnected()) return;
    if (this.ext.taskQueue.shouldExposeTaskStatus(taskId)) this.show('TRANSFERRING', { taskId });
  }

  /** What the printer has told of itself meanwhile is shown now. */
  sent(taskId: string): void {
    const { deviceInfo, taskQueue } = this.ext;
    const { currentStatus, taskId: shown, currentDeviceMode } = deviceInfo;
    const isShown = currentStatus === 'TRANSFERRING' && (!shown || shown === taskId);
    if (!isShown || !taskQueue.shouldExposeTaskStatus(taskId)) return;
    const stage = uvStateToMachineState[currentDeviceMode as UvDeviceState];
    if (stage && stage !== 'IDLE') this.show(stage, { taskId });
  }

  /** Confirmed by another road than the one by which the printer reports it. */
  halted(taskId: string, stage: MachineState): void {
    if (this.ext.taskQueue.shouldExposeTaskStatus(taskId)) this.show(stage, { taskId });
  }

  // What the printer reports of a task, or, without an id, of the one that it is at.

  taskReported(taskId: string, stage: MachineState): ReportOutcome {
    if (taskId && !this.ext.taskQueue.shouldExposeTaskStatus(taskId)) return 'queued';
    // Its mode says that better. A late word of the transfer may have hidden that.
    if (stage === 'PRINTING') {
      this.sent(taskId);
      this.checkEnd(taskId);
      return 'printing';
    }
    if (this.isStale(taskId, stage)) return 'stale';
    this.show(stage, taskId ? { taskId } : {});
    return 'shown';
  }

  /** Reports may overtake each other. One that comes long behind the end says that the printer has told it too early. */
  private checkEnd(taskId: string): void {
    const { deviceInfo, endedTaskId } = this.ext;
    const { currentStatus = '', lastProcessingTime = 0 } = deviceInfo;
    const isOver = taskId === endedTaskId && terminalTaskStatuses.includes(currentStatus);
    if (isOver && hasPassed(LATE_MS, lastProcessingTime)) askState(this.ext);
  }

  /** An ended task doesn't begin again; only its end can turn out to be another one. */
  private isStale(taskId: string, incoming: MachineState): boolean {
    const { deviceInfo, endedTaskId } = this.ext;
    const { currentStatus: before = '' } = deviceInfo;
    if (taskId !== (deviceInfo.taskId || endedTaskId) || !terminalTaskStatuses.includes(before)) return false;
    const isOtherEnd = incoming === 'CANCEL_PROCESS' && before !== 'FINISH_PROCESS';
    return incoming !== 'FINISH_PROCESS' && !isOtherEnd;
  }

  // What the printer reports of itself.

  /** With what its mode means for the print, if anything. */
  modeReported(mode: string, print: { stage?: MachineState; taskId?: string } = {}): void {
    const { stage, taskId } = print;
    const fields = { ...modeFields(mode), ...(taskId && { taskId }) };
    if (stage) this.show(stage, fields);
    else this.ext.updateDeviceInfo(fields);
  }

  /** A mode of which nobody knew whether it was only passed through. */
  modeLasted(stage: 'PAUSE_PROCESS' | 'IDLE'): void {
    this.show(stage);
  }

  /** The result belongs where it has come to nothing. */
  measuringBegun(): () => void {
    const { currentStatus: before = 'IDLE' } = this.ext.deviceInfo;
    this.show('MEASURE');
    return () => {
      // A printer that is lost meanwhile is not idle.
      if (this.ext.deviceInfo.currentStatus === 'MEASURE') this.show(before);
    };
  }
}

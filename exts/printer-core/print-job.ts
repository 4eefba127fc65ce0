import { failureRecord } from '@/common/failure-text';
import { workingStages } from '@/ext-framework/contract/job-stages';
import { ORDER_LAPSED, type OrderKind } from '@/ext-framework/contract/orders';
import type { UploadingTask } from '@/ext-framework/contract/task-store';
import { changeTasks } from '@/ext-framework/contract/task-writes';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { LastWord, type Send } from './last-word';

/** The commands for a single task in a printer's queue. When the printer refuses one, the caller gets the failure. */
export interface TaskCommands {
  /** Also continues a paused task. */
  start(taskId: string, send?: Send): Promise<unknown>;
  pause(taskId: string, send?: Send): Promise<unknown>;
  /** Fails unless the printer has given the task up. */
  cancel(taskId: string): Promise<unknown>;
}
export type Command = keyof TaskCommands;

export interface TimedPrinter {
  /** For how many seconds the printer has been working on its print. Fails when the printer doesn't tell. */
  correctionProcessingTime(): Promise<{ time: number }>;
}

/** Answers nothing when there is no task. Fails while the printer doesn't tell. */
type FindTask = () => Promise<string | undefined>;

/**
 * The prints of one printer, its `ext.job`. They wait in a queue together with those of other phones, so a command first
 * finds out which task it is for, and then goes straight to the printer.
 */
export abstract class PrintJob<E extends DeviceExtBase & TimedPrinter> extends BaseProcessManager<E> {
  abstract readonly tasks: TaskCommands;
  readonly lastWord = new LastWord(
    () => this.ext.formatMsg(ORDER_LAPSED),
    () => {
      const { deviceInfo } = this.ext;
      return (
        workingStages.includes(deviceInfo.currentStatus ?? '') && this.shouldApplyDeviceStatus(deviceInfo)
      );
    },
  );
  /** For the log, when a command finds no task. */
  protected abstract readonly noTask: Readonly<Record<Command, string>>;

  /** The task of this app's last upload: empty when that has made none, undefined after a new start of the app. */
  protected lastSent?: string;

  protected override get hasQueue(): boolean {
    return true;
  }

  protected override async readWorkedMs(): Promise<number> {
    return (await this.ext.correctionProcessingTime()).time * 1000;
  }

  /** A user who cancels an upload that has just ended means its task, and not the print before it. */
  protected async noteSent<R extends { taskId: string | null } | null>(sending: Promise<R>): Promise<R> {
    this.lastSent = '';
    const result = await sending;
    this.lastSent = result?.taskId ?? '';
    return result;
  }

  /** Finds the task for a command that names none. */
  protected abstract findMeantTask(command?: Command): Promise<string | undefined>;

  protected async command(
    name: Command,
    taskId?: string,
    find: FindTask = () => this.findMeantTask(name),
  ): Promise<unknown> {
    const send = name === 'pause' ? this.lastWord.beginPause() : this.lastWord.beginStart();
    const meant = taskId || (await find());
    return meant ? this.tasks[name](meant, send) : this.onNoTask(name);
  }

  protected onNoTask(name: Command): void {
    this.logger.log(this.noTask[name]);
  }

  override async doStartProcess(taskId?: string): Promise<unknown> {
    const send = this.lastWord.beginStart();
    const meant = taskId || (await this.findMeantTask('start'));
    // The caller waits for a print, and must not take it for begun.
    if (!meant) raiseCommonError({ ...CommonError.OPERATION_FAIL, msg: 'there is no print to start' });
    return this.tasks.start(meant, send);
  }
  override doPauseProcess(taskId?: string): Promise<unknown> {
    return this.command('pause', taskId);
  }
  override doContinueProcess(): Promise<unknown> {
    return this.command('start');
  }
  override doCancelProcess(taskId?: string): Promise<unknown> {
    return this.command('cancel', taskId);
  }

  /** A cancel of a named task concerns the queue, not the job that is being started or sent. */
  protected override ordersOf(taskId?: string): OrderKind[] {
    return taskId ? [] : ['job'];
  }

  /** Notes a task that waits after the one that is followed, so that it is found again when the printer comes to it. */
  async noteQueuedTask(
    task: Omit<UploadingTask, 'elapsedTimeMs' | 'isMinimized' | 'minimizedAt'>,
  ): Promise<void> {
    const record = { ...task, elapsedTimeMs: 0, isMinimized: false, minimizedAt: null };
    await changeTasks(() => BaseProcessManager.getTaskStore().ensureUploadingTaskRecord(record)).catch(
      (error) => this.logger.warn('the queued task is not noted', failureRecord(error)),
    );
  }
}

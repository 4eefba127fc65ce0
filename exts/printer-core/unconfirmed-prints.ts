import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { isNotTaken, orderFailure, UnansweredError } from '@/ext-framework/core/errors/order-failures';
import type { Work } from '@/ext-framework/processing/delivery/job-requests';
import { TaskWatch } from '@/ext-framework/processing/delivery/task-watch';
import type { TaskCommands } from './print-job';

interface UnconfirmedStart<T> {
  send(order: () => Promise<T>): Promise<T>;
  order(): Promise<T>;
  /** As the printer itself reports. */
  isPrinting(): Promise<boolean>;
}

/**
 * Orders about prints that the printer has not confirmed. When it reports such a print at work, it is told again to pause or
 * cancel it: the user has heard that the print doesn't run.
 */
export class UnconfirmedPrints {
  private readonly tasks: TaskWatch;

  constructor(
    private readonly ext: DeviceExtBase & { isDeviceDisconnected(): boolean },
    taskAtWork: () => string,
    halts: Pick<TaskCommands, 'pause' | 'cancel'>,
  ) {
    this.tasks = new TaskWatch(ext, { taskAtWork }, ({ taskId = '', undo }) =>
      undo === 'pause' ? halts.pause(taskId) : halts.cancel(taskId),
    );
  }

  /** Fails without an answer, unless the printer reports that it prints. If the print begins later, it is paused. */
  start<T>(taskId: string, { send, order, isPrinting }: UnconfirmedStart<T>): Promise<T | undefined> {
    const work: Work = { kind: 'job', taskId, undo: 'pause' };
    const start = () => {
      this.tasks.unwanted.remove(work);
      return order();
    };
    return send(start).catch(async (error) => {
      if (isNotTaken(error)) throw error;
      if (await isPrinting()) return undefined;
      this.tasks.haltWhenSeen(work, 'unanswered');
      throw orderFailure(error);
    });
  }

  pauseWhenSeen(taskId: string): void {
    this.tasks.haltWhenSeen({ kind: 'job', taskId, undo: 'pause' });
  }

  cancelWhenSeen(taskId: string): void {
    this.tasks.haltWhenSeen({ kind: 'job', taskId });
  }

  /** After a refused cancel the user knows that the print goes on. Answers whether the cancel still stands. */
  noteFailedCancel(taskId: string, error: unknown): boolean {
    const stands = error instanceof UnansweredError || this.ext.isDeviceDisconnected();
    if (stands) this.cancelWhenSeen(taskId);
    return stands;
  }
}

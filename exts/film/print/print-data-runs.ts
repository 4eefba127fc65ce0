import type { Logger } from '@/common/log';
import type { FilmPrinter } from '../film-printer';

/** The tasks whose print data the phone makes and sends now. */
export class PrintDataRuns {
  /** By task. */
  protected readonly abortControllers = new Map<string, AbortController>();
  protected readonly logger: Logger;

  constructor(readonly ext: FilmPrinter) {
    this.logger = ext.createLogger('[打印]');
  }

  protected isStopped(taskId: string): boolean {
    return this.abortControllers.get(taskId)?.signal.aborted ?? false;
  }

  stopTaskRIP(taskId: string): void {
    this.abortControllers.get(taskId)?.abort();
  }

  /** The folder of a task goes, at the latest when the phone has ended its work on print data. */
  async removePDPassData(taskId: string): Promise<void> {
    const { processUtils, taskController } = this.ext;
    if (!taskController.getTaskById(taskId)) return;
    if (processUtils.isGeneratePrnSyncRunning) taskController.addPendingRemoveTask(taskId);
    else taskController.removeTaskFolder(taskId);
  }
}

import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { changeTasks, changeTasksQuietly } from '@/ext-framework/contract/task-writes';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { terminalTaskStatuses } from '../queue/task-status';

const TAG = '[PV220 任务归属]';

/** The tasks that this app has created on one printer, and that have not ended. */
export class TaskLedger {
  readonly localTaskIds = new Set<string>();
  /** Settles once the tasks of earlier starts of the app are known. */
  readonly isRead: Promise<void>;
  /** The phone could not tell the earlier tasks: one that is not here may be this app's all the same. */
  isIncomplete = false;
  private lastBlockedForeignTaskId: string | null = null;

  constructor(
    instanceId: string,
    private readonly logger: Logger,
  ) {
    this.isRead = this.hydrate(instanceId).catch((error) => {
      this.isIncomplete = true;
      logger.warn('hydrateLocalTaskLedger failed', failureRecord(error));
    });
  }

  private async hydrate(instanceId: string): Promise<void> {
    const store = BaseProcessManager.getTaskStore();
    const records = await changeTasks(() => store.getAllByInstanceId(instanceId));
    for (const { taskId, stage } of records) {
      if (!terminalTaskStatuses.includes(stage)) this.localTaskIds.add(taskId);
    }
  }

  has(taskId: string): boolean {
    return this.localTaskIds.has(taskId);
  }

  add(taskId: string): void {
    if (!taskId || this.has(taskId)) return;
    this.localTaskIds.add(taskId);
    this.logger.log(TAG, 'registerLocalTaskId', taskId, [...this.localTaskIds]);
  }

  remove(taskId: string): void {
    this.localTaskIds.delete(taskId);
  }

  /** Its end was told by the queue alone, which nobody else writes down. */
  forget(taskId: string): void {
    this.remove(taskId);
    changeTasksQuietly(() => BaseProcessManager.getTaskStore().delete(taskId));
  }

  /** Each foreign task is logged once in a row. */
  logForeign(taskId: string, details: object): void {
    if (taskId === this.lastBlockedForeignTaskId) return;
    this.lastBlockedForeignTaskId = taskId;
    const ledger = [...this.localTaskIds];
    this.logger.log(TAG, 'shouldApplyDeviceStatus blocked foreign task frame', {
      taskId,
      ledger,
      ...details,
    });
  }
}

import { failureRecord } from '@/common/failure-text';
import { matchInstanceId } from '@/common/instance-id';
import type { Logger } from '@/common/log';
import { changeTasks, changeTasksQuietly } from '@/ext-framework/contract/task-writes';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { terminalTaskStatuses } from '../queue/task-status';

const TAG = '[PV220 任务归属]';

/** The tasks that this app has created on one printer, and that have not ended. */
export class TaskLedger {
  /**
   * By task, the instance id of its printer. Until it is known which printer the extension is for, the earlier tasks of all
   * printers are read.
   */
  private readonly tasks = new Map<string, string>();
  /** Settles once the tasks of earlier starts of the app are known. */
  readonly isRead: Promise<void>;
  /** The phone could not tell the earlier tasks, so a task that is missing here may still be this app's. */
  isIncomplete = false;
  private lastBlockedForeignTaskId: string | null = null;

  constructor(
    private readonly ext: { readonly instanceId: string },
    private readonly logger: Logger,
  ) {
    this.isRead = this.hydrate(ext.instanceId).catch((error) => {
      this.isIncomplete = true;
      logger.warn('hydrateLocalTaskLedger failed', failureRecord(error));
    });
  }

  private async hydrate(instanceId: string): Promise<void> {
    const store = BaseProcessManager.getTaskStore();
    const records = await changeTasks(() => store.getAllByInstanceId(instanceId));
    for (const record of records) {
      if (!terminalTaskStatuses.includes(record.stage)) this.tasks.set(record.taskId, record.instanceId);
    }
  }

  get localTaskIds(): string[] {
    return [...this.tasks.keys()].filter((taskId) => this.has(taskId));
  }

  has(taskId: string): boolean {
    const instanceId = this.tasks.get(taskId);
    return instanceId !== undefined && matchInstanceId(instanceId, this.ext.instanceId);
  }

  add(taskId: string): void {
    if (!taskId || this.has(taskId)) return;
    this.tasks.set(taskId, this.ext.instanceId);
    this.logger.log(TAG, 'registerLocalTaskId', taskId, this.localTaskIds);
  }

  remove(taskId: string): void {
    this.tasks.delete(taskId);
  }

  /** Only the queue has told the end of this task, so nothing else removes its record. */
  forget(taskId: string): void {
    this.remove(taskId);
    changeTasksQuietly(() => BaseProcessManager.getTaskStore().delete(taskId));
  }

  /** Each foreign task is logged once in a row. */
  logForeign(taskId: string, details: object): void {
    if (taskId === this.lastBlockedForeignTaskId) return;
    this.lastBlockedForeignTaskId = taskId;
    const ledger = this.localTaskIds;
    this.logger.log(TAG, 'shouldApplyDeviceStatus blocked foreign task frame', {
      taskId,
      ledger,
      ...details,
    });
  }
}

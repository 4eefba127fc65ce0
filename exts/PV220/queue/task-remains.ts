import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { filesOf } from '../../printer-core/phone';
import type { PowerDownRecord } from './interrupted-job';
import type { PrintingPrinter } from './printing-parts';
import { taskFolder } from './task-folders';

/** What tasks leave behind on the phone: the package, and the source from which it was made. Nothing here fails. */
export class TaskRemains {
  private readonly cleaned = new Set<string>();
  /** Tasks whose source may still be needed to continue an interrupted job. */
  private readonly keptSources = new Set<string>();

  constructor(
    private readonly ext: PrintingPrinter,
    private readonly logger: Logger,
  ) {}

  /** Cleans up once for each task, however often its end is reported. */
  clear(taskId: string, reason: string): void {
    if (this.cleaned.has(taskId)) return;
    this.cleaned.add(taskId);
    void this.removePacked(taskId, reason);
    void this.removeSources([taskId]);
  }

  async removePacked(taskId: string, reason: string): Promise<void> {
    await this.remove('task', taskId, reason);
  }

  /**
   * To be called when the printer has got another print. Until then, a user who fails to continue a job after a power loss
   * can try again. From now on he would print it twice, also if this order doesn't reach the printer.
   */
  async giveUpInterrupted(): Promise<void> {
    for (const taskId of [...this.keptSources]) await this.removeSource(taskId);
    await this.ext
      .apis!.clearPowerDownInfo()
      .catch((error) => this.logger.warn('step:clearPowerDownInfo.failed', failureRecord(error)));
  }

  /** Keeps the source of a job that was interrupted by a power loss, as the job is continued from it. */
  async removeSources(taskIds: readonly string[]): Promise<void> {
    for (const taskId of taskIds) this.keptSources.add(taskId);
    if (!this.keptSources.size) return;
    let interrupted: PowerDownRecord | undefined;
    try {
      interrupted = await this.ext.apis!.powerDownInfo<PowerDownRecord | undefined>();
    } catch {
      return;
    }
    // An empty answer tells nothing either. These sources are removed with the next print.
    if (!interrupted) return;
    for (const taskId of taskIds) if (interrupted.id !== taskId) await this.removeSource(taskId);
  }

  private async removeSource(taskId: string): Promise<void> {
    this.keptSources.delete(taskId);
    const { resumeSourceDirByTaskId, sources } = this.ext.taskQueue;
    resumeSourceDirByTaskId.delete(taskId);
    if (await this.remove('resume', taskId, 'removeSources')) sources.remove(taskId);
  }

  /** Answers whether the folder is gone. */
  private async remove(kind: 'task' | 'resume', taskId: string, reason: string): Promise<boolean> {
    try {
      const files = filesOf(this.ext);
      const folder = taskFolder(this.ext, kind, taskId);
      if (await files.exists(folder)) await files.removeSync(folder);
      this.logger.log('phase:cleanUp', 'step:done', { kind, taskId, reason });
      return true;
    } catch (error) {
      this.logger.warn('phase:cleanUp', 'step:failed', { kind, taskId, reason }, failureRecord(error));
      return false;
    }
  }
}

import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { filesOf } from '../../printer-core/phone';
import type { PowerDownRecord } from './interrupted-job';
import type { PrintingPrinter } from './printing-parts';
import { taskFolder } from './task-folders';

/** What tasks leave behind on the phone: the packed one, and what it was made of. Nothing here fails. */
export class TaskRemains {
  private readonly cleaned = new Set<string>();
  /** The printer may still ask for them. */
  private readonly keptSources = new Set<string>();

  constructor(
    private readonly ext: PrintingPrinter,
    private readonly logger: Logger,
  ) {}

  /** Once for each task, however often its end is told. */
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
   * The printer has another print now. Until then, who fails to go on with a job after a power loss can try again; from
   * now on he would print it twice, also when the printer doesn't hear of it.
   */
  async giveUpInterrupted(): Promise<void> {
    for (const taskId of [...this.keptSources]) await this.removeSource(taskId);
    await this.ext
      .apis!.clearPowerDownInfo()
      .catch((error) => this.logger.warn('step:clearPowerDownInfo.failed', failureRecord(error)));
  }

  /** A job that a power loss has cut off is made of it once more. */
  async removeSources(taskIds: readonly string[]): Promise<void> {
    for (const taskId of taskIds) this.keptSources.add(taskId);
    if (!this.keptSources.size) return;
    let interrupted: PowerDownRecord | undefined;
    try {
      interrupted = await this.ext.apis!.powerDownInfo<PowerDownRecord | undefined>();
    } catch {
      return;
    }
    // An empty answer says nothing either. They go with the next print.
    if (!interrupted) return;
    for (const taskId of taskIds) if (interrupted.id !== taskId) await this.removeSource(taskId);
  }

  private async removeSource(taskId: string): Promise<void> {
    this.keptSources.delete(taskId);
    const { resumeSourceDirByTaskId, sources } = this.ext.taskQueue;
    resumeSourceDirByTaskId.delete(taskId);
    if (await this.remove('resume', taskId, 'removeSources')) sources.remove(taskId);
  }

  /** Answers whether it is gone. */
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

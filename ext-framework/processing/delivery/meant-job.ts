import type { Logger } from '@/common/log';
import { withTimeout } from '@/common/timing';
import { begunStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { currentProcessingState } from '../../core/job/processing-state';
import { readMachineTask } from './machine-task';
import type { TaskWatch } from './task-watch';

/** How long a start waits for the machine to name its task. */
const TASK_MS = 2000;
export const otherJob = { code: CommonError.BUSY.code, msg: 'the machine has another job by now' };
const notSent = { code: CommonError.OPERATION_FAIL.code, msg: 'the job has not been sent to the machine' };

/** The job that a tap on "start" is meant for. Another phone may have replaced it on the machine. */
export class MeantJob {
  /** This app's last job, whichever page has sent it, and the tasks that the machine had named before. */
  private sent?: { taskId: string; namedBefore: ReadonlySet<string> };
  /** The machine has nothing of the last upload, but may have an older job. */
  isUnsent = false;
  private readonly logger: Logger;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly tasks: TaskWatch,
    private readonly taskAtWork: () => string,
  ) {
    this.logger = ext.createLogger('[meantJob]');
  }

  /** Call the result if the machine refuses the job. */
  noteSent(taskId: string): () => void {
    const { sent: before } = this;
    const { taskId: known = '' } = this.ext.deviceInfo;
    this.sent = { taskId, namedBefore: new Set([...this.tasks.jobs.named, this.taskAtWork(), known]) };
    return () => {
      this.sent = before;
      this.isUnsent = true;
    };
  }

  forget(): void {
    this.sent = undefined;
  }

  /**
   * The task that the user is shown. What the machine has reported since may be another phone's job, which he has not meant.
   */
  get shownTask(): string | undefined {
    const { shownTask, endedTask } = this.tasks.jobs;
    const taskId = shownTask || this.ext.job?.state.taskId;
    return taskId === endedTask ? undefined : taskId;
  }

  /** Fails when the machine has another job than the task. Asks the machine, before the checks. */
  async assertAtWork(taskId?: string): Promise<void> {
    if (!taskId) return;
    const { ext, sent, isUnsent } = this;
    const taskAtWork = this.taskAtWork();
    const hasBegun = begunStages.includes(currentProcessingState(ext) ?? '');
    const told = await withTimeout(readMachineTask(ext, this.logger), TASK_MS).catch(() => '');
    const named = [told, taskAtWork].find((id) => id === taskId || this.isNews(id));
    if (named === taskId) return;
    if (isUnsent && !hasBegun && taskId !== sent?.taskId) raiseCommonError(notSent);
    if (named && named !== sent?.taskId) raiseCommonError(otherJob);
  }

  /** Fails when the machine has got another job during the checks, by what it has reported. */
  assertStillAt(taskBefore: string, meantTask = this.shownTask): void {
    const taskAtWork = this.taskAtWork();
    // The machine may name the job that is meant only now.
    const isMeant = [taskBefore, meantTask, this.sent?.taskId].includes(taskAtWork);
    if (taskBefore && !isMeant && this.isNews(taskAtWork)) raiseCommonError(otherJob);
  }

  /**
   * Whether the machine has named this task only since the last job was sent. Some machines name an old one until the next
   * begins, and others name none.
   */
  private isNews(taskId = ''): boolean {
    return taskId !== '' && !this.sent?.namedBefore.has(taskId);
  }
}

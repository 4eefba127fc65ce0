import type { Logger } from '@/common/log';
import { withTimeout } from '@/common/timing';
import { begunStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { currentProcessingState } from '../../core/job/processing-state';
import { readMachineTask } from './machine-task';
import type { TaskWatch } from './task-watch';

/** How long a start waits to hear of the task. */
const TASK_MS = 2000;
export const otherJob = { code: CommonError.BUSY.code, msg: 'the machine has another job by now' };
const notSent = { code: CommonError.OPERATION_FAIL.code, msg: 'the job has not been sent to the machine' };

/** The job that a tap on "start" is for, which another phone may have replaced on the machine. */
export class MeantJob {
  /** This app's last job, whichever page has sent it, and what the machine had named until then. */
  private sent?: { taskId: string; namedBefore: ReadonlySet<string> };
  /** The machine has nothing of the last upload, and maybe an older job. */
  isUnsent = false;
  private readonly logger: Logger;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly tasks: TaskWatch,
    private readonly taskAtWork: () => string,
  ) {
    this.logger = ext.createLogger('[meantJob]');
  }

  /** The result is for one that the machine has refused. */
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

  /** What the machine has told since may be another phone's job, which no tap on this phone has meant. */
  get shownTask(): string | undefined {
    const { shownTask, endedTask } = this.tasks.jobs;
    const taskId = shownTask || this.ext.job?.state.taskId;
    return taskId === endedTask ? undefined : taskId;
  }

  /** Asks the machine, ahead of the checks. */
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

  /** Goes by what the machine has told during the checks. */
  assertStillAt(taskBefore: string, meantTask = this.shownTask): void {
    const taskAtWork = this.taskAtWork();
    // The one that is meant may be told only now.
    const isMeant = [taskBefore, meantTask, this.sent?.taskId].includes(taskAtWork);
    if (taskBefore && !isMeant && this.isNews(taskAtWork)) raiseCommonError(otherJob);
  }

  /** Not every machine names its job, and some name an old one until the next begins. */
  private isNews(taskId = ''): boolean {
    return taskId !== '' && !this.sent?.namedBefore.has(taskId);
  }
}

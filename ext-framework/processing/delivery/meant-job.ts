import type { Logger } from '@/common/log';
import { succeeds, withTimeout } from '@/common/timing';
import { begunStages, burningStages } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { assertInLan } from '../../core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isRefusal } from '../../core/errors/order-failures';
import { currentProcessingState } from '../../core/job/processing-state';
import type { Order } from './job-requests';
import type { MachineLine } from './machine-line';
import { readMachineTask } from './machine-task';
import type { UploadAttempt } from './upload-attempt';

/** How long a start waits for the machine to name its task. */
const TASK_MS = 2000;
export const otherJob = { code: CommonError.BUSY.code, msg: 'the machine has another job by now' };
const notSent = { code: CommonError.OPERATION_FAIL.code, msg: 'the job has not been sent to the machine' };

export interface StartOptions {
  /** By default the task that the user is shown. */
  taskId?: string;
  /**
   * Whatever a model still has to ask the machine: a cancel could come while the start itself asks, and the machine would
   * begin after it.
   */
  check?(): Promise<void>;
  /** The start is withdrawn together with this. */
  upload?: UploadAttempt;
}

/** Starts the job that a tap on "start" is meant for. Another phone may have replaced it on the machine. */
export class MeantJob {
  /** This app's last job, whichever page has sent it, and the tasks that the machine had named before. */
  private sent?: { taskId: string; namedBefore: ReadonlySet<string> };
  /** The machine has nothing of the last upload, but may have an older job. */
  isUnsent = false;
  /** How often the user has paused or cancelled: he no longer wants a start from before that. */
  private halts = 0;
  private starting?: { halts: number; end: Promise<void> };
  private readonly logger: Logger;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly line: MachineLine,
    private readonly taskAtWork: () => string,
  ) {
    this.logger = ext.createLogger('[meantJob]');
  }

  /** Call the result if the machine refuses the job. */
  noteSent(taskId: string): () => void {
    const { sent: before } = this;
    const { taskId: known = '' } = this.ext.deviceInfo;
    this.sent = { taskId, namedBefore: new Set([...this.line.tasks.jobs.named, this.taskAtWork(), known]) };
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
    const { shownTask, endedTask } = this.line.tasks.jobs;
    const taskId = shownTask || this.ext.job?.state.taskId;
    return taskId === endedTask ? undefined : taskId;
  }

  noteHalt(): void {
    this.halts++;
  }

  /** A second tap shares the result of the first, unless the user has paused in between. */
  async start(
    send: () => Promise<unknown>,
    { taskId = this.shownTask, check, upload }: StartOptions = {},
  ): Promise<void> {
    const { halts, starting } = this;
    if (starting && starting.halts !== halts) {
      const { orders } = this.ext;
      const signal = orders.begin('job');
      await succeeds(starting.end);
      signal.throwIfAborted();
      orders.assertAwake('job');
      this.assertNoHaltSince(halts);
    }
    this.starting ??= {
      halts,
      end: this.startNow(send, { taskId, check, upload }).finally(() => {
        this.starting = undefined;
      }),
    };
    return this.starting.end;
  }

  private assertNoHaltSince(halts: number): void {
    if (halts !== this.halts) this.ext.orders.beginChange('job', true).throwIfAborted();
  }

  private async startNow(
    send: () => Promise<unknown>,
    { taskId, check, upload }: StartOptions,
  ): Promise<void> {
    const { ext, halts } = this;
    const { tasks } = this.line;
    // The last state that the machine has told: without a link it has none.
    const wasBegun = begunStages.includes(tasks.lastState);
    const ordered = ext.orders.begin('job');
    const signal = upload?.signal ?? ordered;
    const taskAtWork = this.taskAtWork();
    await this.assertAtWork(taskId);
    await check?.();
    signal.throwIfAborted();
    // A waiting job is started only through the LAN, as otherwise nobody may be at the machine. A paused job may go on.
    if (tasks.lastState === 'BEFORE_START') assertInLan(ext);
    const undo = wasBegun ? 'pause' : 'revoke';
    const order: Order = { kind: 'job', signal, taskId: tasks.jobs.taskThere, undo };
    await this.line.transfer(order, async (onWhole) => {
      // The user may have paused while the transfer of the job was still unanswered.
      this.assertNoHaltSince(halts);
      onWhole();
      this.assertStillAt(taskAtWork, taskId);
      return send().catch((error) => {
        // The machine refuses because the job is already running, so there is nothing to start.
        const isAtIt = ext.isInProcessing && burningStages.includes(currentProcessingState(ext) ?? '');
        if (!isRefusal(error) || !isAtIt) throw error;
      });
    });
  }

  /** Fails when the machine has another job than the task. Asks the machine, before the checks. */
  private async assertAtWork(taskId?: string): Promise<void> {
    if (!taskId) return;
    const { ext, sent, isUnsent } = this;
    const taskAtWork = this.taskAtWork();
    const hasBegun = begunStages.includes(currentProcessingState(ext) ?? '');
    const told = await withTimeout(readMachineTask(ext, this.logger), TASK_MS).catch(() => '');
    const named = [told, taskAtWork].find((id) => id === taskId || this.isNews(id));
    // After a failed upload the user means that job, even if he is shown another phone's by now.
    const { tasks } = this.line;
    const isOthers = isUnsent && tasks.lastState === 'BEFORE_START' && tasks.isOthers(taskId);
    if (named === taskId && !isOthers) return;
    if (isUnsent && !hasBegun && taskId !== sent?.taskId) raiseCommonError(notSent);
    if (named && named !== sent?.taskId) raiseCommonError(otherJob);
  }

  /** Fails when the machine has got another job during the checks, by what it has reported. */
  assertStillAt(taskBefore: string, meantTask = this.line.tasks.jobs.shownTask): void {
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

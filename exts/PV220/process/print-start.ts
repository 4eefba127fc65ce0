import { shallowRef } from 'vue';
import { failureRecord, failureText } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { isRecord } from '@/common/records';
import { START_CODE_HEATING_STARTED } from '../checks/precheck-failure';
import type { HeadProtectPlan } from '../checks/precheck-notes';
import type { PrintingPrinter } from '../queue/printing-parts';
import { watchForLapse } from '../queue/start-obstacles';
import type { CreatedTask, UvTask } from '../queue/uv-task';
import { CheckHalt } from './check-halt';
import {
  endHeadProtectPending,
  startHeadProtectPending,
  tieHeadProtectPending,
} from './head-protect-pending';
import { isPreparedForAnother, type PreparedOrigin } from './prepared-for';
import { normalizeStartTaskError, type StartTaskResult } from './start-refusal';

/** What the user has answered to the refusals of an earlier start. */
export interface StartRequest {
  type: string;
  headTempAction?: string;
  headProtectAction?: string;
}

const TAG = '[PV220_PROCESS_PRECHECK]';
const CANCELLED: StartTaskResult = { code: -1, msg: 'CANCEL', taskId: null };

export function readStartRequest(params: unknown, options?: unknown): StartRequest {
  const given = isRecord(params) ? params : {};
  const more = isRecord(options) ? options : {};
  const textOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
  return {
    type: textOf(given.type) ?? 'RIP_DEVICE',
    headTempAction: textOf(given.headTempAction ?? more.headTempAction),
    headProtectAction: textOf(given.headProtectAction ?? more.headProtectAction),
  };
}

/** Starts a print, from its first check until the job is on its way to the printer. */
export class PrintStart {
  /** The plan of the last refusal. It is needed when the user starts in spite of that. */
  private lastHeadProtectPlan: HeadProtectPlan | null = null;
  /** The order of the start that is under way. */
  private readonly ordered = shallowRef<AbortSignal>();
  private readonly halt: CheckHalt;

  constructor(
    private readonly ext: PrintingPrinter,
    private readonly logger: Logger,
  ) {
    this.halt = new CheckHalt(ext, logger);
  }

  /** Also true after a cancel, until the last check has ended. */
  get isUnderWay(): boolean {
    return this.ordered.value !== undefined;
  }

  /** To be called after a cancel. Fails when the printer may still be moving for the checks. */
  settleCancel(): Promise<void> {
    return this.halt.settle();
  }

  async heat(): Promise<StartTaskResult> {
    const { headType = 0 } = (this.ext.reactiveData.printInfo ?? {}) as { headType?: number };
    try {
      await this.ext.deviceControl.startHeating(headType);
    } catch (error) {
      this.logger.error('[PV220Heating]', 'startHeating failed', failureRecord(error));
      return this.refuse(error);
    }
    this.logger.log('[PV220Heating]', 'startTask.heat dispatched', { headType });
    return { code: START_CODE_HEATING_STARTED, msg: '', taskId: null };
  }

  /**
   * Settles as soon as the printer has the task. The prepared job stays as it is until it is packed, as the next one is made
   * in the same folder. If `prepare` fails, the call fails with the same error, and doesn't answer a refusal.
   */
  run(request: StartRequest, prepare?: () => Promise<void>): Promise<StartTaskResult> {
    const { ext } = this;
    // After a cancel, the next start waits until the last check has ended.
    if (this.ordered.value?.aborted === false) {
      const msg = ext.formatMsg('device.pv220.task_running_wait');
      return Promise.resolve({ code: -1, msg, taskId: null });
    }
    const ordered = ext.orders.begin('job');
    this.ordered.value = ordered;
    const watch = watchForLapse(ext, () => ext.orders.withdraw('job'));
    return new Promise((resolve, reject) => {
      const start = async () => {
        let result: StartTaskResult;
        const { deviceControl } = ext;
        const known = deviceControl.getLiftHeightData();
        try {
          if (!ordered.aborted) await prepare?.();
          const origin = prepare ? 'interrupted' : 'design';
          const created = ordered.aborted ? undefined : await this.createPrint(request, ordered, origin);
          result = created ?? this.tellCancelled(watch.find());
        } finally {
          watch.end();
          if (this.ordered.value === ordered) this.ordered.value = undefined;
        }
        // Forgets the height that a refused start has measured: until the next one, something taller may come in through a
        // door without a report. Not while a picture is being taken, which needs the height.
        const isNew = deviceControl.getLiftHeightData() !== known && !ext.runs.isUnderWay();
        if (result.code !== 0 && isNew) deviceControl.clearLiftHeightData();
        resolve(result);
        if (result.code === 0 && result.taskId) await this.sendSource(result.taskId);
      };
      ext.processing.runExclusive('print', start).catch(reject);
    });
  }

  /** Undefined when the start was cancelled. */
  private async createPrint(
    request: StartRequest,
    ordered: AbortSignal,
    origin: PreparedOrigin,
  ): Promise<StartTaskResult | undefined> {
    const { ext, logger } = this;
    // A cancel also ends what the checks have set in motion.
    const stop = () => this.halt.begin();
    ordered.addEventListener('abort', stop);
    let isQuestion = false;
    try {
      // An earlier cancel may have left the printer in its measuring mode, in which it takes no print.
      await ext.runs.settle();
      if (isPreparedForAnother(ext, origin))
        throw { key: 'prepared', message: 'device.pv220.image_handle_error' };
      await ext.services.headTemp.ensureCoolingStopped('beforePrint');
      await ext.taskQueue.renewRollHeight();
      this.giveAnswers(request);
      if (ordered.aborted) return undefined;
      const created = (await ext.startPrintingCheck(request.type)) as CreatedTask;
      const { code, msg, taskId } = created;
      if (code !== 0 || !taskId) {
        logger.warn(TAG, 'startTask returned non-success result', created);
        endHeadProtectPending(ext, 'startFailed');
        return { code: code || -1, msg, taskId: null };
      }
      if (!ordered.aborted) await this.follow(taskId);
      if (ordered.aborted) {
        // The printer has made the task meanwhile.
        await ext.taskQueue.cancelUploadRipSource(taskId, { reason: 'startTask' });
        return undefined;
      }
      return { code, msg, taskId };
    } catch (error) {
      if (ordered.aborted) return undefined;
      const refusal = this.refuse(error);
      // Refusals that the user can answer have codes of their own.
      isQuestion = refusal.code !== -1;
      return refusal;
    } finally {
      ordered.removeEventListener('abort', stop);
      // The user is asked one thing at a time. What no check has read yet still counts when he has answered this, too.
      if (!isQuestion) this.giveAnswers({});
    }
  }

  /** Answers that the user has cancelled the start, unless he has to know of another reason. */
  private tellCancelled(lapse?: string): StartTaskResult {
    if (lapse) return this.refuse({ key: 'lapse', message: lapse });
    endHeadProtectPending(this.ext, 'startFailed');
    return CANCELLED;
  }

  private refuse(error: unknown): StartTaskResult {
    this.logger.warn(TAG, 'startTask precheck rejected', failureRecord(error));
    endHeadProtectPending(this.ext, 'startFailed');
    const { result, plan } = normalizeStartTaskError(this.ext, error);
    if (plan) this.lastHeadProtectPlan = plan;
    return result;
  }

  /** Gives the user's answers to the checks. Without a new answer, the earlier ones no longer count. */
  private giveAnswers({ headTempAction, headProtectAction }: Partial<StartRequest>): void {
    const { ext } = this;
    const isAnswered = Boolean(headTempAction || headProtectAction);
    const give = (flag: string, isGiven: boolean): [string, boolean] => [
      flag,
      isGiven || (isAnswered && ext.reactiveData[flag] === true),
    ];
    ext.updateReactiveData([
      give('suppressHeadTempCheckOnce', headTempAction === 'skip'),
      give('suppressHeadTempHighOnce', headTempAction === 'skipHigh'),
      give('suppressHeadProtectCheckOnce', headProtectAction === 'skip'),
    ]);
    if (headProtectAction !== 'skip') return;
    if (!this.lastHeadProtectPlan) {
      const reason = 'web reloaded or skip sent without a prior block?';
      this.logger.warn('[PV220HeadProtect]', `startTask.skip without cached plan (${reason})`);
    }
    startHeadProtectPending(ext, this.lastHeadProtectPlan);
    this.lastHeadProtectPlan = null;
  }

  private recordOf(taskId: string) {
    const { processManager, taskQueue, instanceId, deviceInfo } = this.ext;
    const { snCode = '', connected } = deviceInfo;
    const task = taskQueue.deviceProTasks.find(({ id }) => id === taskId);
    const estimatedTimeSec = estimateOf(task) ?? processManager.state.estimatedTimeSec ?? 0;
    return { taskId, instanceId, snCode, isConnected: Boolean(connected), estimatedTimeSec };
  }

  /** Records the task. Pages and native screens show it when the printer comes to it. */
  async note(taskId: string): Promise<void> {
    const { processManager } = this.ext;
    processManager.registerLocalTaskId(taskId);
    await processManager.noteQueuedTask(this.recordOf(taskId));
  }

  /** Records the task and shows it at once on pages and native screens, unless another one comes first. */
  async follow(taskId: string): Promise<void> {
    const { ext, logger } = this;
    const { processManager, taskQueue } = ext;
    tieHeadProtectPending(ext, taskId);
    const ahead = taskQueue.findTaskAhead(taskId);
    if (ahead) {
      logger.log('startTask queued behind running task, ledger-only register', { taskId, ahead: ahead.id });
      return this.note(taskId);
    }
    processManager.registerLocalTaskId(taskId);
    const record = this.recordOf(taskId);
    processManager.resetLifecycleState();
    await processManager.startUploadingTask({ ...record, elapsedTimeMs: 0 });
  }

  /** Ends as soon as the source is packed, or can't be. */
  private sendSource(id: string): Promise<void> {
    const { taskQueue, processManager } = this.ext;
    this.logger.log('[下位机RIP]', 'phase:processManager.startTask', 'step:immediateUpload.invoke', id);
    const fail = (reason: string) =>
      processManager.updateState({ lastError: `[PV220 ProcessManager] uploadRipSource failed: ${reason}` });
    return new Promise((release) => {
      taskQueue
        .uploadRipSource({ id }, release)
        .then(({ code, msg }) => {
          if (code !== 0 && msg !== CANCELLED.msg) fail(msg);
        })
        .catch((error) => fail(failureText(error)))
        .finally(release);
    });
  }
}

/** Seconds; nothing for a task without an estimate. */
export function estimateOf(task: UvTask | undefined): number | undefined {
  const seconds = Number(task?.estimateTime);
  return Number.isFinite(seconds) && seconds > 0 ? seconds : undefined;
}

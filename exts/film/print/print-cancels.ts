import type { Logger } from '@/common/log';
import { hasPassed, singleFlightByKey, sleep } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotSent, isRefusal, mayBeRefusal, orderFailure } from '@/ext-framework/core/errors/order-failures';
import { trackProcessingResult } from '@/ext-framework/core/log/track-usage';
import { tellUntilAnswered } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad, type Road } from '@/ext-framework/processing/delivery/roads';
import { GivenUpPrints } from '../../printer-core/given-up-prints';
import type { LastWord } from '../../printer-core/last-word';
import { assertGivenUp, assertLeftOff, type HaltOutcome } from '../../printer-core/left-off';
import { UnconfirmedPrints } from '../../printer-core/unconfirmed-prints';
import type { FilmPrinter } from '../film-printer';
import { type FilmTaskRecord, isEnded } from '../task-list/film-task';
import { askQueue, askQueueFor, findOutcome, refuseUntold } from '../task-list/printer-queue';
import { isAtPrinter, isBegun, isOther } from '../task-list/reconcile';
import { shownPrintOf } from '../task-list/shown-print';
import { PrintRuns } from './print-runs';

/** Who cancels: the user in the task list, the printer itself, or the page of the job. */
type CancelSource = 'task' | 'socket' | 'processing';

/**
 * A print that the printer has just made is taken back for at most `limit` ms, with `pause` ms between two attempts. The
 * next design waits for that.
 */
const TAKE_BACK = { limit: 10_000, pause: 1000 };

const ALREADY_BEGUN = 1;
/** The kind of run for a cancel. While it lasts the connection stays open, even if the user leaves the printer at once. */
const CANCEL = 'cancel';

/** A refusal that has come through the cloud is the cause of another failure. */
function isRefusedAsBegun(error: unknown): boolean {
  const { code, cause } = (error ?? {}) as { code?: number; cause?: unknown };
  return code === ALREADY_BEGUN || (cause !== undefined && isRefusedAsBegun(cause));
}

/** Cancels the tasks of this phone, and knows which of them were cancelled. */
export class PrintCancels {
  protected readonly logger: Logger;
  protected readonly runs = new PrintRuns((taskId) => this.cancelPVProcessing(taskId));
  protected readonly unconfirmed: UnconfirmedPrints;
  /** The tasks that the user has cancelled. */
  protected readonly cancelled = new Set<string>();
  /** The cancelled tasks of which the user was told that they are cancelled, until the end of the app. */
  private readonly givenUp = new Set<string>();
  /** The same for the next start of the app, where they only count for a while. */
  protected readonly keptCancels: GivenUpPrints;
  /** The task whose cancel the printer has refused last. */
  private refusedCancel = '';

  constructor(protected readonly ext: FilmPrinter) {
    this.logger = ext.createLogger('[打印]');
    this.keptCancels = new GivenUpPrints(ext);
    this.unconfirmed = new UnconfirmedPrints(ext, () => this.shownTaskId, {
      pause: (taskId) => this.halt('pausePrint', taskId),
      cancel: (taskId) => this.cancelSeen(taskId),
    });
  }

  protected get lastWord(): LastWord {
    return this.ext.processManager.lastWord;
  }

  /** After a refused cancel the print may have ended. Only the queue tells whose print the printer works on by now. */
  private async cancelSeen(taskId: string): Promise<void> {
    if (this.refusedCancel === taskId && !(await askQueue(this.ext))) refuseUntold();
    return this.cancelPVProcessing(taskId, 'processing');
  }

  /** The printer may go on after a lost answer, and even after it has confirmed the order. So its queue is looked at. */
  protected async halt(name: 'pausePrint' | 'cancelPrint', taskId: string): Promise<Road> {
    const { ext } = this;
    const isLast = this.lastWord.watchTaps();
    let outcome: HaltOutcome = 'untold';
    let hasFailed = false;
    const look = async () => {
      const before = outcome;
      outcome = await findOutcome(ext, name, taskId, { hasFailed });
      // The printer knows its print again, but has not followed the order.
      if (before === 'resting' && outcome === 'ignored') askByEveryRoad(ext, name).catch(() => undefined);
      return outcome;
    };
    const cancel = () =>
      this.tellToCancel(taskId).catch((error) => {
        hasFailed = true;
        if (mayBeRefusal(error)) this.refusedCancel = taskId;
        return assertGivenUp(error, look);
      });
    const pause = () => tellUntilAnswered(() => askByEveryRoad(ext, name), isLast);
    const road = await (name === 'cancelPrint' ? cancel() : pause()).catch((error) => {
      // The printer works on a print, so it may be told again, even if it hides its queue.
      if (outcome === 'ignored') this.refusedCancel = '';
      throw orderFailure(error);
    });
    // A cancel names no print, so it could end the next one.
    const pauseAgain = async () => isLast() && askByEveryRoad(ext, name);
    await assertLeftOff(look, name === 'pausePrint' ? pauseAgain : undefined);
    return road;
  }

  /**
   * Repeats the cancel until the printer answers. The order names no print, so a repeated one must not hit the next print.
   */
  private tellToCancel(taskId: string): Promise<Road> {
    const { ext } = this;
    let isTold = false;
    let isOver = false;
    const tell = async () => {
      const isDue = !isTold || ((await findOutcome(ext, 'cancelPrint', taskId)) === 'ignored' && !isOver);
      if (!isDue) throw new Error('the printer has left off');
      isTold = true;
      return askByEveryRoad(ext, 'cancelPrint');
    };
    return tellUntilAnswered(tell).finally(() => {
      isOver = true;
    });
  }

  /**
   * Takes the task from the printer, and then from the list. A task that the printer does not give up stays as it is,
   * and the call fails.
   */
  cancelPVProcessing(taskId = this.shownTaskId, source: CancelSource = 'task'): Promise<void> {
    // The printer has given the task up by itself.
    if (source === 'socket') return this.closeTask(taskId, true);
    return this.ext.runs.during(CANCEL, () => this.cancelOnce(taskId, source));
  }

  isGivenUp(taskId: string): boolean {
    return this.givenUp.has(taskId) || this.keptCancels.has(taskId);
  }

  private giveUp(taskId: string): void {
    this.givenUp.add(taskId);
    this.keptCancels.confirm(taskId);
  }

  /** Called when the cancel has failed, or when the task is new: a restarted printer may give it the id of an old one. */
  forgetCancel(taskId: string): void {
    this.cancelled.delete(taskId);
    this.givenUp.delete(taskId);
    this.keptCancels.forget(taskId);
  }

  /**
   * Takes back a print that was cancelled before the printer had made it. A printer that is still busy with it is told
   * again.
   */
  readonly takeBack = singleFlightByKey(
    (taskId: string): Promise<void> =>
      this.ext.runs.during(CANCEL, async () => {
        for (const since = Date.now(); ; await sleep(TAKE_BACK.pause)) {
          try {
            return await this.cancelPVProcessing(taskId, 'processing');
          } catch (error) {
            if (!isNotSent(error) && !hasPassed(TAKE_BACK.limit, since)) continue;
            if (!this.ext.connected) this.takeBackOnceFound(taskId);
            throw error;
          }
        }
      }),
  );

  /** Otherwise the task would stay first in the queue, and the next start would print it. */
  private takeBackOnceFound(taskId: string): void {
    const failed = (error: unknown) => this.logger.error('the printer keeps a cancelled task', error);
    this.ext.once('connected', () => void this.takeBack(taskId).catch(failed));
  }

  /** One cancel for each task at a time: the order names no task, so that of a second tap would hit the next print. */
  private readonly cancelOnce = singleFlightByKey(
    async (taskId: string, source: CancelSource): Promise<void> => {
      const { ext } = this;
      const task = await ext.taskController.findTask(taskId);
      if (!task) throw new Error('task id not found');
      if (isEnded(task) && !(await this.isStillQueued(taskId))) {
        // Between two steps the queue may lack a print, which then seems to be cancelled and goes on.
        if (source === 'processing' && task.currentStatus === 'CANCEL_PROCESS') this.giveUp(taskId);
        return task.currentStatus === 'CANCEL_PROCESS' ? this.closeTask(taskId) : undefined;
      }
      trackProcessingResult({ result: 'cancel', taskId });
      this.refusedCancel = '';
      const isOfPrinter = task.snCode === ext.deviceInfo.snCode;
      if (!ext.connected || !isOfPrinter) {
        // Disconnected, the phone can still end its own transfer.
        this.runs.stop(taskId);
        if (isOfPrinter) this.unconfirmed.cancelWhenSeen(taskId);
        raiseCommonError(CommonError.DISCONNECTED);
      }
      try {
        this.cancelled.add(taskId);
        this.keptCancels.begin(taskId);
        if (await this.takeFromPrinter(task)) {
          this.giveUp(taskId);
          await this.closeTask(taskId, source === 'task');
        } else await ext.taskController.updateTaskData();
      } catch (error) {
        this.forgetCancel(taskId);
        this.logger.error('cancelPVProcessing', error);
        if (this.unconfirmed.noteFailedCancel(taskId, error)) this.keptCancels.begin(taskId);
        throw error;
      }
    },
  );

  /**
   * Whether the task is still in the queue: the phone may have taken it for lost. A cancelled task may stay there for a
   * while.
   */
  private async isStillQueued(taskId: string): Promise<boolean> {
    const queue = this.ext.connected ? await askQueue(this.ext) : undefined;
    return queue?.tasks.some((task) => task.id === taskId && !isEnded(task)) === true;
  }

  private get shownTaskId(): string {
    return shownPrintOf(this.ext).id ?? '';
  }

  /** Answers false when the printer had already ended the task: a cancel would hit the next one. */
  private async takeFromPrinter(task: FilmTaskRecord): Promise<boolean> {
    const { id } = task;
    // Also looks into the history, as the next print may already be shown.
    const isFinished = () =>
      [shownPrintOf(this.ext), ...this.ext.taskController.historyTasks].some(
        (known) => known.id === id && known.currentStatus === 'FINISH_PROCESS',
      );
    const wasFinished = isFinished();
    const queue = await askQueueFor(this.ext, id);
    const listed = queue?.tasks.find((task) => task.id === id && !isEnded(task));
    if (queue && !listed) {
      const hasEnded = [...queue.tasks, ...queue.historyTasks].some((told) => told.id === id);
      if (hasEnded) return false;
      // A cancel names no task, so it could end a waiting print.
      const isNextThere = queue.tasks.some(isOther(isAtPrinter, this.ext));
      if (isNextThere || !(await this.ext.taskController.hidesPrint(queue.tasks, [task]))) {
        this.giveUp(id);
        return false;
      }
    }
    // A start names no task either: if it arrived after the cancel, it would begin the next print.
    if (queue && queue.tasks.length > 1) {
      const isStarted = queue.tasks.find(isAtPrinter)?.id === id;
      await this.lastWord.settleStart(
        isStarted ? () => this.halt('pausePrint', this.shownTaskId) : undefined,
      );
    }
    // The printer may report the end of the print before it answers.
    if (!wasFinished && isFinished()) return false;
    // Without a queue, the printer's notices are newer than the phone's record.
    const told = () => (listed ? [listed] : [task, shownPrintOf(this.ext)]);
    const hasBegun = () => told().some((known) => known.id === id && isBegun(known));
    if (hasBegun() || !(await this.withdraw(id, hasBegun))) await this.cancelPrint(id);
    return true;
  }

  /**
   * Withdraws a waiting print. Answers false when it has begun meanwhile, which is checked because the cloud may lose the
   * refusal.
   */
  private async withdraw(id: string, hasBegun: () => boolean): Promise<boolean> {
    this.runs.stop(id);
    const cancel = () => this.ext.taskController.cancelTask(id);
    try {
      await cancel();
      const look = async () => (hasBegun() ? 'obeyed' : findOutcome(this.ext, 'cancelTask', id));
      await assertLeftOff(look, cancel);
      return !hasBegun();
    } catch (error) {
      if (hasBegun() || isRefusedAsBegun(error)) return false;
      throw error;
    }
  }

  /**
   * Ends the print that the printer works on. The user is told of an open lid only if the printer has refused because of it.
   */
  async cancelPrint(taskId: string, source?: CancelSource): Promise<unknown> {
    const { ext } = this;
    this.runs.stop(taskId);
    const answer = await this.halt('cancelPrint', taskId).catch((error) => {
      if (!isRefusal(error) || !ext.gapOpenCheck()) throw error;
      raiseCommonError({ ...CommonError.BUSY, msg: ext.getBusyDescTips('BUSY_GAP_OPEN') });
    });
    if (source === 'task') ext.showToast('warning', 'device.pv210.cancel_3');
    return answer;
  }

  /** Also called when the printer reports the cancel, so the user is told only once. */
  private async closeTask(taskId: string, isShown = false): Promise<void> {
    const { ext } = this;
    this.runs.stop(taskId);
    ext.taskController.changes++;
    const task = await ext.taskController.getTaskDetail(taskId);
    if (isShown && task && task.currentStatus !== 'CANCEL_PROCESS') {
      ext.showToast('warning', 'device.pv210.cancel_3');
    }
    await ext.taskController.moveTaskToHistory(taskId);
    await this.removePDPassData(taskId);
  }

  /** Removes the folder of a task, or has it removed as soon as the phone no longer works on print data. */
  async removePDPassData(taskId: string): Promise<void> {
    const { processUtils, taskController } = this.ext;
    if (!taskController.getTaskById(taskId)) return;
    if (processUtils.isGeneratePrnSyncRunning) taskController.addPendingRemoveTask(taskId);
    else taskController.removeTaskFolder(taskId);
  }
}

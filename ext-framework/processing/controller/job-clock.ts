import { effectScope, watch } from 'vue';
import type { Logger } from '@/common/log';
import { hasPassed } from '@/common/timing';
import type { ExtDefinition } from '../../contract/definition';
import type { TaskListManager } from '../../contract/processing-services';
import { JobState } from './job-state';
import { useProcessTimer } from './process-timer';
import type { ProcessingExt } from './processing-ext';

const TASK_INFO_INTERVAL_MS = 100;

/** The time of a job: how long it takes, how long it has run, and whether the page counts up or down. */
export class JobClock<E extends ProcessingExt = ProcessingExt> extends JobState {
  protected readonly logger: Logger;

  constructor(readonly ext: E) {
    super();
    this.logger = ext.createLogger('[processing]');
  }

  /** This host keeps no task list, so calls to it are dropped. */
  protected get taskListManager(): Partial<TaskListManager> {
    return (this.ext.appContext.utils.taskListManager ?? {}) as Partial<TaskListManager>;
  }

  checkShowEstimateTime(): boolean {
    const { config } = this.ext;
    return this.isForMode(config) ?? config.showEstimateTime ?? true;
  }

  checkShowCountTime(): boolean {
    const { config } = this.ext;
    return this.isForMode(config) ?? config.countTime ?? false;
  }

  /** If the model has a list of modes, only that list decides. */
  private isForMode({ countTimeModes = [] }: ExtDefinition): boolean | undefined {
    return countTimeModes.length > 0 ? countTimeModes.includes(this.processingMode.value) : undefined;
  }

  protected updateTimeDisplay(): void {
    this.isShowEstimateTime.value = this.checkShowEstimateTime();
    this.isShowCountTime.value = this.checkShowCountTime();
  }

  updateTotalTime(total: number, totalTask = -1): void {
    this.totalTime.value = total;
    this.totalTaskTime.value = totalTask;
    this.hasGenerateTotalTime = total;
    if (this.checkShowCountTime()) this.timeUse.value = total * 1000;
    if (!this.ext.config.keepsTaskTimes) return;
    if (total !== -1) this.ext.taskDeviceInfo = { totalTime: total };
    if (totalTask !== -1) this.ext.taskDeviceInfo = { totalTaskTime: totalTask };
  }

  updateTaskInfo(timeUse: number): void {
    this.taskListManager.updateProcessInfo?.({
      id: this.taskId,
      timeUse,
      totalTime: this.hasGenerateTotalTime,
      countTime: this.checkShowCountTime(),
      processStartPoint: '',
    });
  }

  /** Without a total time no countdown starts. `since` is the time when the machine went on, by default now. */
  protected runTimer(since?: number): void {
    this.updateTimeDisplay();
    const total = this.hasGenerateTotalTime === -1 ? this.totalTime.value : this.hasGenerateTotalTime;
    this.timer ??= this.createTimer();
    const { timer } = this;
    this.destroyProcessingEvent();
    this.lastEffectScope = effectScope(true);
    this.lastEffectScope.run(() => watch(timer.timeUse, (value) => this.showTime(value), { flush: 'sync' }));
    const elapsed = this.pauseTimeUse;
    if (!this.isShowCountTime.value) {
      timer.start(since);
      if (elapsed !== undefined) timer.setTimeUse(elapsed);
    } else if (total > 0) {
      this.hasGenerateTotalTime = total;
      timer.startCountdown(total, since);
      if (elapsed !== undefined) timer.setStart(total, elapsed);
    } else return;
    this.pauseTimeUse = undefined;
  }

  /** Keeps the time of a job that was found paused. The timer uses it when the job goes on. */
  protected holdTimer(elapsed: number): void {
    const total = this.totalTime.value;
    const isCountingDown = this.checkShowCountTime();
    if (elapsed <= 0 || (isCountingDown && total <= 0)) return;
    this.timeUse.value = (isCountingDown ? total - elapsed : elapsed) * 1000;
    this.hasGenerateTotalTime = total;
    this.updateTaskInfo(this.timeUse.value);
    this.pauseTimeUse = elapsed;
  }

  private createTimer() {
    let toldAt = 0;
    return useProcessTimer((value) => {
      if (value < 0 || !hasPassed(TASK_INFO_INTERVAL_MS, toldAt)) return;
      toldAt = Date.now();
      this.updateTaskInfo(value);
    });
  }

  private showTime(value: number): void {
    if (value === 0) return;
    this.timeUse.value = Math.max(value, 0);
    const { isShowCountTime, totalTime, timeUse } = this;
    this.realTimeUse.value = isShowCountTime.value ? totalTime.value - value / 1000 : timeUse.value / 1000;
  }

  pauseTimer(): void {
    this.timer?.pause(Math.max(this.totalTime.value, 0) * 1000);
  }

  resetTimer(): void {
    this.timer?.reset();
  }

  /** The next start creates a new timer. */
  resetTimeUse(): void {
    this.resetTimer();
    this.timer = undefined;
  }

  setFinishTimeUse(): void {
    const value = this.timer?.timeUse.value;
    if (value) this.timeUse.value = Math.max(value, 0);
  }

  /** The page no longer follows the timer. */
  destroyProcessingEvent(): void {
    this.lastEffectScope?.stop();
    this.lastEffectScope = undefined;
  }

  destroy(): void {
    this.destroyProcessingEvent();
    this.resetTimer();
    this.resetState();
  }
}

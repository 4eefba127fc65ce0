import { askTwice, sleep } from '@/common/timing';
import { PAUSE_CONFIRM_STEP_MS, PAUSE_CONFIRM_TIMEOUT_MS } from '../model/open-constants';
import { HeadCooling } from './cooling';
import { headReading, headReadings, isSameHeat, readTemperature } from './head-readings';
import { type PollRequest, SharedPolling } from './polling';

interface OverheatAlarm {
  head?: number;
  temp?: number;
  threshold?: number;
}

/** The temperature of a simulated alarm when none is known. */
const SIMULATED_TEMP = 46;

/** Watches for overheated heads. Their job waits until they have cooled down or the user continues it. */
export class HeadTempService extends HeadCooling {
  private lastTaskRunning: boolean | null = null;
  /** The job that the alarm is about. */
  private heatedTask = '';
  private readonly polling = new SharedPolling(() => this.pollOnce(), this.log.write);

  // Alarms.

  onOverheatAlarm({ head, temp, threshold }: OverheatAlarm): void {
    this.overheatActive = true;
    this.heatedTask = this.task.id;
    if (this.task.id) this.alarmSeq++;
    if (typeof threshold === 'number' && Number.isFinite(threshold)) this.lastAlarmThreshold = threshold;
    const told = readTemperature(temp);
    if (told !== null) {
      const roads = head === 1 || head === 2 ? [head] : [1, 2];
      const others = this.heads.filter(({ road }) => !roads.includes(road));
      const heated = roads.map((road) => headReading(this.ext.deviceInfo, road, told));
      this.heads = [...others, ...heated].sort((one, other) => one.road - other.road);
    }
    this.doorsStaleForDialog = true;
    this.log.write('alarm.received', { head, temp, threshold });
    this.pushState('alarm');
  }

  /** The printer repeats its alarm only after minutes, so a hot head may be without an alarm for a while. */
  onOverheatCleared(force = false): void {
    if (!this.overheatActive && !force) return;
    if (!force && !this.isCooledDown) {
      this.log.write('alarm.clearIgnored', { why: 'stillHot', temps: this.temperatures });
      return;
    }
    this.overheatActive = false;
    this.log.write('alarm.cleared', { force });
    this.pushState('alarmCleared');
  }

  // The job.

  onTaskUpdated(): void {
    const { id, isRunning } = this.task;
    this.quota.syncTask(id);
    const hasStarted = isRunning && this.lastTaskRunning === false;
    const hasStopped = !isRunning && this.lastTaskRunning === true;
    this.lastTaskRunning = isRunning;
    if (hasStopped && this.overheatActive) {
      void this.pollOnce().then(() => this.pushStateIfChanged('tempsRefreshedOnPause'));
    }
    if (isRunning) this.onTaskRunning(id, hasStarted);
    this.pushStateIfChanged('taskUpdated');
  }

  private onTaskRunning(id: string, hasStarted: boolean): void {
    const isSettled = this.quota.settlePending(id);
    if (isSettled) this.pushState('quotaConsumed');
    if (this.cooling) void this.ensureCoolingStopped('taskResumed');
    if (!hasStarted || !this.overheatActive) return;
    const isHandled = isSettled || this.quota.hasQuota(id);
    const note = isHandled
      ? '算处置（额度还有=弹窗被忽略，或上位机用额度换来的恢复）'
      : '不算处置（额度用完 + 下位机恢复）→ 高温态保留，再停下来仍是高温暂停';
    this.log.write('alarm.resumeSeen', { isHandled, note });
    if (isHandled) this.overheatActive = false;
  }

  /**
   * For the dialog about an overheated head. `accepted` means that the order was taken; that the job goes on is reported
   * later.
   */
  async continueProcess(): Promise<{ accepted: boolean; blockedBy?: string; reason?: string }> {
    const { tasks, lastWord } = this.ext.processManager;
    const send = lastWord.beginStart();
    const { lid } = await this.refreshDoorStatus();
    if (lid === true) {
      const key = 'device.pv220.close_lid_to_process';
      this.log.write('continue.blocked', { blockedBy: 'lid' });
      return { accepted: false, blockedBy: 'lid', reason: this.ext.formatMsg(key) || key };
    }
    const { id } = this.task;
    if (!id) {
      this.log.write('continue.noTask');
      return { accepted: false };
    }
    // The job with the hot heads may have ended since, and another user may have paused the next one to reach into the
    // printer.
    if (this.heatedTask && id !== this.heatedTask) {
      this.log.write('continue.otherTask', { taskId: id, heatedTask: this.heatedTask });
      return { accepted: false };
    }
    try {
      await tasks.start(id, send);
    } catch (error) {
      this.log.write('continue.failed', error);
      this.quota.clearPending('continueFailed');
      return { accepted: false };
    }
    this.log.write('continue.sent', { taskId: id });
    return { accepted: true };
  }

  /** After a lost link the app has forgotten the alarm, so the temperatures themselves count. */
  async shouldBlockContinueFresh(): Promise<boolean> {
    if (this.isCleaning) return true;
    await this.pollOnce();
    if (!this.overheatActive && this.isHot) {
      this.overheatActive = true;
      this.heatedTask = this.task.id;
      this.pushState('hotOnContinue');
    }
    return this.overheatActive && !this.isContinueAllowed();
  }

  markContinueAttempt(taskId: string): void {
    if (!taskId) return;
    if (this.overheatActive && !this.isCooledDown) {
      this.quota.markPending(taskId);
      return;
    }
    const why = this.overheatActive ? 'temperatureRecovered' : 'noActiveOverheat';
    this.log.write('quota.skipMark', { why });
  }

  // Temperatures.

  async isOverheatedNow(): Promise<boolean> {
    if (this.threshold === null) return false;
    await this.pollOnce();
    if (this.isHot) this.log.write('isOverheatedNow', { temps: this.temperatures });
    return this.isHot;
  }

  startPolling(request: PollRequest): { ok: boolean } {
    return this.polling.start(request);
  }
  stopPolling(request: PollRequest): { ok: boolean } {
    return this.polling.stop(request);
  }

  private async pollOnce(): Promise<void> {
    const { ext } = this;
    const { device } = ext;
    type Answer = { printer_head_param?: unknown } | undefined;
    try {
      // Tries twice, as the known temperatures may be from before a loss of the link.
      const answer = await askTwice(() => ext.apis!.getPrinterHeadInfo<Answer>());
      const heads = headReadings(ext.deviceInfo, answer?.printer_head_param);
      if (ext.device !== device || isSameHeat(heads, this.heads)) return;
      this.heads = heads;
      ext.emitExtMsg('ext:headTemp:temp', { snCode: String(ext.deviceInfo.snCode ?? ''), heads });
      this.pushState('temp');
    } catch (error) {
      this.log.write('poll.failed', error);
    }
  }

  onConnectionChanged(isConnected: boolean): void {
    if (!isConnected) {
      this.overheatActive = false;
      this.cooling = false;
      this.mayStillCool = true;
      this.polling.forgetAll('disconnected');
    }
    this.pushState(isConnected ? 'connected' : 'disconnected');
  }

  /** For developers: the printer itself raises the alarm only every ten minutes. */
  async simulateOverheatAlarm(): Promise<void> {
    await this.pollOnce();
    const { threshold, temperatures } = this;
    const fallback = threshold === null ? SIMULATED_TEMP : threshold + 1;
    const temp = temperatures.length ? Math.max(...temperatures) : fallback;
    this.log.write('debug.simulateOverheat', { temp, threshold });
    if (this.task.isRunning) await this.pauseForSimulation();
    this.onOverheatCleared(true);
    this.onOverheatAlarm({ head: 1, temp, threshold: threshold ?? undefined });
  }

  private async pauseForSimulation(): Promise<void> {
    await this.ext.pauseProcessing().catch((error) => {
      this.log.write('!debug.simulateOverheat.pauseFailed', error);
    });
    const end = Date.now() + PAUSE_CONFIRM_TIMEOUT_MS;
    while (this.task.isRunning && Date.now() < end) await sleep(PAUSE_CONFIRM_STEP_MS);
    if (!this.task.isRunning) return;
    const note = '任务态没在超时内变成暂停，注入的告警可能不产生高温暂停条';
    this.log.write('!debug.simulateOverheat.waitPausedTimeout', { note });
  }
}

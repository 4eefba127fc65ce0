import { failureText } from '@/common/failure-text';
import { singleFlight, sleep, startLimit, withTimeout } from '@/common/timing';
import { begunStages, endStages, jobStages } from '@/ext-framework/contract/job-stages';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { isHaltOfFormer } from '@/ext-framework/core/reports/work-reports';
import { StepRest } from '@/ext-framework/core/runs/step-rest';
import { readMachineTask } from '@/ext-framework/processing/delivery/machine-task';
import { isBurningOpen, warnOfOpenLid } from '../reports/part-reports';
import { decideStatus, isUnknownState, stageOfAction, stageOfWorkState } from '../states';
import type { PartExt } from './cm420-ext';
import type { Cm420Info, RunningStatus } from './cm420-info';

/** For so long an idle machine may still go on with its job. */
const IDLE_DELAY_MS = 2500;
const RESEED_ATTEMPTS = 3;
const RESEED_PAUSE_MS = 5000;
/** So long the state waits to hear of its task. */
const TASK_MS = 2000;
/** Behind these somebody may reach into the machine. */
const haltStages: readonly string[] = [...endStages, 'PAUSE_PROCESS'];

/** What the machine is at, as it reports it: the stage of the job, and its task. */
export class MachineStatus {
  /** The task that the machine has told last; nothing for a frame, and with some firmware for other phones' jobs. */
  reportedTaskId = '';
  /** What it had named when it was found at rest. */
  private lastTaskId?: unknown;
  private readonly rest = new StepRest(IDLE_DELAY_MS);
  /** What the machine has last told by itself. */
  private lastReport?: { workStatus: string };

  constructor(
    private readonly ext: PartExt<
      | 'alarms'
      | 'config'
      | 'connector'
      | 'createLogger'
      | 'delivery'
      | 'emit'
      | 'frame'
      | 'hasNewerStatus'
      | 'isWalkBorder'
      | 'processManager'
    >,
  ) {}

  /** Makes the job's stage of the state in which the machine reports to be. */
  syncProcessingStatus(workState = '', patch: Cm420Info = {}): void {
    const { ext } = this;
    const { stage } = ext.processManager.state;
    const isBack = workState !== '' && stage === 'DISCONNECT';
    const event = stageOfWorkState(workState) ?? (isBack ? 'IDLE' : undefined);
    if (!event && isUnknownState(workState)) {
      this.clear();
      // Whoever connects meanwhile could not see its job, nor stop it.
      const isHidden = workState.startsWith('Work') && ['DISCONNECT', 'IDLE'].includes(stage);
      ext.updateDeviceInfo(isHidden ? { ...patch, currentStatus: 'START_PROCESS' } : patch);
      return;
    }
    // An error or a restart has ended the job: what follows is no rest of it.
    if (!event && workState) ext.delivery.leaveJob();
    ext.frame.follow(event);
    const decision = decideStatus(event, stage);
    if (decision === 'DEFER') {
      ext.updateDeviceInfo(patch);
      this.rest.begin(() => ext.updateDeviceInfo({ currentStatus: 'IDLE' }));
      return;
    }
    this.clear();
    ext.updateDeviceInfo(decision === 'APPLY' ? { ...patch, currentStatus: event } : patch);
  }

  takeWorkState(workStatus: string): void {
    this.lastReport = { workStatus };
    this.applyWorkState(workStatus);
  }

  /** Fails when the machine does not tell. What it has reported since it was asked is newer than its answer. */
  async renewWorkState(ask: () => Promise<string | undefined>): Promise<string> {
    const { lastReport } = this;
    const workStatus = await ask();
    if (this.lastReport && this.lastReport !== lastReport) return this.lastReport.workStatus;
    if (!workStatus) throw new Error('the machine does not tell its state');
    this.applyWorkState(workStatus);
    return workStatus;
  }

  /** The state itself is news as well. */
  private applyWorkState(workStatus: string): void {
    const { ext } = this;
    const wasBurningOpen = isBurningOpen(ext);
    ext.hasNewerStatus = true;
    this.syncProcessingStatus(workStatus, { status: { ...ext.deviceInfo.status, workStatus } });
    // Its button or another phone may begin a job while somebody reaches in.
    if (!wasBurningOpen) warnOfOpenLid(ext);
  }

  /** The machine has begun, held or ended its work. */
  applyDeviceProcessEvent(action: string, taskId: string): void {
    const { processManager, frame } = this.ext;
    const { isLocalTask, taskId: ownTask } = processManager.state;
    const event: MachineState | undefined = stageOfAction(action);
    if (haltStages.includes(event ?? '') && isHaltOfFormer(this.ext, taskId)) return;
    if (taskId) this.reportedTaskId = taskId;
    // Some firmware names no task at all: what it takes up behind an upload is this app's.
    else if (action === 'ready') this.reportedTaskId = isLocalTask ? ownTask : '';
    processManager.ensureTaskId(taskId);
    if (!event) return;
    frame.follow(event);
    this.clear();
    this.ext.updateDeviceInfo({ currentStatus: event });
  }

  /**
   * While nobody was connected, another phone may have given the machine another job: without its name it would pass for a
   * frame, whose end would end it. Frames have no task, and some firmware names none.
   */
  async renewTask(workState = this.ext.deviceInfo.status?.workStatus): Promise<void> {
    const { ext } = this;
    if (!['DISCONNECT', undefined].includes(ext.deviceInfo.currentStatus)) return;
    const { delivery } = ext;
    // One that waits is asked for only where it would pass for this app's frame.
    const stages = delivery.frames.mayRun ? jobStages : begunStages;
    const isNewJob = stages.includes(stageOfWorkState(workState) ?? '') && !delivery.hasNamelessCancel;
    if (!this.reportedTaskId && !isNewJob) {
      this.lastTaskId = ext.deviceInfo.config?.taskId;
      return;
    }
    const asked = readMachineTask(ext, ext.createLogger('[CM420]'));
    const taskId = await withTimeout(asked, TASK_MS).catch(() => undefined);
    // At a frame the machine still names its last task.
    const isLast = taskId === this.lastTaskId || delivery.jobs.named.has(taskId ?? '');
    const isFrame = !this.reportedTaskId && delivery.frames.mayRun && isLast;
    if (taskId && !isFrame) this.reportedTaskId = taskId;
  }

  /** What would have followed a moment's idleness is not heard any more, or has been heard. */
  clear(): void {
    this.rest.end();
  }

  /** The native screen of the job is covered meanwhile. Answers the state that the machine tells with it. */
  async renewHoming(): Promise<string | undefined> {
    const { alarms, apis, deviceInfo } = this.ext;
    const { toldReset } = alarms;
    const { state, homing_status: isHoming } =
      (await apis!.getRunningStatus!<RunningStatus | undefined>()) ?? {};
    const isCovered = isHoming === true && deviceInfo.currentStatus === 'BEFORE_START';
    // An end that it has reported since is newer, and is told only once.
    if (toldReset === alarms.toldReset) alarms.reportResetState(isCovered);
    return state;
  }

  /** After a lost connection the machine does not repeat what it has told meanwhile. */
  readonly reseed = singleFlight(async () => {
    const { ext } = this;
    for (let attempt = 1; ext.apis?.getRunningStatus && attempt <= RESEED_ATTEMPTS; attempt++) {
      if (attempt > 1) await sleep(RESEED_PAUSE_MS);
      if (!ext.deviceInfo.connected) return;
      try {
        await this.renewWorkState(async () => {
          const state = await this.renewHoming();
          if (state) await this.renewTask(state);
          return state;
        });
        return;
      } catch (error) {
        ext.logWarn('reseedRunningStatus', attempt, failureText(error));
      }
    }
    // Nobody waits for it any longer, but a job that goes on would stay unseen.
    const isUnknown = ext.apis?.getRunningStatus && !ext.deviceInfo.status?.workStatus;
    if (isUnknown) startLimit(RESEED_PAUSE_MS, () => void this.reseed());
  });
}

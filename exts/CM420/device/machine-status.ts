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

/** For this long, an idle machine may still go on with its job. */
const IDLE_DELAY_MS = 2500;
const RESEED_ATTEMPTS = 3;
const RESEED_PAUSE_MS = 5000;
/** How long the app waits for the task that belongs to a state. */
const TASK_MS = 2000;
/** After these stages somebody may reach into the machine. */
const haltStages: readonly string[] = [...endStages, 'PAUSE_PROCESS'];

/** Follows the machine's state, and derives the job's stage and task from it. */
export class MachineStatus {
  /** The task that the machine has reported last. Empty for a frame, and with some firmware for other phones' jobs. */
  reportedTaskId = '';
  /** The task that the machine named when it was found idle. */
  private lastTaskId?: unknown;
  private readonly rest = new StepRest(IDLE_DELAY_MS);
  /** The last state that the machine has reported by itself. */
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

  /** Sets the job's stage according to the state that the machine reports. */
  syncProcessingStatus(workState = '', patch: Cm420Info = {}): void {
    const { ext } = this;
    const { stage } = ext.processManager.state;
    const isBack = workState !== '' && stage === 'DISCONNECT';
    const event = stageOfWorkState(workState) ?? (isBack ? 'IDLE' : undefined);
    if (!event && isUnknownState(workState)) {
      this.clear();
      // The machine works in an unknown state. Without a stage, an app that connects now could neither show nor stop its
      // job.
      const isHidden = workState.startsWith('Work') && ['DISCONNECT', 'IDLE'].includes(stage);
      ext.updateDeviceInfo(isHidden ? { ...patch, currentStatus: 'START_PROCESS' } : patch);
      return;
    }
    // An error or a restart has ended the job, so idleness after it is not a rest between two steps.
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

  /** Asks for the machine's state, and fails without an answer. Later reports are newer than the answer. */
  async renewWorkState(ask: () => Promise<string | undefined>): Promise<string> {
    const { lastReport } = this;
    const workStatus = await ask();
    if (this.lastReport && this.lastReport !== lastReport) return this.lastReport.workStatus;
    if (!workStatus) throw new Error('the machine does not tell its state');
    this.applyWorkState(workStatus);
    return workStatus;
  }

  /** Also when the job's stage stays the same, this state is newer than the cloud's. */
  private applyWorkState(workStatus: string): void {
    const { ext } = this;
    const wasBurningOpen = isBurningOpen(ext);
    ext.hasNewerStatus = true;
    this.syncProcessingStatus(workStatus, { status: { ...ext.deviceInfo.status, workStatus } });
    // The machine's button or another phone may begin a job while the lid is open and somebody reaches in.
    if (!wasBurningOpen) warnOfOpenLid(ext);
  }

  /** Whether this reports the end or a pause of a job before the running one. */
  isHaltOfFormer(action: string, taskId: string): boolean {
    return haltStages.includes(stageOfAction(action) ?? '') && isHaltOfFormer(this.ext, taskId);
  }

  /** For reports that the machine has begun, paused or ended its work. */
  applyDeviceProcessEvent(action: string, toldTaskId: string): void {
    const { delivery, processManager, frame } = this.ext;
    const taskId = delivery.isOfFrame(toldTaskId, this.lastTaskId) ? '' : toldTaskId;
    const { isLocalTask, taskId: ownTask } = processManager.state;
    const event: MachineState | undefined = stageOfAction(action);
    if (this.isHaltOfFormer(action, taskId)) return;
    if (taskId) this.reportedTaskId = taskId;
    // Some firmware names no task at all. A job that becomes ready after this app's upload is this app's. Until the machine is
    // sent that, it may only be a frame that begins late.
    else if (action === 'ready') {
      const isSent = isLocalTask && delivery.jobs.taskId === ownTask;
      this.reportedTaskId = isSent ? ownTask : '';
    }
    processManager.ensureTaskId(taskId);
    if (!event) return;
    frame.follow(event);
    this.clear();
    this.ext.updateDeviceInfo({ currentStatus: event });
  }

  /**
   * Asks for the task after a reconnect: meanwhile another phone may have sent another job. Without its task that would pass
   * for this app's frame, and be stopped as one. Frames have no task, and some firmware names none.
   */
  async renewTask(workState = this.ext.deviceInfo.status?.workStatus): Promise<void> {
    const { ext } = this;
    if (!['DISCONNECT', undefined].includes(ext.deviceInfo.currentStatus)) return;
    const { delivery } = ext;
    // A waiting job matters only where it would pass for this app's frame.
    const stages = delivery.frames.mayRun ? jobStages : begunStages;
    const isNewJob = stages.includes(stageOfWorkState(workState) ?? '') && !delivery.hasNamelessCancel;
    if (!this.reportedTaskId && !isNewJob) {
      this.lastTaskId = ext.deviceInfo.config?.taskId;
      return;
    }
    const asked = readMachineTask(ext, ext.createLogger('[CM420]'));
    const taskId = await withTimeout(asked, TASK_MS).catch(() => undefined);
    if (taskId && !delivery.isOfFrame(taskId, this.lastTaskId)) this.reportedTaskId = taskId;
  }

  /** Stops waiting for another step after a moment of idleness. */
  clear(): void {
    this.rest.end();
  }

  /** While a machine with a waiting job is homing, the native job screen is covered. Answers the machine's state. */
  async renewHoming(): Promise<string | undefined> {
    const { alarms, apis, deviceInfo } = this.ext;
    const { toldReset } = alarms;
    const { state, homing_status: isHoming } =
      (await apis!.getRunningStatus!<RunningStatus | undefined>()) ?? {};
    const isCovered = isHoming === true && deviceInfo.currentStatus === 'BEFORE_START';
    // If the end of the homing was reported meanwhile, that is newer, and won't be reported again.
    if (toldReset === alarms.toldReset) alarms.reportResetState(isCovered);
    return state;
  }

  /** After a lost connection the machine doesn't repeat its reports, so it is asked for its state. */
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
    // The caller waits no longer, but a running job would stay invisible, so the question is repeated later.
    const isUnknown = ext.apis?.getRunningStatus && !ext.deviceInfo.status?.workStatus;
    if (isUnknown) startLimit(RESEED_PAUSE_MS, () => void this.reseed());
  });
}

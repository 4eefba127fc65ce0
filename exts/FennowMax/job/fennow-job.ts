import { failureText } from '@/common/failure-text';
import { isSafePathPart } from '@/common/ids';
import { singleFlight } from '@/common/timing';
import { begunStages, endStages, jobStages } from '@/ext-framework/contract/job-stages';
import type { MachineJob } from '@/ext-framework/contract/machine-job';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { jobStateOf, type ProcessingStateSnapshot } from '@/ext-framework/contract/processing-state';
import type { ProcessingTaskRecord } from '@/ext-framework/contract/task-store';
import { changeTasks, changeTasksQuietly } from '@/ext-framework/contract/task-writes';
import { JobFile } from '@/ext-framework/processing/job/prepared-job';
import {
  isStillCancelled,
  keepCancel,
  readWorkedMs,
} from '@/ext-framework/processing/process-manager/kept-cancel';
import { MachineSilence } from '@/ext-framework/processing/process-manager/machine-silence';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import { dropOthers } from '@/ext-framework/processing/process-manager/task-journal';
import { endRecord, tellUnseenEnd } from '@/ext-framework/processing/process-manager/unseen-end';
import { actionGuards } from '../checks/guards';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { LostParts } from './lost-parts';

/** In the words of the machine. */
const ENDS = ['FINISH_PROCESS', 'CANCEL_PROCESS'] as const;

/**
 * The jobs of a Fennow Max. The app only knows what the machine reports. A stored record keeps that a run was cancelled, and
 * that its end still has to be shown.
 */
export class FennowJob implements MachineJob {
  private followedTask = '';
  /** The last task that this phone has sent. */
  private ownTask = '';
  private lastStatus = '';
  private isRunning = false;
  private isAtJob = false;
  private isFree = false;
  private ownJobFound = Promise.resolve();
  private readonly silence: MachineSilence;
  private readonly lostParts: LostParts;

  constructor(private readonly ext: FennowMaxExt) {
    this.lostParts = new LostParts(ext);
    this.silence = new MachineSilence(ext, () => ext.processing.readState());
    ext.on('UPDATE_DEVICE_INFO', this.followTask, this);
  }

  private noteEnd(stage: MachineState): void {
    endRecord(BaseProcessManager.getTaskStore(), this.followedTask, stage).catch((error) =>
      this.ext.logError('noteEnd', failureText(error)),
    );
  }

  /** Shows the end of a job that the app has missed while it was closed or disconnected. */
  private readonly tellUnseenEnd = singleFlight(async () => {
    const { ext } = this;
    const store = BaseProcessManager.getTaskStore();
    const isOpen = ({ snCode, stage }: ProcessingTaskRecord) =>
      snCode === ext.deviceInfo.snCode && begunStages.includes(stage);
    const job = (await changeTasks(() => store.getAll())).find(isOpen);
    if (job) await tellUnseenEnd(ext, job, store, { ask: () => ext.processing.readState() });
  });

  private followTask(): void {
    const { calibration, work, deviceInfo } = this.ext;
    const { reportedTaskId: taskId } = work;
    const wasRunning = this.isRunning;
    this.isRunning = taskId !== '' && deviceInfo.currentStatus === 'START_PROCESS';
    if (this.isRunning && !wasRunning)
      this.followRun(taskId).catch((error) => this.ext.logError('followRun', failureText(error)));
    const { currentStatus = '' } = deviceInfo;
    const end = ENDS.find((stage) => stage === currentStatus);
    if (end && end !== this.lastStatus) this.noteEnd(end);
    this.lastStatus = currentStatus;
    const wasFree = this.isFree;
    this.isFree = Boolean(deviceInfo.connected) && endStages.includes(currentStatus);
    if (this.isFree && !wasFree)
      this.tellUnseenEnd().catch((error) => this.ext.logError('tellUnseenEnd', failureText(error)));
    const wasAtJob = this.isAtJob;
    this.isAtJob = jobStages.includes(currentStatus);
    if (wasAtJob && !this.isAtJob) calibration.marksHead = undefined;
    this.followParts();
    const isNew = taskId !== this.followedTask;
    if (!this.isAtJob || (wasAtJob && !isNew)) return;
    // The head may have been changed while the job was on its way, or before the machine repeats its last one.
    void this.ext.processor.warnOfOtherParts({ isNewJob: true });
    if (!isNew) return;
    this.followedTask = taskId;
    this.ownJobFound = this.takeUpOwn(taskId);
    this.ownJobFound.catch((error) => this.ext.logError('takeUpOwn', failureText(error)));
  }

  /** After a new start of the app, a job that it has sent before is only known by its files. */
  private async takeUpOwn(taskId: string): Promise<void> {
    if (!(await this.isOwn(taskId))) return;
    this.ownTask = taskId;
    this.ext.delivery.takeUp(taskId);
    this.followParts();
  }

  /** Only for this phone's job, as nobody knows here what another phone's job needs. */
  private followParts(): void {
    const { ext, isFree, isRunning, ownTask } = this;
    this.lostParts.follow({ isFree, isBurning: isRunning && ownTask === ext.work.reportedTaskId });
  }

  private async isOwn(taskId: string): Promise<boolean> {
    const { appDataPath, fileHelper } = this.ext;
    if (!taskId || !isSafePathPart(taskId)) return false;
    return fileHelper.exists(`${appDataPath}/task/${taskId}/${JobFile.program}`);
  }

  /** Keeps a record of the run. It may already have been cancelled before the app was closed. */
  private async followRun(taskId: string): Promise<void> {
    const { apis, delivery, deviceInfo, instanceId } = this.ext;
    const store = BaseProcessManager.getTaskStore();
    const task = { taskId, instanceId, snCode: deviceInfo.snCode ?? '' };
    const write = (elapsedTimeMs: number, now = Date.now()) =>
      store.put({
        ...task,
        ...{ stage: 'START_PROCESS', rawStatus: '', isConnected: true, createdAt: now, updatedAt: now },
        ...{ elapsedTimeMs, estimatedTimeSec: null, isMinimized: false, minimizedAt: null },
      });
    const known = await changeTasks(async () => {
      const record = await store.get(taskId);
      if (!record) {
        // Another phone's job gets no record, so that the end of this phone's last one can still be shown.
        if (!(await this.isOwn(taskId))) return undefined;
        await write(0);
      }
      dropOthers(store, task);
      return record;
    });
    if (!known) return;
    const workedMs = await readWorkedMs(apis);
    if (await isStillCancelled(known, async () => workedMs)) delivery.stopWhenSeen(taskId);
    else changeTasksQuietly(() => write(workedMs));
  }

  get state(): ProcessingStateSnapshot {
    const { deviceInfo, instanceId, work } = this.ext;
    const { currentStatus = 'IDLE', connected, snCode = '' } = deviceInfo;
    const { reportedTaskId: taskId } = work;
    const isLocalTask = this.ownTask !== '' && this.ownTask === this.followedTask;
    const known = { isConnected: Boolean(connected), isLocalTask, taskId, snCode, instanceId };
    return jobStateOf(currentStatus, known);
  }

  get isMachineSilent(): MachineJob['isMachineSilent'] {
    return this.silence.isSilent;
  }

  onStateChange(listener: (state: ProcessingStateSnapshot) => void): () => void {
    const { ext } = this;
    const tell = () => listener(this.state);
    ext.on('UPDATE_DEVICE_INFO', tell);
    tell();
    return () => ext.off('UPDATE_DEVICE_INFO', tell);
  }

  /** Only runs the checks, to tell the user what stands in the way: the machine starts with its own button. */
  async start(): Promise<void> {
    await actionGuards.continueProcess.run(this.ext, () =>
      this.ext.logInfo('the machine waits for its button'),
    );
  }
  pause(): Promise<void> {
    return this.silence.listenToHalt(() => this.ext.delivery.pause());
  }
  cancel(): Promise<void> {
    this.ext.focus.breakOff();
    this.ext.walkBorder.endRounds();
    const cancel = () => this.silence.listenToHalt(() => this.ext.delivery.cancel());
    return keepCancel(BaseProcessManager.getTaskStore(), this.followedTask, cancel, this.ext);
  }
  cancelUpload(): Promise<void> {
    this.ext.orders.withdraw('job');
    return this.silence.listen(async () => {
      const { delivery, deviceInfo, processing } = this.ext;
      // After a new start of the app, nobody knows yet whether the machine has its job.
      if (!delivery.jobs.mayBeThere) {
        if (deviceInfo.currentStatus === undefined) await processing.readState();
        // If the phone didn't tell whose job it is, that is looked up again. Otherwise the job would stay on the machine,
        // and pass for cancelled.
        await this.ownJobFound.catch(() => (this.isAtJob ? this.takeUpOwn(this.followedTask) : undefined));
      }
      await delivery.cancelUpload();
    });
  }
  abandon(): void {
    this.ext.delivery.abandon();
  }

  get isWaiting(): boolean {
    return this.ext.delivery.isJobWaiting;
  }
  get isWorking(): boolean {
    return this.ext.delivery.isJobWorking;
  }

  whenRestOver(): Promise<unknown> | undefined {
    return this.ext.delivery.whenRestOver();
  }
  forget(): void {
    this.ext.delivery.forget();
    this.ext.programs.forget();
    this.ext.focus.forget();
  }
}

import { failureText } from '@/common/failure-text';
import { sleep, withTimeout } from '@/common/timing';
import { begunStages, endStages } from '@/ext-framework/contract/job-stages';
import { isOrderLapsed } from '@/ext-framework/contract/orders';
import type { ProcessingTaskRecord } from '@/ext-framework/contract/task-store';
import { changeTasks } from '@/ext-framework/contract/task-writes';
import { assertInLan } from '@/ext-framework/core/checks/common-check-rules';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { assertMayBegin, assertStillFree } from '@/ext-framework/processing/delivery/assert-still-free';
import { answerByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { TaskNote } from '@/ext-framework/processing/job/job-tasks';
import {
  type JobGuard,
  JobProcessManager,
  type JobUploadOptions,
} from '@/ext-framework/processing/process-manager/job-process-manager';
import { withDeviceChecks } from '../checks';
import type { Cm420Ext } from '../device/cm420-ext';
import type { RunningStatus } from '../device/cm420-info';
import { assertStillClosed } from '../device/order-checks';
import { headOf, isHeadTypeTransient, isInkjetHead, workheadOf } from '../heads';
import { isUnknownState, taskStates } from '../states';
import { estimateJob } from './gcode-estimate';
import { jobFilesOf } from './job-files';
import { maxSmokeFanSpeed } from './smoke-fan';
import { inkjetJob, type JobKind, laserJob, throwIfUploadCanceled } from './upload-steps';

const STATUS_MS = 5000;
/**
 * After a cancel, the machine is asked after each of these pauses, in ms. It may take this long until it reports a program
 * that was just sent, and then until it has stopped.
 */
const RELEASE_MS = [600, 700, 700];

interface Cm420UploadOptions extends JobUploadOptions {
  /** The machine begins as soon as it has the job. */
  autoStart?: number | boolean;
  /** Checks to skip. */
  ignoreKeys?: string[];
}

const headChanged = { code: 'CM420_INSTALL_PROCESS_HEAD', msg: 'the head was changed' };

/** Asks which head is in the machine first, as the checks depend on it. */
function askForHead(guard: JobGuard<Cm420Ext>): JobGuard<Cm420Ext> {
  return {
    async run(ext, ...action) {
      await ext.head.askAgain();
      return guard.run(ext, ...action);
    },
    async runSoft(ext, ...action) {
      await ext.head.askAgain();
      return guard.runSoft(ext, ...action);
    },
  };
}

const uploadChecks = askForHead(withDeviceChecks('uploadGCode') as unknown as JobGuard<Cm420Ext>);

/** Sends and controls the jobs of a Gavro. A job is a file, and a record that tells the machine what to do with it. */
export class Cm420ProcessManager extends JobProcessManager<Cm420Ext, Cm420UploadOptions> {
  protected readonly uploadChecks: JobGuard<Cm420Ext> = {
    run: (ext, action, options) => uploadChecks.run(ext, this.unlessCancelled(action), options),
    runSoft: (ext, action, ...rest) => uploadChecks.runSoft(ext, this.unlessCancelled(action), ...rest),
  };
  /** Also run before every start, as somebody may have opened the lid since the last check. */
  protected readonly startChecks = askForHead(
    withDeviceChecks('continueProcess') as unknown as JobGuard<Cm420Ext>,
  );

  /** The head at the last checks before an upload. */
  private checkedHead?: string;
  /**
   * The upload whose job has arrived but is not started yet: if it were left there, the machine would keep the job for its
   * button.
   */
  private dueStart?: UploadAttempt;

  constructor(ext: Cm420Ext) {
    super(ext, '[CM420][加工状态机]');
  }

  /**
   * Whether the job was sent for another head, with which it would be burnt with the wrong power, or not at all. A head that
   * is unknown, or still being recognised, counts as another one.
   */
  async isForAnotherHead(taskId = this.state.taskId): Promise<boolean> {
    const sentFor = await this.ext.tasks.readNote(TaskNote.parts, taskId);
    const { type } = headOf(this.ext);
    return sentFor !== '' && type !== sentFor;
  }

  /** If the job was cancelled during its checks, no task is created for it. */
  private unlessCancelled<O>(upload: (options?: O) => Promise<unknown>): typeof upload {
    const ordered = this.ext.orders.begin('job');
    return (options) => {
      this.checkedHead = headOf(this.ext).type;
      if (!ordered.aborted) return upload(options);
      return this.runCommand('uploadGCode', async () => throwIfUploadCanceled(ordered, '设备前置校验期间'));
    };
  }

  override abandon(): void {
    // If somebody has already pressed the machine's button, the job runs and is left alone.
    if (!this.dueStart || begunStages.includes(this.state.stage)) super.abandon();
    else this.cancelUpload().catch((error) => this.logger.error('abandon', failureText(error)));
  }

  override forget(): void {
    super.forget();
    // Otherwise the next user's photos would be corrected for this thickness, and his design be burnt beside its place.
    this.ext.setProcessThickness(0);
  }

  protected override async runCommand<T>(name: string, command: () => Promise<T>): Promise<T> {
    try {
      return await super.runCommand(name, command);
    } catch (error) {
      if (name === 'uploadGCode')
        this.updateState({ lastError: `[CM420] uploadGCode failed: ${failureText(error)}` });
      throw error;
    }
  }

  protected override get jobFiles(): readonly string[] {
    return jobFilesOf(this.ext);
  }
  protected override get toldOfJob() {
    return this.ext.nativeTypes;
  }

  protected async sendJob(
    upload: UploadAttempt,
    { onProgress, autoStart, ignoreKeys = [] }: Cm420UploadOptions,
  ): Promise<void> {
    const { ext } = this;
    // Read now, as the types of the next job may arrive while this one is being sent.
    const { sent: types } = ext.nativeTypes;
    const taskId = this.ownTaskId();
    const { folder } = ext.programs.sent!;
    const headType = await this.makeReady(upload, ignoreKeys);
    const isPrint = isInkjetHead(headType);
    const kind = isPrint ? inkjetJob : laserJob;
    await this.sendFile(folder, kind, upload, onProgress);
    // Only lasers smoke, and the types may still be those of the job before a print.
    const smokeFan = isPrint ? {} : await this.smokeFanSpeedParam(types);
    if (autoStart) await this.assertReady(ignoreKeys, upload);
    throwIfUploadCanceled(upload.signal, kind.before[1]);
    assertStillFree(ext);
    // Another head may have been put in while the file was being sent.
    if (headOf(ext).type !== headType) raiseCommonError(headChanged);
    const data = {
      taskID: taskId,
      ...kind.parameter,
      mode: 'MOTOR',
      type: 'PROCESS',
      workhead: isPrint ? 'INKJET' : workheadOf(headType),
      processMode: 'PLANE',
      ...smokeFan,
    };
    await ext.delivery.orderJob(upload, taskId, () => ext.apis!.uploadGcodeParameter!({ data }));
    if (!autoStart) return;
    this.dueStart = upload;
    try {
      await this.startAtOnce(taskId, upload, ignoreKeys);
    } finally {
      if (this.dueStart === upload) this.dueStart = undefined;
    }
  }

  /** Answers for which head the job is sent. */
  private async makeReady({ signal }: UploadAttempt, ignoreKeys: string[]): Promise<string | undefined> {
    const { ext } = this;
    await ext.delivery.settleLastStop();
    throwIfUploadCanceled(signal, '激光头归位前');
    // The machine is free, so no frame is running any more, even if its end was missed: from now on the lid counts again.
    ext.frame.follow('CANCEL_PROCESS');
    const { type } = headOf(ext);
    // The head was changed after the checks, and the machine doesn't know it yet.
    if (isHeadTypeTransient(type)) {
      raiseCommonError({ code: 'CM420_PROCESS_HEAD_INITIALIZING', msg: 'the head was changed' });
    }
    // The program was checked for the former head. With a large program, that may have been a while ago.
    if (type !== this.checkedHead) raiseCommonError(headChanged);
    await ext.tasks.note(TaskNote.parts, type ?? '');
    assertInLan(ext);
    await this.goHomeBeforeUpload(signal, ignoreKeys.includes('gapClose'));
    throwIfUploadCanceled(signal, '激光头归位后');
    return type;
  }

  private async sendFile(
    folder: string,
    { name, upload: request, before }: JobKind,
    { signal }: UploadAttempt,
    onProgress?: (fraction: number) => void,
  ): Promise<void> {
    const { ext } = this;
    const data = await ext.fileHelper.readBlob(folder + name);
    throwIfUploadCanceled(signal, before[0]);
    const onUploadProgress = ({ loaded = 0, total = 0 }: { loaded?: number; total?: number }) =>
      onProgress?.(total > 0 ? loaded / total : 0);
    await ext.apis![request]!({ data, signal, onUploadProgress });
  }

  private async startAtOnce(taskId: string, upload: UploadAttempt, ignoreKeys: string[]): Promise<void> {
    const { ext } = this;
    const { signal } = upload;
    const { taskAtWork } = ext.delivery;
    try {
      // The order of the upload has ended, so it can't expire any more. Instead, `aheadOfMove` fails if the phone has slept.
      await ext.runs.aheadOfMove(() => this.assertReady(ignoreKeys, upload));
      throwIfUploadCanceled(signal, 'startProcess 前');
      ext.orders.assertAwake('job');
      ext.delivery.assertStillAt(taskAtWork, taskId);
    } catch (error) {
      // Somebody has pressed the machine's button while the phone slept: the user must not be told that nothing was started.
      const isOwn = ['', taskId].includes(ext.status.reportedTaskId);
      const hasBegun = isOwn && begunStages.includes(ext.deviceInfo.currentStatus ?? '');
      if (isOrderLapsed(error) && hasBegun && !signal.aborted) return;
      throw error;
    }
    await this.order('startProcess', '', ignoreKeys.includes('gapClose'), upload);
  }

  /**
   * Checks again, as somebody may have opened the lid during the upload. The temperature is skipped: a laser that cools down
   * meanwhile can still be used.
   */
  private assertReady(ignoreKeys: string[], upload: UploadAttempt): Promise<unknown> {
    return this.startChecks.run(this.ext, async () => assertMayBegin(this.ext, upload), {
      ignoreKeys: [...ignoreKeys, 'laserTemperature'],
    });
  }

  async goHomeBeforeUpload(signal?: AbortSignal, mayBeOpen = false): Promise<void> {
    const { runs, motion } = this.ext;
    const goHome = async () => {
      // Since the checks somebody may have reached in. The job doesn't need this move.
      if (!mayBeOpen) assertStillClosed(this.ext);
      return motion.gotoPosition({ x: 0, y: 0, z: 0 }, { signal });
    };
    try {
      await runs.move(goHome);
    } catch (error) {
      this.logger.warn('[CM420] goHome before upload failed (non-fatal)', failureText(error));
    }
  }

  async smokeFanSpeedParam(types?: readonly string[]): Promise<{ smokeFanSpeed?: number }> {
    const smokeFanSpeed = await maxSmokeFanSpeed(this.ext, types);
    return smokeFanSpeed > 0 ? { smokeFanSpeed } : {};
  }

  protected ownTaskId(): string {
    const { taskManager, deviceInfo } = this.ext;
    return taskManager.getTask(deviceInfo.snCode ?? '').id;
  }

  /** Takes over the task that the machine names, if this app has none. */
  ensureTaskId(taskId: string): void {
    if (taskId && !this.state.taskId) this.updateState({ taskId });
  }

  /** To be called before a frame, which has no task: the job before it has ended, even if that was not reported. */
  leaveEndedTask(): void {
    if (this.uploadInFlight || this.ext.isInProcessing) return;
    this.ext.status.reportedTaskId = '';
    this.setIsLocalTask(false, 'frame');
    this.updateState({});
  }

  // Commands.

  /** Starts a job that waits, or goes on with a paused one. */
  override async start(taskId?: string): Promise<void> {
    if (this.state.stage === 'PAUSE_PROCESS') await this.continueProcess();
    else await super.start(taskId);
  }
  protected startJob(taskId?: string): Promise<unknown> {
    return this.order('startProcess', taskId);
  }
  override doContinueProcess(): Promise<unknown> {
    return this.order('resumePrint');
  }
  private order(
    name: 'startProcess' | 'resumePrint',
    taskId?: string,
    mayBeOpen = false,
    upload?: UploadAttempt,
  ): Promise<unknown> {
    const send = async () => {
      if (!mayBeOpen) assertStillClosed(this.ext);
      return this.ext.apis![name]!();
    };
    const check = async () => {
      if (await this.isForAnotherHead()) raiseCommonError(headChanged);
      const { alarms, status } = this.ext;
      const hasFlamed = alarms.flamedTask === status.reportedTaskId;
      // The machine may have paused for a flame that this app has missed. And a print may run with an open lid, so somebody
      // may have a hand in the machine.
      const isSafePrint = isInkjetHead(headOf(this.ext).type) && this.ext.deviceInfo.lidState === false;
      if (hasFlamed || (this.ownPause.isOthers && !isSafePrint)) assertInLan(this.ext);
    };
    return this.ext.delivery.start(send, { taskId, check, upload });
  }
  override async continueProcess(): Promise<unknown> {
    const ordered = this.ext.orders.begin('job');
    return this.startChecks.run(this.ext, () => {
      ordered.throwIfAborted();
      return super.continueProcess();
    });
  }

  /** Also ends a frame. While the LAN is silent, nobody reports that, and its aiming laser would stay on. */
  override async doCancelProcess(): Promise<void> {
    await super.doCancelProcess();
    this.ext.frame.follow('CANCEL_PROCESS');
  }

  // The machine's state.

  /** Undefined if the machine doesn't answer. */
  async readDeviceRunningState(): Promise<string | undefined> {
    try {
      const asked = answerByEveryRoad<RunningStatus | undefined>(this.ext, 'getRunningStatus');
      return (await withTimeout(asked, STATUS_MS))?.state ?? '';
    } catch (error) {
      this.logger.warn('readDeviceRunningState', failureText(error));
      return undefined;
    }
  }

  /** Asks, as the machine's own report may get lost. Fails without an answer. */
  renewWorkState(): Promise<string> {
    return this.ext.status.renewWorkState(() => this.readDeviceRunningState());
  }

  protected override askState(): Promise<string> {
    return this.renewWorkState();
  }

  /** Asks several times, as a cancel that arrives before its job is confirmed, but has no effect. */
  async isDeviceReleased(): Promise<boolean> {
    for (const pause of RELEASE_MS) {
      await sleep(pause);
      const state = await this.renewWorkState();
      if (!taskStates.includes(state) && !isUnknownState(state)) return true;
    }
    return false;
  }

  /** The firmware can't be asked for its task: while it works, that is the known one. */
  override async fetchDeviceTaskId(): Promise<string> {
    // A frame has no task. The machine still names its last one, whose end this app may have missed.
    if (this.ext.delivery.frames.isAtWork) return '';
    const taskId = await super.fetchDeviceTaskId();
    if (taskId) return taskId;
    const state = await this.readDeviceRunningState();
    const isFree = state !== undefined && !taskStates.includes(state);
    return isFree ? '' : this.state.taskId || this.findLastSent();
  }
  protected override async readWorkedMs(): Promise<number> {
    return (await this.ext.correctionProcessingTime()).time * 1000;
  }
  /** Makes sure that the machine's state is known, as only a machine with a job is searched for this app's. */
  override async resumeLocalTask(snCode: string): ReturnType<JobProcessManager<Cm420Ext>['resumeLocalTask']> {
    const { status, deviceInfo } = this.ext;
    if (!deviceInfo.status?.workStatus) await status.reseed();
    return super.resumeLocalTask(snCode);
  }
  protected override takeUpJob(job: ProcessingTaskRecord): void {
    this.ext.status.reportedTaskId = job.taskId;
    super.takeUpJob(job);
  }
  /** After a new start of the app: the last job that was sent, unless its end was seen. */
  private async findLastSent(): Promise<string> {
    const { snCode } = this.ext.deviceInfo;
    const tasks = await changeTasks(() => Cm420ProcessManager.getTaskStore().getAll()).catch(() => []);
    const open = tasks.filter((task) => task.snCode === snCode && !endStages.includes(task.stage));
    return open.sort((a, b) => a.createdAt - b.createdAt).at(-1)?.taskId ?? '';
  }

  override doEstimatedTime(gcodePath?: string): Promise<number> {
    return estimateJob(this.ext, gcodePath);
  }
}

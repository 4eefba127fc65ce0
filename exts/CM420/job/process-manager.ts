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
 * When the machine is asked behind a cancel, in ms from one question to the next: so long it may take from a program to
 * the state in which it has one, and then to leave off.
 */
const RELEASE_MS = [600, 700, 700];

interface Cm420UploadOptions extends JobUploadOptions {
  /** The machine begins as soon as it has the job. */
  autoStart?: number | boolean;
  /** Checks to pass over. */
  ignoreKeys?: string[];
}

const headChanged = { code: 'CM420_INSTALL_PROCESS_HEAD', msg: 'the head was changed' };

/** Which checks there are depends on the head. */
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

/** A job of the Gavro: a file, and a record that tells the machine what to do with it. */
export class Cm420ProcessManager extends JobProcessManager<Cm420Ext, Cm420UploadOptions> {
  protected readonly uploadChecks: JobGuard<Cm420Ext> = {
    run: (ext, action, options) => uploadChecks.run(ext, this.unlessCancelled(action), options),
    runSoft: (ext, action, ...rest) => uploadChecks.runSoft(ext, this.unlessCancelled(action), ...rest),
  };
  /** Ahead of every start, too: since the last check somebody may have opened the lid. */
  protected readonly startChecks = askForHead(
    withDeviceChecks('continueProcess') as unknown as JobGuard<Cm420Ext>,
  );

  /** That of the last checks ahead of an upload. */
  private checkedHead?: string;
  /** Its job has arrived, and without its start the machine would keep it for its button. */
  private dueStart?: UploadAttempt;

  constructor(ext: Cm420Ext) {
    super(ext, '[CM420][加工状态机]');
  }

  /**
   * The job would be burnt with another power, or not at all. One that the machine still looks at, or doesn't tell, may be
   * any.
   */
  async isForAnotherHead(taskId = this.state.taskId): Promise<boolean> {
    const sentFor = await this.ext.tasks.readNote(TaskNote.parts, taskId);
    const { type } = headOf(this.ext);
    return sentFor !== '' && type !== sentFor;
  }

  /** A job that was cancelled while it was checked gets no task. */
  private unlessCancelled<O>(upload: (options?: O) => Promise<unknown>): typeof upload {
    const ordered = this.ext.orders.begin('job');
    return (options) => {
      this.checkedHead = headOf(this.ext).type;
      if (!ordered.aborted) return upload(options);
      return this.runCommand('uploadGCode', async () => throwIfUploadCanceled(ordered, '设备前置校验期间'));
    };
  }

  override abandon(): void {
    // Somebody may have pressed the button already.
    if (!this.dueStart || begunStages.includes(this.state.stage)) super.abandon();
    else this.cancelUpload().catch((error) => this.logger.error('abandon', failureText(error)));
  }

  override forget(): void {
    super.forget();
    // Photos of the next user's material would be corrected by it, and his design burnt beside its place.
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
    // Those of the next job may follow while this one is on its way.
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
    // Another one may have been put in while the file was on its way.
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

  /** Answers for which head the job is. */
  private async makeReady({ signal }: UploadAttempt, ignoreKeys: string[]): Promise<string | undefined> {
    const { ext } = this;
    await ext.delivery.settleLastStop();
    throwIfUploadCanceled(signal, '激光头归位前');
    // The machine was seen to be free: however its frame has ended, the lid counts again.
    ext.frame.follow('CANCEL_PROCESS');
    const { type } = headOf(ext);
    // It was changed since the checks, and the machine would be told a guess.
    if (isHeadTypeTransient(type)) {
      raiseCommonError({ code: 'CM420_PROCESS_HEAD_INITIALIZING', msg: 'the head was changed' });
    }
    // The program was compared with the head of before, or with none. A large one takes long to get here.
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
      // The order that was sent is over, and lapses no more.
      await ext.runs.aheadOfMove(() => this.assertReady(ignoreKeys, upload));
      throwIfUploadCanceled(signal, 'startProcess 前');
      ext.orders.assertAwake('job');
      ext.delivery.assertStillAt(taskAtWork, taskId);
    } catch (error) {
      // While the phone slept, somebody has pressed the machine's button: the user must not hear that nothing was started.
      const isOwn = ['', taskId].includes(ext.status.reportedTaskId);
      const hasBegun = isOwn && begunStages.includes(ext.deviceInfo.currentStatus ?? '');
      if (isOrderLapsed(error) && hasBegun && !signal.aborted) return;
      throw error;
    }
    await this.order('startProcess', '', ignoreKeys.includes('gapClose'), upload);
  }

  /** While a job is on its way somebody may open the lid. A laser that cools meanwhile is as good as it was. */
  private assertReady(ignoreKeys: string[], upload: UploadAttempt): Promise<unknown> {
    return this.startChecks.run(this.ext, async () => assertMayBegin(this.ext, upload), {
      ignoreKeys: [...ignoreKeys, 'laserTemperature'],
    });
  }

  async goHomeBeforeUpload(signal?: AbortSignal, mayBeOpen = false): Promise<void> {
    const { runs, motion } = this.ext;
    const goHome = async () => {
      // Since the checks somebody may reach in. The job can do without this move.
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

  /** A task that the machine names is taken over where this app has none. */
  ensureTaskId(taskId: string): void {
    if (taskId && !this.state.taskId) this.updateState({ taskId });
  }

  /** Ahead of a frame, which has no task: the job before it has ended, whatever was heard of that. */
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
      // A flame may have held it while this app wasn't there to hear; and prints go on below an open lid, with a hand there.
      const isSafePrint = isInkjetHead(headOf(this.ext).type) && this.ext.deviceInfo.lidState === false;
      if (hasFlamed || (this.ownPause.isOthers && !isSafePrint)) assertInLan(this.ext);
    };
    return this.ext.delivery.start(send, taskId, check, upload);
  }
  override async continueProcess(): Promise<unknown> {
    const ordered = this.ext.orders.begin('job');
    return this.startChecks.run(this.ext, () => {
      ordered.throwIfAborted();
      return super.continueProcess();
    });
  }

  // What the machine is at.

  /** Nothing when it does not tell. */
  async readDeviceRunningState(): Promise<string | undefined> {
    try {
      const asked = answerByEveryRoad<RunningStatus | undefined>(this.ext, 'getRunningStatus');
      return (await withTimeout(asked, STATUS_MS))?.state ?? '';
    } catch (error) {
      this.logger.warn('readDeviceRunningState', failureText(error));
      return undefined;
    }
  }

  /** Its own report may be lost. Fails when it does not tell. */
  renewWorkState(): Promise<string> {
    return this.ext.status.renewWorkState(() => this.readDeviceRunningState());
  }

  protected override askState(): Promise<string> {
    return this.renewWorkState();
  }

  /** A cancel that reaches the machine ahead of its job is answered, and lost. */
  async isDeviceReleased(): Promise<boolean> {
    for (const pause of RELEASE_MS) {
      await sleep(pause);
      const state = await this.renewWorkState();
      if (!taskStates.includes(state) && !isUnknownState(state)) return true;
    }
    return false;
  }

  /** The firmware has no question for the task: while it works, it works on the one that is known. */
  override async fetchDeviceTaskId(): Promise<string> {
    const taskId = await super.fetchDeviceTaskId();
    if (taskId) return taskId;
    const state = await this.readDeviceRunningState();
    const isFree = state !== undefined && !taskStates.includes(state);
    return isFree ? '' : this.state.taskId || this.findLastSent();
  }
  protected override async readWorkedMs(): Promise<number> {
    return (await this.ext.correctionProcessingTime()).time * 1000;
  }
  /** Whoever does not know that the machine has a job would not find that it is this app's. */
  override async resumeLocalTask(snCode: string): ReturnType<JobProcessManager<Cm420Ext>['resumeLocalTask']> {
    const { status, deviceInfo } = this.ext;
    if (!deviceInfo.status?.workStatus) await status.reseed();
    return super.resumeLocalTask(snCode);
  }
  protected override takeUpJob(job: ProcessingTaskRecord): void {
    this.ext.status.reportedTaskId = job.taskId;
    super.takeUpJob(job);
  }
  /** After a new start of the app: its last job, unless that was seen to end. */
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

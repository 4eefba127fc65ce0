import { sleep, startLimit } from '@/common/timing';
import { dueStages, unpausedStages } from '../../contract/job-stages';
import { ORDER_LAPSED, type OrderKind } from '../../contract/orders';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { assertInLan } from '../../core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isNotTaken, mayBeRefusal } from '../../core/errors/order-failures';
import { currentProcessingState, isAtWork, isProcessingState } from '../../core/job/processing-state';
import type { FrameWatch } from './frame-watch';
import { type JobRequests, type OnWhole, wholeAtOnce } from './job-requests';
import type { JobWatch } from './job-watch';
import { MachineLine } from './machine-line';
import { MeantJob, otherJob, type StartOptions } from './meant-job';
import { leaveTransfer } from './phone-transfer';
import type { TaskWatch } from './task-watch';
import { type UploadAttempt, UploadAttempts } from './upload-attempt';

/** A report may follow the answer by this long. */
const REPORT_MS = 3000;
/** The time between two looks whether a machine still rests. */
const REST_LOOK_MS = 500;

/**
 * Sends jobs and frames to one machine, and carries out the user's commands for them. A cancel, a pause and the end of a
 * frame never wait for a check.
 */
export class JobDelivery {
  /** Tells which of the machine's jobs is the last one of this app. */
  readonly jobs: JobWatch;
  /** Tells the same for frames. */
  readonly frames: FrameWatch;
  private readonly line: MachineLine;
  private readonly tasks: TaskWatch;
  private readonly jobAttempts = new UploadAttempts();
  private readonly frameAttempts = new UploadAttempts();
  private readonly meant: MeantJob;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly requests: JobRequests,
  ) {
    this.line = new MachineLine(ext, requests);
    this.tasks = this.line.tasks;
    this.jobs = this.tasks.jobs;
    this.frames = this.tasks.frames;
    this.meant = new MeantJob(ext, this.line, () => this.taskAtWork);
    ext.orders.letLapse(() => ext.formatMsg(ORDER_LAPSED));
  }

  /** A job that has passed the checks takes the place of the one before, and of a frame that is on its way. */
  beginJob(ordered = this.ext.orders.begin('job'), orderedAt?: number): UploadAttempt {
    const upload = this.jobAttempts.begin(ordered, orderedAt);
    this.dropFrame();
    this.meant.isUnsent = true;
    return upload;
  }

  /** Sends the order that makes the machine take the job, and start it if the user wants that. */
  orderJob<T>(upload: UploadAttempt, taskId: string, send: () => Promise<T>): Promise<T> {
    return this.transferJob(upload, taskId, wholeAtOnce(send));
  }

  /** As `orderJob`, for an order that comes with the program: the machine may start as soon as it has the last byte. */
  async transferJob<T>(
    upload: UploadAttempt,
    taskId: string,
    send: (onWhole: OnWhole) => Promise<T>,
  ): Promise<T> {
    const order = { kind: 'job', signal: upload.signal, taskId } as const;
    const delivered = this.line.transfer(order, async (onWhole) => {
      this.assertNotTaken();
      const { meant } = this;
      let undoNote = () => {};
      let noteAnswer: ReturnType<TaskWatch['noteUpload']> | undefined;
      // Once the program has arrived as a whole, the machine is stopped in any case.
      const haltLate = () => {
        if (!noteAnswer) this.tasks.haltLate(taskId);
      };
      upload.signal.addEventListener('abort', haltLate);
      const noteWhole: OnWhole = (moment) => {
        onWhole(moment);
        if (upload.isNewest) meant.isUnsent = false;
        // The machine has got a newer job meanwhile.
        else if (!meant.isUnsent) return;
        if (noteAnswer) return;
        undoNote = meant.noteSent(taskId);
        noteAnswer = this.tasks.noteUpload(taskId);
      };
      try {
        const answer = await send(noteWhole);
        // Some phones don't report the end of a transfer as progress.
        noteWhole();
        noteAnswer?.();
        return answer;
      } catch (error) {
        if (!isNotTaken(error)) throw error;
        noteAnswer?.(false);
        if (upload.isNewest) undoNote();
        this.endFailedJob(upload, taskId);
        throw error;
      } finally {
        upload.signal.removeEventListener('abort', haltLate);
      }
    });
    try {
      return await delivered;
    } catch (error) {
      leaveTransfer(upload, error);
      throw error;
    }
  }

  /**
   * Stops a job whose order has failed. The machine may keep a job for its button that it could not start at once, or begin
   * one whose transfer the phone has broken off too late. It may report that only after its answer.
   */
  private endFailedJob(upload: UploadAttempt, taskId: string): void {
    const { ext, line } = this;
    // A cancel that is under way already stops the machine.
    if (taskId === '' || (upload.isCancelled && line.isStopping)) return;
    const unwanted = upload.isCancelled ? dueStages : ['BEFORE_START'];
    const look = () => {
      const isThere = taskId === this.taskAtWork && unwanted.includes(currentProcessingState(ext) ?? '');
      if (!upload.isNewest || !isThere) return;
      ext.off('UPDATE_DEVICE_INFO', look);
      this.stopWhenSeen(taskId);
    };
    ext.on('UPDATE_DEVICE_INFO', look);
    startLimit(REPORT_MS, () => ext.off('UPDATE_DEVICE_INFO', look));
    look();
  }

  /** To be called before a transfer: a machine that may still work on the job before gets no other. */
  settleLastStop(kind: OrderKind = 'job'): Promise<void> {
    return this.line.settleLastStop(kind);
  }

  beginFrame(ordered = this.ext.orders.begin('frame')): UploadAttempt {
    return this.frameAttempts.begin(ordered);
  }

  orderFrame<T>(frame: Pick<UploadAttempt, 'signal'>, send: () => Promise<T>): Promise<T> {
    return this.transferFrame(frame, wholeAtOnce(send));
  }

  /** As `orderFrame`, for an order that comes with the program. */
  transferFrame<T>(
    { signal }: Pick<UploadAttempt, 'signal'>,
    send: (onWhole: OnWhole) => Promise<T>,
  ): Promise<T> {
    return this.line.transfer({ kind: 'frame', signal }, async (onWhole) => {
      this.assertNotTaken();
      let undoNote = () => {};
      const sent = send((moment) => {
        // The LAN may be lost after the program was sent.
        assertInLan(this.ext);
        onWhole(moment);
        undoNote = this.tasks.noteFrame();
      });
      // A refused frame must not stay noted: its end would pass for the end of whatever the machine does.
      sent.catch((error) => isNotTaken(error) && undoNote());
      return sent;
    });
  }

  /** Another phone may have begun a job since the checks. The machine would drop it for the new one. */
  private assertNotTaken(): void {
    const isOthers = this.isAtJob && !this.jobs.mayBeThere;
    if (isOthers && this.ext.isHeadAtJob) raiseCommonError(otherJob);
    if (this.isJobAtRest) raiseCommonError(CommonError.BUSY);
  }

  /** Starts the job that waits on the machine, or continues a paused one. */
  start(send: () => Promise<unknown>, options?: StartOptions): Promise<void> {
    return this.meant.start(send, options);
  }

  /** To be called after the checks of a start: another phone may have given the machine another job meanwhile. */
  assertStillAt(taskBefore: string, meantTask?: string): void {
    this.meant.assertStillAt(taskBefore, meantTask);
  }

  /** Also withdraws a tap that was to start or continue the job. */
  async pause(): Promise<void> {
    const { ext, line } = this;
    this.meant.noteHalt();
    // While it frames, a machine also confirms a pause, but would begin the job afterwards.
    const mayAnswer = isProcessingState(ext) || this.tasks.isFraming;
    const isTakenBack = mayAnswer && ext.orders.withdrawUnsent('job');
    try {
      await line.halt('pause');
    } catch (error) {
      // The machine has nothing to pause while the job only waits.
      if (!isTakenBack || !mayBeRefusal(error) || !(await line.isSeenIn('BEFORE_START'))) throw error;
    }
  }

  /** Ends whatever the machine does or is about to do. */
  async cancel(): Promise<void> {
    const { line, ext } = this;
    this.meant.noteHalt();
    ext.orders.withdraw('job', 'frame');
    line.haltFoundJob();
    await line.halt('stop');
    this.jobs.shownTask = '';
  }

  /** Cancels this app's last upload. The job of another phone goes on. */
  async cancelUpload(): Promise<void> {
    const { line } = this;
    this.ext.orders.withdraw('job');
    if (!this.jobs.mayBeThere) await line.settleTransfers();
    // The user may have sent another job meanwhile.
    if (this.jobs.mayBeThere && !line.isJobWanted) await line.halt('stop');
  }

  /** The machine is stopped as soon as it tells that it works on the task. */
  stopWhenSeen(taskId: string): void {
    this.tasks.haltWhenSeen({ kind: 'job', taskId }, 'atWork');
  }

  /**
   * Ends the frame that runs or is on its way. A job that has taken its place goes on: a screen that closes after the start
   * of the job may end its frame once more.
   */
  async stopFrame(): Promise<void> {
    const { ext, frames, jobs, line } = this;
    ext.orders.withdraw('frame');
    // The machine may report its new job late. If the frame was stopped before, another stop would only end that job.
    const isJobDue = frames.isStopped && line.isJobWanted && jobs.isUnseen;
    if (this.isAtJob || isJobDue) this.tasks.haltUnseen('frame');
    else await line.halt('stop', 'frame');
  }

  /**
   * Ends the running frame for another one that has already been ordered. A job that the machine begins late is stopped,
   * too.
   */
  async makeRoomForFrame(): Promise<void> {
    await this.line.halt('stop', 'frame');
    this.tasks.haltUnseen('job');
  }

  /** Withdraws a frame that the machine has not reported yet. If the machine does something else, that goes on. */
  dropFrame(): void {
    this.ext.orders.withdraw('frame');
    this.tasks.haltUnseen('frame');
  }

  /** For a machine that has refused to end a frame: the stop is repeated until it does. */
  stopFrameWhenSeen(): void {
    this.tasks.haltWhenSeen({ kind: 'frame' }, 'atWork');
  }

  /** Withdraws a job that has not reached the machine yet. One that it has goes on. */
  abandon(): void {
    this.ext.orders.withdraw('job');
  }

  /** As `abandon`, only for a job that has passed its checks. Answers whether there was one. */
  abandonUpload(): boolean {
    const { orders } = this.ext;
    const isUnderWay = this.meant.isUnsent && (orders.isSending('job') || orders.withdrawUnsent('job'));
    if (isUnderWay) this.abandon();
    return isUnderWay;
  }

  /** The machine has stopped by itself: a job or frame that is on its way must not begin after that. */
  endWithMachine(): void {
    this.ext.orders.withdraw('job', 'frame');
  }

  /** The user has signed out: his orders and his cancels no longer count. */
  forget(): void {
    this.ext.orders.withdraw('job', 'frame');
    this.meant.forget();
    this.line.forget();
  }

  /** The machine has a job that this app sent before its last start: it counts as this app's job again. */
  takeUp(taskId: string): void {
    this.tasks.takeUp(taskId);
  }

  /** The machine's job is over, though its end was not reported: it no longer counts as a rest between two steps. */
  leaveJob(): void {
    this.tasks.leaveJob();
  }

  /** The machine was without power, so it no longer begins anything that was ordered before. */
  noteRestart(): void {
    this.leaveJob();
    this.tasks.unwanted.noteRestart();
  }

  /** The user lets a job go on that a loss of power has cut off: he wants it again, even if he has cancelled it since. */
  noteResume(): void {
    this.tasks.noteStop();
  }

  /** The task that the machine has last reported to be at work. */
  get taskAtWork(): string {
    return this.requests.taskAtWork();
  }

  /** By the last state that the machine has told. */
  get isJobWaiting(): boolean {
    return this.tasks.lastState === 'BEFORE_START';
  }
  get isJobWorking(): boolean {
    return unpausedStages.includes(this.tasks.lastState);
  }

  /** The machine reports that it is idle, but may go on with its job. */
  get isJobAtRest(): boolean {
    return this.tasks.isJobAtRest;
  }

  private get isAtJob(): boolean {
    const { ext, requests, taskAtWork, frames } = this;
    // Machines without a state for frames report a frame like a waiting job, and may name their last job with it.
    const mayPassForJob = requests.isFraming && this.line.newest?.kind !== 'job' && !frames.isOver;
    const hasJob = mayPassForJob ? isAtWork : isProcessingState;
    // A frame that was changed may count as due though it has ended. Where frames have a state of their own, a machine that
    // reports a job is not framing.
    const isFrameDue = frames.isDue && (requests.isFraming !== undefined || !isAtWork(ext));
    return hasJob(ext) && taskAtWork !== '' && !isFrameDue;
  }

  get hasNamelessCancel(): boolean {
    return this.tasks.unwanted.hasNamelessCancel;
  }

  /**
   * For machines that report a frame like a job, and may still name their last task then. `lastTask` is one that was only
   * named in an answer. If the task was cancelled, the machine may have gone on with it instead.
   */
  isOfFrame(taskId: string, lastTask?: unknown): boolean {
    const { frames, jobs, unwanted } = this.tasks;
    const isLast = taskId === lastTask || jobs.named.has(taskId);
    return isLast && !this.taskAtWork && frames.mayRun && !unwanted.hasJob(taskId);
  }

  /** Asks for the machine's state. Answers whether the machine has told it. */
  hearState(): Promise<boolean> {
    return this.tasks.hearState();
  }

  /**
   * Settles when the machine can no longer go on with what was stopped. Until then this phone must stay connected: nobody
   * else would stop the next step.
   */
  whenRestOver(): Promise<void> | undefined {
    const mayGoOn = () => this.line.isStopping || this.tasks.mayGoOn;
    const whenOver = async () => {
      while (this.ext.connected && mayGoOn()) await sleep(REST_LOOK_MS);
    };
    return mayGoOn() ? whenOver() : undefined;
  }
}

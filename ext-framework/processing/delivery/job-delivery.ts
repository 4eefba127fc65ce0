import { sleep, startLimit, succeeds } from '@/common/timing';
import { begunStages, burningStages, dueStages } from '../../contract/job-stages';
import { ORDER_LAPSED, type OrderKind } from '../../contract/orders';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { assertInLan } from '../../core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { isNotTaken, isRefusal, mayBeRefusal } from '../../core/errors/order-failures';
import { currentProcessingState, isAtWork, isProcessingState } from '../../core/job/processing-state';
import { isStateTold } from './ask-state';
import type { FrameWatch } from './frame-watch';
import { type JobRequests, type OnWhole, type Order, wholeAtOnce } from './job-requests';
import type { JobWatch } from './job-watch';
import { MachineLine } from './machine-line';
import { MeantJob, otherJob } from './meant-job';
import { leaveTransfer } from './phone-transfer';
import type { TaskWatch } from './task-watch';
import { type UploadAttempt, UploadAttempts } from './upload-attempt';

/** So long a report may follow the answer. */
const REPORT_MS = 3000;
/** Between two looks whether a machine still rests. */
const REST_LOOK_MS = 500;

/**
 * Jobs and frames on their way to one machine, and the user's commands for them. No check stands before a cancel,
 * a pause or the end of a frame.
 */
export class JobDelivery {
  private readonly line: MachineLine;
  private readonly jobAttempts = new UploadAttempts();
  private readonly frameAttempts = new UploadAttempts();
  private readonly meant: MeantJob;
  private halts = 0;
  private starting?: { halts: number; end: Promise<void> };

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly requests: JobRequests,
  ) {
    this.line = new MachineLine(ext, requests);
    this.meant = new MeantJob(ext, this.line.tasks, () => this.taskAtWork);
    ext.orders.letLapse(() => ext.formatMsg(ORDER_LAPSED));
  }

  /** A job that the checks have let through takes the place of the one before, and of a frame on its way. */
  beginJob(ordered = this.ext.orders.begin('job')): UploadAttempt {
    const upload = this.jobAttempts.begin(ordered);
    this.dropFrame();
    this.meant.isUnsent = true;
    return upload;
  }

  beginFrame(ordered = this.ext.orders.begin('frame')): UploadAttempt {
    return this.frameAttempts.begin(ordered);
  }

  /** Belongs ahead of a transfer: a machine that may still be at the job before gets no other. */
  settleLastStop(kind: OrderKind = 'job'): Promise<void> {
    return this.line.settleLastStop(kind);
  }

  /** Sends what makes the machine take the job, and start it where the user wants that. */
  orderJob<T>(upload: UploadAttempt, taskId: string, send: () => Promise<T>): Promise<T> {
    return this.transferJob(upload, taskId, wholeAtOnce(send));
  }

  /** The same for an order that comes with the program, from whose last byte on the machine may start. */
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
      // Behind a whole one the machine is stopped in any case.
      const haltLate = () => {
        if (!noteAnswer) this.line.haltLate(taskId);
      };
      upload.signal.addEventListener('abort', haltLate);
      const noteWhole: OnWhole = (moment) => {
        onWhole(moment);
        if (upload.isNewest) meant.isUnsent = false;
        // The machine has got the newer one meanwhile.
        else if (!meant.isUnsent) return;
        if (noteAnswer) return;
        undoNote = meant.noteSent(taskId);
        noteAnswer = this.line.tasks.noteUpload(taskId);
      };
      try {
        const answer = await send(noteWhole);
        // A phone may keep the last of its progress to itself.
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
   * The machine may keep for its button what it could not start at once, and begin what the phone has broken off too late.
   * It may tell of that behind the answer.
   */
  private endFailedJob(upload: UploadAttempt, taskId: string): void {
    const { ext, line } = this;
    // Whoever has cancelled it mostly stops the machine himself.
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

  orderFrame<T>(frame: Pick<UploadAttempt, 'signal'>, send: () => Promise<T>): Promise<T> {
    return this.transferFrame(frame, wholeAtOnce(send));
  }

  /** The same for an order that comes with the program. */
  transferFrame<T>(
    { signal }: Pick<UploadAttempt, 'signal'>,
    send: (onWhole: OnWhole) => Promise<T>,
  ): Promise<T> {
    return this.line.transfer({ kind: 'frame', signal }, async (onWhole) => {
      this.assertNotTaken();
      let undoNote = () => {};
      const sent = send((moment) => {
        // It may be lost behind the file.
        assertInLan(this.ext);
        onWhole(moment);
        undoNote = this.line.tasks.noteFrame();
      });
      // The end of a refused frame would pass for that of whatever the machine is at.
      sent.catch((error) => isNotTaken(error) && undoNote());
      return sent;
    });
  }

  /** The task that the machine has last reported to be at work. */
  get taskAtWork(): string {
    return this.requests.taskAtWork();
  }

  /**
   * Starts the job that waits on the machine, or goes on with a paused one: the task that the user is shown. A second
   * tap shares the first's end, unless he has paused in between. What a model has to ask once more belongs into the check:
   * behind a question in `send` the machine would begin after its cancel. The start that belongs to an upload ends with it.
   */
  async start(
    send: () => Promise<unknown>,
    taskId = this.meant.shownTask,
    check?: () => Promise<void>,
    upload?: UploadAttempt,
  ): Promise<void> {
    const { halts, starting } = this;
    if (starting && starting.halts !== halts) {
      const { orders } = this.ext;
      const signal = orders.begin('job');
      await succeeds(starting.end);
      signal.throwIfAborted();
      orders.assertAwake('job');
      this.assertNoHaltSince(halts);
    }
    this.starting ??= {
      halts,
      end: this.startNow(send, taskId, check, upload).finally(() => {
        this.starting = undefined;
      }),
    };
    return this.starting.end;
  }

  private assertNoHaltSince(halts: number): void {
    if (halts !== this.halts) this.ext.orders.beginChange('job', true).throwIfAborted();
  }

  private async startNow(
    send: () => Promise<unknown>,
    taskId?: string,
    check?: () => Promise<void>,
    upload?: UploadAttempt,
  ): Promise<void> {
    const { ext, halts } = this;
    // By what it has told last: with its link a machine loses its state.
    const wasBegun = begunStages.includes(this.line.tasks.lastState);
    const ordered = ext.orders.begin('job');
    const signal = upload?.signal ?? ordered;
    const { taskAtWork } = this;
    await this.meant.assertAtWork(taskId);
    await check?.();
    signal.throwIfAborted();
    // Nobody may be there. What was begun there may go on.
    if (this.isJobWaiting) assertInLan(ext);
    const undo = wasBegun ? 'pause' : 'revoke';
    const order: Order = { kind: 'job', signal, taskId: this.jobs.taskThere, undo };
    await this.line.transfer(order, async (onWhole) => {
      // The transfer of the job may still have been without an answer when he paused.
      this.assertNoHaltSince(halts);
      onWhole();
      this.assertStillAt(taskAtWork, taskId);
      return send().catch((error) => {
        // There is nothing to start, as it runs already.
        const isAtIt = ext.isInProcessing && burningStages.includes(currentProcessingState(ext) ?? '');
        if (!isRefusal(error) || !isAtIt) throw error;
      });
    });
  }

  /** Belongs behind the checks of a start: meanwhile another phone may have given the machine another job. */
  assertStillAt(taskBefore: string, meantTask?: string): void {
    this.meant.assertStillAt(taskBefore, meantTask);
  }

  /** A tap that was to start the job or to go on with it does so no more, either. */
  async pause(): Promise<void> {
    const { ext, line } = this;
    this.halts++;
    // A machine also answers the pause of a frame, and would begin the job behind it.
    const mayAnswer = isProcessingState(ext) || line.tasks.isFraming;
    const isTakenBack = mayAnswer && ext.orders.withdrawUnsent('job');
    try {
      await line.halt('pause');
    } catch (error) {
      // Of a job that goes on waiting the machine has nothing to pause.
      if (!isTakenBack || !mayBeRefusal(error) || !(await line.isSeenIn('BEFORE_START'))) throw error;
    }
  }

  /** Ends whatever the machine does or is about to do. */
  async cancel(): Promise<void> {
    const { line, ext } = this;
    this.halts++;
    ext.orders.withdraw('job', 'frame');
    line.haltFoundJob();
    await line.halt('stop');
    this.jobs.shownTask = '';
  }

  /** A job that this app has sent before its new start is its own still, and the machine has it. */
  takeUp(taskId: string): void {
    this.line.tasks.takeUp(taskId);
  }

  /** The machine is stopped as soon as it tells that it works on the task. */
  stopWhenSeen(taskId: string): void {
    this.line.tasks.haltWhenSeen({ kind: 'job', taskId }, { isAtWork: true });
  }

  /** The machine has refused to end it: it is told again until it does. */
  stopFrameWhenSeen(): void {
    this.line.tasks.haltWhenSeen({ kind: 'frame' }, { isAtWork: true });
  }

  get hasNamelessCancel(): boolean {
    return this.line.tasks.unwanted.hasNamelessCancel;
  }

  /** Ends this app's last upload, and nobody else's job. */
  async cancelUpload(): Promise<void> {
    const { line } = this;
    this.ext.orders.withdraw('job');
    if (!this.jobs.mayBeThere) await line.settleTransfers();
    // Meanwhile the user may have sent another one.
    if (this.jobs.mayBeThere && !line.isJobWanted) await line.halt('stop');
  }

  /**
   * Ends the frame that runs or is on its way, and not the job that was sent in its place: a screen that closes behind the
   * start may end its frame once more.
   */
  async stopFrame(): Promise<void> {
    this.ext.orders.withdraw('frame');
    if (this.isAtJob) this.line.tasks.haltUnseen('frame');
    else await this.line.halt('stop', 'frame');
  }

  private get isAtJob(): boolean {
    const { ext, requests, taskAtWork, frames } = this;
    // Machines without a word for a frame tell of it as of a job that waits.
    const mayPassForJob = requests.isFraming && this.line.newest?.kind !== 'job';
    const hasJob = mayPassForJob ? isAtWork : isProcessingState;
    // A frame that was changed may count as due though it has ended. Where frames have a word of their own, no job passes for one.
    const isFrameDue = frames.isDue && (requests.isFraming !== undefined || !isAtWork(ext));
    return hasJob(ext) && taskAtWork !== '' && !isFrameDue && !frames.isAtWork;
  }

  /** The machine would drop the job that another phone has begun since the checks. */
  private assertNotTaken(): void {
    const isOthers = this.isAtJob && !this.jobs.mayBeThere;
    if (isOthers && this.ext.isHeadAtJob) raiseCommonError(otherJob);
    if (this.isJobAtRest) raiseCommonError(CommonError.BUSY);
  }

  /** The machine tells to be idle, and may go on with its job. */
  get isJobAtRest(): boolean {
    return this.line.tasks.isJobAtRest;
  }

  /** Its job has ended unheard: one that only rests has told that by itself. */
  leaveJob(): void {
    this.line.tasks.leaveJob();
  }

  /** By what the machine has told last. */
  get isJobWaiting(): boolean {
    return this.line.tasks.lastState === 'BEFORE_START';
  }

  /** Which of the machine's jobs is the last one of this app. */
  get jobs(): JobWatch {
    return this.line.tasks.jobs;
  }

  /** The same for its frames. */
  get frames(): FrameWatch {
    return this.line.tasks.frames;
  }

  /** Answers whether the machine has told what it is at. */
  hearState(): Promise<boolean> {
    return isStateTold(this.ext, this.requests.askState);
  }

  /** For one that has been ordered already: a job that the machine takes up later gives way to it, too. */
  async makeRoomForFrame(): Promise<void> {
    await this.line.halt('stop', 'frame');
    this.line.tasks.haltUnseen('job');
  }

  /** Withdraws a frame that the machine has not told of yet; one that is at something else is left alone. */
  dropFrame(): void {
    this.ext.orders.withdraw('frame');
    this.line.tasks.haltUnseen('frame');
  }

  /** The machine has lost its power meanwhile: it takes up nothing that it was ordered to before. */
  noteRestart(): void {
    this.leaveJob();
    this.line.tasks.unwanted.noteRestart();
  }

  /** What a loss of power has cut off is to go on: the user wants it again, if he has cancelled it since. */
  noteResume(): void {
    this.line.tasks.noteStop();
  }

  /** What the machine does not have yet does not reach it any more. */
  abandon(): void {
    this.ext.orders.withdraw('job');
  }

  /** The same for a job that the checks have let through. Answers whether there was one. */
  abandonUpload(): boolean {
    const { orders } = this.ext;
    const isUnderWay = this.meant.isUnsent && (orders.isSending('job') || orders.withdrawUnsent('job'));
    if (isUnderWay) this.abandon();
    return isUnderWay;
  }

  /** A stop is under way, or has met the machine between two steps: only this phone would end the next one. */
  whenRestOver(): Promise<void> | undefined {
    const { line } = this;
    const mayGoOn = () => line.isStopping || line.tasks.mayGoOn;
    const whenOver = async () => {
      while (this.ext.connected && mayGoOn()) await sleep(REST_LOOK_MS);
    };
    return mayGoOn() ? whenOver() : undefined;
  }

  /** The machine has stopped by itself: a frame that is on its way does not begin behind that, either. */
  endWithMachine(): void {
    this.ext.orders.withdraw('job', 'frame');
  }

  /** The user has gone, and with him what was ordered and what was taken back. */
  forget(): void {
    this.ext.orders.withdraw('job', 'frame');
    this.meant.forget();
    this.line.forget();
  }
}

import { effectScope, shallowRef, watch } from 'vue';
import { hasPassed, sleep } from '@/common/timing';
import { endStages, jobStages, LONGEST_REST_MS, STEP_REST_MS } from '@/ext-framework/contract/job-stages';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isRefusal } from '@/ext-framework/core/errors/order-failures';
import { isFramingState } from '@/ext-framework/core/job/processing-state';
import { warnNotStopped } from '@/ext-framework/core/messages/native-warning';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { StepRest } from '@/ext-framework/core/runs/step-rest';
import { KeptValue } from '@/ext-framework/core/state/kept-value';
import { otherJob } from '@/ext-framework/processing/delivery/meant-job';
import { leaveTransfer } from '@/ext-framework/processing/delivery/phone-transfer';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { type BorrowableLaser, laserStates } from '../control/borrowed-states';
import { type ArmedLaser, armProgram } from './deliver-program';
import { linkLost, whenOpenedOrLost } from './lid-and-link';
import { warnOfLostMachine } from './warn-of-machine';

/** "armed" lasts until the machine has engraved the program, or will no longer do so. */
type EngravingState = 'none' | 'sending' | 'armed' | 'finished';

const LID_OPENED = 'device.lr320.calibration_lid_opened';
/** A phone that wakes hears all at once of what has come about since. */
const NEWS_MS = 100;
/** Longer than any marks take. What the machine is at later is somebody else's. */
const MARKS_MS = 900_000;

interface EngravingOptions {
  /** Where the phone keeps the program. */
  path: string;
  /** Runs once the machine is no longer at it, however that came. */
  onEnd?(): Promise<unknown>;
}

/**
 * The marks of a calibration on their way to the machine and while it engraves them. The user starts it there; an opened
 * lid ends it.
 */
export class Engraving {
  readonly state = shallowRef<EngravingState>('none');
  private stopWatching?: () => void;
  private upload?: UploadAttempt;
  /** Has the next start of the app drop marks that still wait. */
  private marks?: MachineRun;
  /** Of the marks that were started last. */
  private wish = new AbortController();
  /**
   * All tasks that the machine had named by its last rest: marks have no name, and it may go on telling that of a job before
   * them. Empty until it is seen at rest.
   */
  private readonly namedBefore = new Set<string | undefined>();
  /** The machine has got marks, of whatever calibration, and was not seen at rest since. */
  private readonly mayBeThere: KeptValue<boolean>;
  /** The machine's last one between two steps of its marks. */
  private rest?: object;
  /** The machine may still have them: the link was lost, or their cancel has failed. */
  isLeft = false;
  /** When the link was lost, until the machine is seen to have ended them. */
  private lostAt = 0;
  private stopWatchingLost?: () => void;

  constructor(
    private readonly ext: ArmedLaser & BorrowableLaser,
    private readonly options: EngravingOptions,
  ) {
    this.mayBeThere = new KeptValue(ext, 'marks', false);
    ext.on('UPDATE_DEVICE_INFO', (_info, news) => {
      if (endStages.includes(news?.currentStatus ?? '')) this.noteRest();
    });
  }

  /**
   * `guard` runs what comes first, such as checks. Behind them it asks the signal: a cancel meanwhile keeps everything
   * from the machine.
   */
  async start(
    program: string,
    guard: (send: () => Promise<void>, wanted: AbortSignal) => Promise<unknown>,
  ): Promise<void> {
    const { ext, options, state } = this;
    if (this.isUnderWay) raiseCommonError(CommonError.BUSY);
    const ordered = ext.orders.begin('job');
    state.value = 'sending';
    // That the marks before were stopped would be read of these.
    ext.destroyMessage(LID_OPENED);
    this.isLeft = false;
    this.upload = undefined;
    const wish = new AbortController();
    this.wish = wish;
    ordered.addEventListener('abort', () => wish.abort(ordered.reason), { once: true });
    this.follow();
    try {
      await guard(async () => {
        wish.signal.throwIfAborted();
        const upload = ext.delivery.beginJob(ordered);
        this.upload = upload;
        upload.throwIfCancelled();
        // The bed was cleared for them: the photo below the design shows what lay there.
        ext.emit('CLEAN_CANVAS_BACK_DROP');
        this.marks = ext.runs.begin('marks', { second: 'beside' });
        await this.marks.borrow(laserStates(ext).calibrationMarks, true);
        this.mayBeThere.value = true;
        await armProgram(ext, upload, { program, path: options.path });
      }, wish.signal);
      if (state.value === 'sending') state.value = 'armed';
    } catch (error) {
      if (this.wish === wish) await this.endQuietly('none');
      throw error;
    }
  }

  get isUnderWay(): boolean {
    return this.state.value === 'sending' || this.state.value === 'armed';
  }

  /**
   * Stops the machine, whatever it is at, unless it has no marks and is at another phone's job. While it goes on in spite of
   * that, the marks stay its work and can be stopped again. Those that still wait are dropped as soon as the machine takes
   * the stop.
   */
  async cancel(): Promise<void> {
    // Who sees the laser burn must not take it for stopped.
    if (!this.isUnderWay && !this.isLeft && this.isReplaced) raiseCommonError(otherJob);
    this.withdraw();
    this.isLeft = true;
    try {
      await this.stop(() => this.ext.delivery.cancel());
    } catch (error) {
      // Beside this the next tap would share its refusal.
      if (isRefusal(error) && this.goesOn) await this.dropWaiting();
      throw error;
    } finally {
      if (!this.isLeft || !this.goesOn) await this.end('none');
    }
  }

  private noteRest(): void {
    const { delivery, deviceInfo } = this.ext;
    // Between two steps of another phone's job.
    if (delivery.isJobAtRest && !this.isUnderWay) return;
    if (!this.ext.runs.isUnderWay('marks')) this.mayBeThere.value = false;
    for (const taskId of [...delivery.jobs.named, deviceInfo.taskId]) this.namedBefore.add(taskId);
  }

  /** Another phone's job has begun since the machine was at rest, or before this start of the app. */
  private get isReplaced(): boolean {
    const { ext, namedBefore } = this;
    const { taskAtWork } = ext.delivery;
    const isKnown = namedBefore.size > 0 ? namedBefore.has(taskAtWork) : this.mayBeThere.value;
    return taskAtWork !== '' && !isKnown && !isFramingState(ext);
  }

  private async dropWaiting(): Promise<void> {
    const log = (error: unknown) => this.ext.logError('calibration: the marks may still wait', error);
    await this.marks?.end().catch(log);
  }

  private async stop(send: () => Promise<void>): Promise<void> {
    await send();
    this.isLeft = false;
  }

  private get goesOn(): boolean {
    const { connected, currentStatus = '' } = this.ext.deviceInfo;
    return this.state.value === 'armed' && connected !== false && jobStages.includes(currentStatus);
  }

  /** Leaves the machine alone when it has none of it, or gets another job in its place: a cancel would end that. */
  async abandon(): Promise<void> {
    this.withdraw();
    if (!this.isUnderWay) this.state.value = 'none';
    else if (this.upload?.isNewest) await this.untilEnded(() => this.cancel());
    else await this.end('none');
  }

  /** Nobody may be there to tap once more when a machine refuses it that is only busy for a moment. */
  private async untilEnded(cancel: () => Promise<void>): Promise<void> {
    await cancel().catch((error) => {
      if (isRefusal(error) && this.goesOn) this.ext.delivery.stopWhenSeen('');
      throw error;
    });
  }

  /** The same for who gives the calibration up: what the machine was left with is ended, too, at the latest once it is back. */
  async giveUp(): Promise<void> {
    const { ext } = this;
    if (this.isLeft && this.upload?.isNewest) {
      await this.untilEnded(() => this.stop(() => ext.delivery.cancelUpload()));
      if (this.isUnderWay) await this.end('none');
    } else if (ext.connected) await this.abandon();
  }

  private withdraw(): void {
    const reason = new Error('the marks were cancelled');
    this.wish.abort(reason);
    this.upload?.cancel(reason);
  }

  /** The marks of an earlier calibration say nothing about the next one. */
  forget(): void {
    if (this.state.value === 'finished') this.state.value = 'none';
  }

  /** Marks that the machine went on with behind a lost link can be stopped again by who comes back to them. */
  takeUp(): void {
    const { connected, currentStatus = '' } = this.ext.deviceInfo;
    if (this.isUnderWay || !this.isLeft || !this.upload?.isNewest || hasPassed(MARKS_MS, this.lostAt)) return;
    if (connected === false || !jobStages.includes(currentStatus) || this.ext.delivery.taskAtWork) return;
    this.isLeft = false;
    this.state.value = 'armed';
    // They may outlast the page that opens with them.
    effectScope(true).run(() => this.follow());
  }

  /** Behind their end the machine is at somebody else's work. */
  private followLost(): void {
    this.stopWatchingLost?.();
    this.lostAt = Date.now();
    const rest = new StepRest();
    const stop = watch(
      () => this.ext.deviceInfo.currentStatus ?? '',
      (status) => {
        if (status === 'IDLE') return rest.begin(forget);
        rest.end();
        if (endStages.includes(status)) forget();
      },
      { flush: 'sync' },
    );
    const forget = () => {
      this.lostAt = 0;
      stop();
    };
    this.stopWatchingLost = () => {
      rest.end();
      stop();
    };
  }

  private follow(): void {
    const { ext } = this;
    this.stopWatching?.();
    this.rest = undefined;
    // Ahead of its rest the machine may be in its error mode, and may also go on with them behind that.
    let hadMarks = false;
    const stops = [
      watch(
        () => ext.deviceInfo.currentStatus ?? '',
        (status, before) => {
          // What ends ahead of the transfer was there before.
          if (!this.upload) return;
          // What waits from now on is another's.
          if (status === 'START_PROCESS') this.marks?.keep('calibrationMarks');
          hadMarks ||= jobStages.includes(before);
          if (status === 'FINISH_PROCESS') void this.endQuietly('finished');
          else if (!hadMarks) return;
          else if (status === 'IDLE') void this.endAtRest();
          else if (endStages.includes(status)) void this.endQuietly('none');
        },
        { flush: 'sync' },
      ),
      whenOpenedOrLost(ext, ({ code }) => {
        if (code === linkLost.code) {
          this.isLeft = true;
          this.followLost();
          // What has not been sent yet would have nobody to end it.
          if (this.upload) leaveTransfer(this.upload, linkLost);
          this.withdraw();
          warnOfLostMachine(ext, 'device.lr320.calibration_may_go_on');
          void this.endQuietly('none');
          return;
        }
        void this.stopAtLid();
      }),
    ];
    this.stopWatching = () => {
      for (const stop of stops) stop();
    };
  }

  /** Nobody could stop marks that go on behind a moment's rest. */
  private async endAtRest(): Promise<void> {
    const { ext } = this;
    const rest = {};
    this.rest = rest;
    const isOver = () => {
      const isAtRest = endStages.includes(ext.deviceInfo.currentStatus ?? '');
      return this.isUnderWay && this.rest === rest && (isAtRest || this.isReplaced);
    };
    const start = Date.now();
    do {
      await sleep(STEP_REST_MS);
      if (!isOver()) return;
      // The report of its next step may be lost, and an answer, too.
    } while (!(await ext.delivery.hearState()) || (!this.isReplaced && !hasPassed(LONGEST_REST_MS, start)));
    if (isOver()) await this.endQuietly('none');
  }

  /** Marks that the machine has kept would go on behind the closed lid. */
  private async stopAtLid(): Promise<void> {
    const { state, wish } = this;
    if (state.value === 'armed') {
      await sleep(NEWS_MS);
      // Behind its closed lid the machine may have another phone's job by now.
      if (!this.isUnderWay || this.wish !== wish) return;
    }
    const { ext } = this;
    await this.untilEnded(() => this.cancel()).catch((error) => ext.logError('calibration: stop', error));
    if (!this.isLeft) warnOfLostMachine(ext, LID_OPENED);
    // Of a lost link the user has heard.
    else if (ext.connected) warnNotStopped(ext);
  }

  private endQuietly(state: EngravingState): Promise<void> {
    return this.end(state).catch((error) => this.ext.logError('calibration: end of the engraving', error));
  }

  private async end(state: EngravingState): Promise<void> {
    this.stopWatching?.();
    this.stopWatching = undefined;
    this.state.value = state;
    if (this.marks && !this.isLeft) {
      this.marks.keep('calibrationMarks');
      this.mayBeThere.value = false;
    }
    void this.dropWaiting();
    this.marks = undefined;
    await this.options.onEnd?.();
  }
}

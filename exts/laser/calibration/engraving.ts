import { effectScope, shallowRef, watch } from 'vue';
import { hasPassed, sleep } from '@/common/timing';
import {
  begunStages,
  endStages,
  jobStages,
  LONGEST_REST_MS,
  STEP_REST_MS,
} from '@/ext-framework/contract/job-stages';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isNotTaken, isRefusal } from '@/ext-framework/core/errors/order-failures';
import { isFramingState } from '@/ext-framework/core/job/processing-state';
import { warnNotStopped, warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { StepRest } from '@/ext-framework/core/runs/step-rest';
import { KeptValue } from '@/ext-framework/core/state/kept-value';
import { otherJob } from '@/ext-framework/processing/delivery/meant-job';
import { leaveTransfer } from '@/ext-framework/processing/delivery/phone-transfer';
import type { UploadAttempt } from '@/ext-framework/processing/delivery/upload-attempt';
import { linkLost, whenOpenedOrLost } from '../checks/lid-and-link';
import { type BorrowableLaser, laserStates } from '../control/borrowed-states';
import { type ArmedLaser, armProgram } from './deliver-program';

/** "armed" lasts until the machine has engraved the program, or won't do so any more. */
type EngravingState = 'none' | 'sending' | 'armed' | 'finished';

const LID_OPENED = 'device.lr320.calibration_lid_opened';
/** When a phone wakes, it gets all missed reports within this time, in ms. */
const NEWS_MS = 100;
/** Longer than any marks take, in ms. After that, the machine works for somebody else. */
const MARKS_MS = 900_000;

interface EngravingOptions {
  /** Where the phone keeps the program. */
  path: string;
  /** Runs when the machine no longer works on the program, for whatever reason. */
  onEnd?(): Promise<unknown>;
}

/**
 * Sends the marks of a calibration to the machine, and follows it while it engraves them. The user starts it there; an
 * opened lid ends it.
 */
export class Engraving {
  readonly state = shallowRef<EngravingState>('none');
  private stopWatching?: () => void;
  private upload?: UploadAttempt;
  /** The sent marks. If they still wait at the next start of the app, that removes them. */
  private marks?: MachineRun;
  /** Withdraws the marks that were started last. */
  private wish = new AbortController();
  /**
   * All tasks that the machine had named until it was last idle. Marks have no task, so the machine may go on naming an
   * earlier job. Empty until it was seen idle.
   */
  private readonly namedBefore = new Set<string | undefined>();
  /** The machine has got marks, of any calibration, and was not seen idle since. */
  private readonly mayBeThere: KeptValue<boolean>;
  /** Stands for the last rest of the machine between two steps of its marks. */
  private rest?: object;
  /** The machine may still have the marks: the link was lost, or their cancel has failed. */
  isLeft = false;
  /** When the link was lost; 0 once the machine was seen to have ended the marks. */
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
   * `guard` runs what comes first, such as checks. After them it looks at the signal, as nothing may be sent after a cancel.
   */
  async start(
    program: string,
    guard: (send: () => Promise<void>, wanted: AbortSignal) => Promise<unknown>,
  ): Promise<void> {
    const { ext, options, state } = this;
    if (this.isUnderWay) raiseCommonError(CommonError.BUSY);
    const ordered = ext.orders.begin('job');
    state.value = 'sending';
    // The message that the last marks were stopped would seem to be about these.
    ext.destroyMessage(LID_OPENED);
    const { isLeft, upload: before } = this;
    this.isLeft = false;
    this.upload = undefined;
    const wish = new AbortController();
    this.wish = wish;
    ordered.addEventListener('abort', () => wish.abort(ordered.reason), { once: true });
    this.follow();
    let isUnanswered = false;
    try {
      await guard(async () => {
        wish.signal.throwIfAborted();
        const upload = ext.delivery.beginJob(ordered);
        this.upload = upload;
        // The bed was cleared for the marks, so the photo below the design is out of date.
        ext.emit('CLEAN_CANVAS_BACK_DROP');
        this.marks = ext.runs.begin('marks', { second: 'beside' });
        await this.marks.borrow(laserStates(ext).calibrationMarks, true);
        this.mayBeThere.value = true;
        await armProgram(ext, upload, { program, path: options.path }).catch((error) => {
          isUnanswered = !isNotTaken(error);
          throw error;
        });
      }, wish.signal);
      if (state.value === 'sending') state.value = 'armed';
    } catch (error) {
      // After a refusal, the marks before these may still be burning.
      if (!this.upload && !wish.signal.aborted) Object.assign(this, { isLeft, upload: before });
      if (this.wish === wish) {
        const areBegun = begunStages.includes(ext.deviceInfo.currentStatus ?? '') && !this.isReplaced;
        // The user has already started these marks at the machine, so he needs the button that stops them.
        if (isUnanswered && areBegun && !wish.signal.aborted) state.value = 'armed';
        else await this.endQuietly('none');
      }
      throw error;
    }
  }

  get isUnderWay(): boolean {
    return this.state.value === 'sending' || this.state.value === 'armed';
  }

  /**
   * Stops the machine, unless it has no marks and works on another phone's job. If it goes on all the same, the marks can be
   * stopped again. Marks that still wait are removed as soon as the machine accepts the stop.
   */
  async cancel(): Promise<void> {
    // Fails, as a user who sees the laser burn must not believe that it was stopped.
    if (!this.isUnderWay && !this.isLeft && this.isReplaced) raiseCommonError(otherJob);
    this.withdraw();
    this.isLeft = true;
    const { wish } = this;
    try {
      await this.stop(() => this.ext.delivery.cancel());
    } catch (error) {
      // Waits for this, as otherwise the next tap would share its refusal.
      if (isRefusal(error) && this.goesOn) await this.dropWaiting();
      throw error;
    } finally {
      // Meanwhile the user may have sent new marks.
      if (this.wish === wish && (!this.isLeft || !this.goesOn)) await this.end('none');
    }
  }

  private noteRest(): void {
    const { delivery, deviceInfo } = this.ext;
    // The machine only rests between two steps of another phone's job.
    if (delivery.isJobAtRest && !this.isUnderWay) return;
    if (!this.ext.runs.isUnderWay('marks')) this.mayBeThere.value = false;
    for (const taskId of [...delivery.jobs.named, deviceInfo.taskId]) this.namedBefore.add(taskId);
  }

  /** Whether another phone's job has begun since the machine was idle, or before this start of the app. */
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

  /** Leaves the machine alone if it doesn't have the program, or gets another job instead, which a cancel would end. */
  async abandon(): Promise<void> {
    this.withdraw();
    if (!this.isUnderWay) this.state.value = 'none';
    else if (this.upload?.isNewest) await this.untilEnded(() => this.cancel());
    else await this.end('none');
  }

  /** The machine may refuse because it is busy for a moment. As nobody may be there to tap again, it is stopped later. */
  private async untilEnded(cancel: () => Promise<void>): Promise<void> {
    await cancel().catch((error) => {
      if (isRefusal(error) && this.goesOn) this.ext.delivery.stopWhenSeen('');
      throw error;
    });
  }

  /** For when the user gives the calibration up. Also ends what was left on a machine, at the latest when it is back. */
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

  /** For a user who comes back after a lost link: if the machine has gone on with the marks, he can stop them again. */
  takeUp(): void {
    const { connected, currentStatus = '' } = this.ext.deviceInfo;
    if (this.isUnderWay || !this.isLeft || !this.upload?.isNewest || hasPassed(MARKS_MS, this.lostAt)) return;
    if (connected === false || !jobStages.includes(currentStatus) || this.ext.delivery.taskAtWork) return;
    this.isLeft = false;
    this.state.value = 'armed';
    // The marks may outlast the page that opens now.
    effectScope(true).run(() => this.follow());
  }

  /** After a lost link, watches for the end of the marks: from then on the machine works for somebody else. */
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
    // Before it is idle, the machine may be in its error mode, and even go on with the marks after that.
    let hadMarks = false;
    const stops = [
      watch(
        () => ext.deviceInfo.currentStatus ?? '',
        (status, before) => {
          // What ends before the transfer is not these marks.
          if (!this.upload) return;
          // The marks have begun, so whatever waits from now on is another job.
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
          // If the marks are still being sent, nobody could end them later.
          if (this.upload) leaveTransfer(this.upload, linkLost);
          this.withdraw();
          warnOnAllScreens(ext, 'device.lr320.calibration_may_go_on', 'warning');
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

  /** Makes sure that the marks have ended: if they went on after a short rest, nobody could stop them. */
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
      // The report of the next step may get lost, and an answer, too.
    } while (!(await ext.delivery.hearState()) || (!this.isReplaced && !hasPassed(LONGEST_REST_MS, start)));
    if (isOver()) await this.endQuietly('none');
  }

  /** Marks that the machine has kept would go on once the lid is closed again. */
  private async stopAtLid(): Promise<void> {
    const { state, wish } = this;
    if (state.value === 'armed') {
      await sleep(NEWS_MS);
      // By now the lid may be closed again, and the machine have another phone's job.
      if (!this.isUnderWay || this.wish !== wish) return;
    }
    const { ext } = this;
    await this.untilEnded(() => this.cancel()).catch((error) => ext.logError('calibration: stop', error));
    if (!this.isLeft) warnOnAllScreens(ext, LID_OPENED, 'warning');
    // The user already knows about a lost link.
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

import { failureText } from '@/common/failure-text';
import { askPatiently, sleep } from '@/common/timing';
import { begunStages, endStages } from '@/ext-framework/contract/job-stages';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { SabloMaxDevice } from '../device/sablo-max-device';

interface PowerResume {
  /** A power failure has interrupted a job. */
  status?: boolean;
}

/** Another phone may have answered meanwhile. */
const ASK_AGAIN_MS = 5000;

const seenEnds: readonly string[] = ['FINISH_PROCESS', 'CANCEL_PROCESS'];

type FailureExt = Pick<
  SabloMaxDevice,
  | 'apis'
  | 'appContext'
  | 'connected'
  | 'delivery'
  | 'device'
  | 'deviceInfo'
  | 'formatMsg'
  | 'logError'
  | 'message'
  | 'on'
  | 'shownName'
  | 'storage'
>;

/** What a loss of power leaves behind: a job that was interrupted, and the question what becomes of it. */
export class PowerFailure {
  private isKnown = false;
  private question?: AbortController;
  /** The machine is at another job by now. */
  private isReplaced = false;
  /** It was at a job whose end nobody has heard of. */
  private isEndOpen = false;

  constructor(private readonly ext: FailureExt) {
    ext.on('UPDATE_DEVICE_INFO', () => this.followJob());
    ext.on('WORK_PREPARED', ({ info } = {}) => {
      if (!this.isKnown || info === 'framing') return;
      this.note('next', true);
      this.withdraw();
    });
  }

  private followJob(): void {
    const { currentStatus = '' } = this.ext.deviceInfo;
    this.followEnd(currentStatus);
    // A new start of the app takes the machine for idle until it is asked.
    if (this.isKnown && this.isAtEnd && this.isNoted('next')) {
      this.note('next', false);
      // It was taken back before it began.
      if (!this.isReplaced) void this.askAnew();
    }
    if (currentStatus === 'START_PROCESS') {
      this.isReplaced = this.isKnown;
      // The next loss of power breaks off this one.
      this.isOld = false;
      this.withdraw();
    } else if (this.isReplaced && seenEnds.includes(currentStatus)) {
      this.isReplaced = false;
      this.isOld = true;
    }
  }

  /** After so short a loss of power that the cloud has kept the link nobody connects anew. */
  private followEnd(currentStatus: string): void {
    const isGone = this.isEndOpen && currentStatus === 'IDLE';
    if (this.isAtWork) this.isEndOpen = true;
    else if ([...endStages, 'DISCONNECT'].includes(currentStatus)) this.isEndOpen = false;
    // Of two jobs nobody could tell which one was broken off.
    if (isGone && !this.isKnown) void this.askAnew();
  }

  async askAnew(): Promise<void> {
    const { ext } = this;
    const { device } = ext;
    try {
      const isInterrupted = await askPatiently(
        () => this.read(),
        () => ext.device === device,
      );
      const { mdMode, secondOffsetFlag } = ext.deviceInfo;
      // No job goes on before its lasers are aligned: these may have been the marks for that.
      if (isInterrupted && !mdMode && secondOffsetFlag !== false) this.offer();
    } catch (error) {
      ext.logError('getPowerResume', failureText(error));
    }
  }

  // What outlasts the app.

  /** Another job has ended since: what lies in the machine is not what the interrupted one has begun. */
  get isOld(): boolean {
    return this.isNoted('old');
  }
  private set isOld(isOld: boolean) {
    this.note('old', isOld);
  }

  /** The machine has another job, which may still wait for its button. */
  private get hasNext(): boolean {
    return this.isNoted('next') && !this.isAtEnd;
  }

  private isNoted(what: 'old' | 'next'): boolean {
    return this.ext.storage.get<unknown>(this.keyOf(what), false) === true;
  }
  private note(what: 'old' | 'next', isSo: boolean): void {
    if (isSo !== this.isNoted(what)) this.ext.storage.set(this.keyOf(what), isSo);
  }
  private keyOf(what: 'old' | 'next'): string {
    return `${what}PowerFailure:${this.ext.deviceInfo.snCode ?? ''}`;
  }

  private get isAtWork(): boolean {
    return begunStages.includes(this.ext.deviceInfo.currentStatus ?? '');
  }

  private get isAtEnd(): boolean {
    return endStages.includes(this.ext.deviceInfo.currentStatus ?? '');
  }

  /** Nothing else is to be burnt, or has been since: the interrupted job would go on in the material of that one. */
  get canGoOn(): boolean {
    return !this.isAtWork && !this.hasNext && !this.isOld;
  }

  /** Answers what the machine says of it with a new connection. */
  async read(): Promise<boolean> {
    const ask = this.ext.apis!.getPowerResume!;
    const state = await ask<PowerResume | undefined>({ params: { action: 'query' } });
    const isInterrupted = state?.status === true;
    if (isInterrupted && !this.isKnown) this.ext.delivery.noteRestart();
    this.isKnown = isInterrupted;
    this.isReplaced = isInterrupted && this.isAtWork;
    if (this.isAtEnd) this.note('next', false);
    if (state?.status === false) this.isOld = false;
    return isInterrupted;
  }

  get isAsked(): boolean {
    return this.question !== undefined;
  }

  /** Asks what becomes of the job, once at a time and for as long as the machine has one. */
  offer(): void {
    if (this.question || !this.canGoOn) return;
    const { ext } = this;
    const question = new AbortController();
    const { signal } = question;
    this.question = question;
    const answer = (action: 'start' | 'cancel') => {
      ext.apis!.setPowerResume!({ params: { action } }).catch((error) => {
        ext.logError('setPowerResume', error);
        ext.message.error('device.lr320.red_blue_text.operation_failed');
      });
    };
    ext.appContext.dialog.warning({
      title: `${ext.shownName}: ${ext.formatMsg('device.lr320.power_resume')}`,
      content: 'device.lr320.power_resume_content',
      positiveText: 'device.process.continue',
      negativeText: 'device.lr320.give_up',
      className: 'ovd-cancel-acts',
      signal,
      onPositiveClick: () => answer('start'),
      // Who only leaves the page gives nothing up: the machine is asked again with the next connection.
      onNegativeClick: (way) => (way === 'cancel' ? answer('cancel') : this.withdraw()),
    });
    void this.withdrawWhenOver(signal);
  }

  private async withdrawWhenOver(signal: AbortSignal): Promise<void> {
    for (;;) {
      await sleep(ASK_AGAIN_MS);
      if (signal.aborted) return;
      const ask = this.ext.apis?.getPowerResume?.<PowerResume | undefined>({ params: { action: 'query' } });
      const state = await ask?.catch(() => undefined);
      if (state?.status !== false || signal.aborted) continue;
      this.isKnown = false;
      this.withdraw();
    }
  }

  /** Whoever answers, the question is gone at once; a refused answer brings it back. */
  async answer<T>(send: () => Promise<T>): Promise<T> {
    const wasAsked = this.isAsked;
    this.withdraw();
    try {
      const answer = await send();
      // When it goes on, its own start may have been told already.
      this.isKnown = this.isReplaced = false;
      this.note('next', false);
      return answer;
    } catch (error) {
      if (wasAsked && this.ext.connected) this.offer();
      throw error;
    }
  }

  /** Takes the interrupted job up again. */
  goOn<T>(send: () => Promise<T>): Promise<T> {
    return this.answer(async () => {
      const { connected, deviceInfo } = this.ext;
      // By now the machine may be at another job.
      if (!connected || deviceInfo.currentStatus === 'DISCONNECT') raiseCommonError(CommonError.DISCONNECTED);
      // It would end the other one.
      if (this.isAtWork || this.hasNext) raiseCommonError(CommonError.BUSY);
      // Or burn into what that has made: the native question may still be on the screen.
      if (this.isOld) raiseCommonError(CommonError.OPERATION_FAIL);
      return send();
    });
  }

  /** There is nothing to answer any more, or nobody who would hear it. */
  withdraw(): void {
    const { question } = this;
    this.question = undefined;
    question?.abort();
  }
}

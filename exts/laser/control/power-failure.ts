import { sleep } from '@/common/timing';
import { begunStages, endStages } from '@/ext-framework/contract/job-stages';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { SabloMaxDevice } from '../device/sablo-max-device';

export interface PowerResume {
  /** A power failure has interrupted a job. */
  status?: boolean;
}

/** Another phone may have answered meanwhile. */
const ASK_AGAIN_MS = 5000;

type FailureExt = Pick<
  SabloMaxDevice,
  | 'apis'
  | 'appContext'
  | 'connected'
  | 'delivery'
  | 'deviceInfo'
  | 'formatMsg'
  | 'logError'
  | 'message'
  | 'on'
>;

/** What a loss of power leaves behind: a job that was interrupted, and the question what becomes of it. */
export class PowerFailure {
  private isKnown = false;
  private question?: AbortController;
  /** The machine is at another job by now, which the interrupted one would end if it went on. */
  private isReplaced = false;

  constructor(private readonly ext: FailureExt) {
    ext.on('UPDATE_DEVICE_INFO', () => this.followJob());
  }

  private followJob(): void {
    const { currentStatus = '' } = this.ext.deviceInfo;
    if (currentStatus === 'START_PROCESS') {
      // Else it is the one that may still be interrupted.
      if (this.isKnown) this.isReplaced = true;
      this.withdraw();
    } else if (endStages.includes(currentStatus)) this.isReplaced = false;
  }

  /** Answers what the machine says of it with a new connection. */
  async read(): Promise<boolean> {
    const ask = this.ext.apis!.getPowerResume!;
    const state = await ask<PowerResume | undefined>({ params: { action: 'query' } });
    const isInterrupted = state?.status === true;
    if (isInterrupted && !this.isKnown) this.ext.delivery.noteRestart();
    this.isKnown = isInterrupted;
    // It has begun that one before this connection.
    if (isInterrupted && begunStages.includes(this.ext.deviceInfo.currentStatus ?? ''))
      this.isReplaced = true;
    return isInterrupted;
  }

  get isAsked(): boolean {
    return this.question !== undefined;
  }

  /** Asks what becomes of the job, once at a time and for as long as the machine has one. */
  offer(): void {
    if (this.question || this.isReplaced) return;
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
      title: `${ext.deviceInfo.name ?? ''}: ${ext.formatMsg('device.lr320.power_resume')}`,
      content: 'device.lr320.power_resume_content',
      positiveText: 'device.process.continue',
      negativeText: 'device.lr320.give_up',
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
      this.isKnown = false;
      return answer;
    } catch (error) {
      if (wasAsked && this.ext.connected) this.offer();
      throw error;
    }
  }

  /** Takes the interrupted job up again. */
  goOn<T>(send: () => Promise<T>): Promise<T> {
    return this.answer(async () => {
      if (this.isReplaced) raiseCommonError(CommonError.BUSY);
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

import { failureText } from '@/common/failure-text';
import { askPatiently, sleep } from '@/common/timing';
import { begunStages, endStages } from '@/ext-framework/contract/job-stages';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { KeptValue } from '@/ext-framework/core/state/kept-value';
import type { SabloMaxDevice } from '../device/sablo-max-device';

interface PowerResume {
  /** A power failure has interrupted a job. */
  status?: boolean;
}

/** Another phone may have answered meanwhile. */
const ASK_AGAIN_MS = 5000;

/** What has become of the next job that the machine was given: it waits for its button, was begun, or has ended. */
type NextJob = 'none' | 'waits' | 'begun' | 'ended';

const seenEnds: readonly string[] = ['FINISH_PROCESS', 'CANCEL_PROCESS'];

/** An app ends the name of a task with the time. Any other counts neither as newer nor as older. */
const madeAt = (taskId: string) => Number(taskId.split('_').at(-1));

type FailureExt = Pick<
  SabloMaxDevice,
  | 'apis'
  | 'appContext'
  | 'connected'
  | 'connector'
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
  /** It was at a job whose end nobody has heard of. */
  private isEndOpen = false;
  private isGivenUp = false;
  private readonly keptNext: KeptValue<NextJob | boolean>;
  /** The one that was broken off, or this phone's own, as long as nobody has heard of its end. */
  private readonly task: KeptValue<string>;

  constructor(private readonly ext: FailureExt) {
    this.keptNext = new KeptValue<NextJob | boolean>(ext, 'oldPowerFailure', 'none');
    this.task = new KeptValue(ext, 'powerFailureTask', '');
    ext.on('UPDATE_DEVICE_INFO', () => this.followJob());
    ext.on('WORK_PREPARED', ({ info } = {}) => {
      if (!this.isKnown || info === 'framing') return;
      if (this.next === 'none') this.next = 'waits';
      this.withdraw();
    });
  }

  private followJob(): void {
    const { currentStatus = '' } = this.ext.deviceInfo;
    this.followEnd(currentStatus);
    if (this.isAtWork) this.isGivenUp = false;
    if (!this.isKnown && seenEnds.includes(currentStatus)) this.task.value = '';
    if (currentStatus === 'START_PROCESS') {
      const { taskId, taskThere } = this.ext.delivery.jobs;
      this.task.value = taskId === taskThere ? taskThere : '';
      // Else the next loss of power breaks off this one.
      this.next = this.isKnown ? 'begun' : 'none';
      this.withdraw();
    } else if (seenEnds.includes(currentStatus) && this.next === 'begun') this.next = 'ended';
    // A new start of the app takes the machine for idle until it is asked.
    else if (this.isKnown && this.isAtEnd && this.next === 'waits') {
      // It was taken back, but the machine may go on naming it.
      this.next = 'none';
      this.task.value = '';
      void this.askAnew();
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

  private get next(): NextJob {
    const { value } = this.keptNext;
    // Former versions only knew of an ended one.
    return value === true ? 'ended' : value || 'none';
  }
  private set next(next: NextJob) {
    this.keptNext.value = next;
  }

  private get isAtWork(): boolean {
    return begunStages.includes(this.ext.deviceInfo.currentStatus ?? '');
  }

  private get isAtEnd(): boolean {
    return endStages.includes(this.ext.deviceInfo.currentStatus ?? '');
  }

  private get hasNext(): boolean {
    return this.isAtWork || (!this.isAtEnd && ['waits', 'begun'].includes(this.next));
  }

  /** Nothing else is to be burnt, or has been since: the interrupted job would go on in the material of that one. */
  get canGoOn(): boolean {
    return !this.hasNext && this.next !== 'ended';
  }

  /** Answers what the machine says of it with a new connection. */
  async read(): Promise<boolean> {
    const ask = this.ext.apis!.getPowerResume!;
    const state = await ask<PowerResume | undefined>({ params: { action: 'query' } });
    const isInterrupted = state?.status === true;
    if (isInterrupted && !this.isKnown) this.ext.delivery.noteRestart();
    this.isKnown = isInterrupted;
    if (isInterrupted) await this.lookForNewer();
    if (state?.status === false) {
      this.next = 'none';
      if (this.isAtEnd) this.task.value = '';
    }
    if (this.next !== 'ended') this.next = this.findNext(isInterrupted);
    return isInterrupted;
  }

  /** Another phone may have sent one while nobody listened here. */
  private async lookForNewer(
    isNewer = (taskId: string, before: string) => madeAt(taskId) > madeAt(before),
  ): Promise<void> {
    // The cloud may still name an old one.
    if (isCloudOnlyLink(this.ext)) return;
    const { taskId } = (await this.ext.apis!.getConfigs!<LaserInfo | undefined>()) ?? {};
    if (!taskId) return;
    if (this.next === 'none' && isNewer(taskId, this.task.value || taskId)) this.next = 'ended';
    this.task.value = taskId;
  }

  private findNext(isInterrupted: boolean): NextJob {
    if (this.isAtWork) return isInterrupted ? 'begun' : this.next;
    // One whose end nobody has heard may be the one that was broken off.
    return this.isAtEnd || this.next === 'none' ? 'none' : 'waits';
  }

  get isAsked(): boolean {
    return this.question !== undefined;
  }

  /** Its end is no news to the user. */
  get isToldOf(): boolean {
    return this.isAsked || this.isGivenUp;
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
      this.isKnown = false;
      this.next = 'none';
      this.task.value = '';
      return answer;
    } catch (error) {
      if (wasAsked && this.ext.connected) this.offer();
      throw error;
    }
  }

  async giveUp<T>(send: () => Promise<T>): Promise<T> {
    const answer = await this.answer(send);
    this.isGivenUp = true;
    return answer;
  }

  /** Takes the interrupted job up again. The check belongs to its start: a cancel ends both. */
  goOn<T>(start: (check: () => Promise<void>) => Promise<T>): Promise<T> {
    return this.answer(() => start(() => this.assertCanGoOn()));
  }

  private async assertCanGoOn(): Promise<void> {
    const { connected, deviceInfo } = this.ext;
    // By now the machine may be at another job.
    if (!connected || deviceInfo.currentStatus === 'DISCONNECT') raiseCommonError(CommonError.DISCONNECTED);
    // The question may have stood there through a sleep of the phone, in which nothing was heard. Clocks of phones differ.
    await this.lookForNewer((taskId, before) => taskId !== before);
    // It would end the other one.
    if (this.hasNext) raiseCommonError(CommonError.BUSY);
    // Or burn into what that has made: the native question may still be on the screen.
    if (this.next === 'ended') raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** There is nothing to answer any more, or nobody who would hear it. */
  withdraw(): void {
    const { question } = this;
    this.question = undefined;
    question?.abort();
  }
}

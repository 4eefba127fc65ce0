import { failureText } from '@/common/failure-text';
import { askPatiently, sleep } from '@/common/timing';
import { begunStages, endStages } from '@/ext-framework/contract/job-stages';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import { FRAMING } from '@/ext-framework/core/reports/work-reports';
import { KeptValue } from '@/ext-framework/core/state/kept-value';
import type { SabloMaxDevice } from '../device/sablo-max-device';

interface PowerResume {
  /** A power failure has interrupted a job. */
  status?: boolean;
}

/** How often the machine is asked whether another phone has answered the question, in ms. */
const ASK_AGAIN_MS = 5000;

/** What has become of the next job that the machine was given: it waits for its button, was begun, or has ended. */
type NextJob = 'none' | 'waits' | 'begun' | 'ended';

const seenEnds: readonly string[] = ['FINISH_PROCESS', 'CANCEL_PROCESS'];

/** Apps end a task's name with the time. A name without one counts neither as newer nor as older. */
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
  | 'emitExtMsg'
  | 'formatMsg'
  | 'instanceId'
  | 'logError'
  | 'message'
  | 'on'
  | 'shownName'
  | 'storage'
>;

/** What remains after a loss of power: an interrupted job, and the question whether it goes on. */
export class PowerFailure {
  private isKnown = false;
  private question?: AbortController;
  /** The machine has worked on a job whose end was not reported. */
  private isEndOpen = false;
  private isGivenUp = false;
  private readonly keptNext: KeptValue<NextJob | boolean>;
  /** The task that was interrupted, or this phone's own one until its end is reported. */
  private readonly task: KeptValue<string>;

  constructor(private readonly ext: FailureExt) {
    this.keptNext = new KeptValue<NextJob | boolean>(ext, 'oldPowerFailure', 'none');
    this.task = new KeptValue(ext, 'powerFailureTask', '');
    ext.on('UPDATE_DEVICE_INFO', () => this.followJob());
    ext.on('WORK_PREPARED', ({ info } = {}) => {
      if (!this.isKnown || info === FRAMING) return;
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
      // If there is no interrupted job, the next loss of power would interrupt this one.
      this.next = this.isKnown ? 'begun' : 'none';
      this.withdraw();
    } else if (seenEnds.includes(currentStatus) && this.next === 'begun') this.next = 'ended';
    // `isKnown` matters, as after a new start of the app the machine seems to be idle until it is asked.
    else if (this.isKnown && this.isAtEnd && this.next === 'waits') {
      // The waiting job was withdrawn, but the machine may go on naming it.
      this.next = 'none';
      this.task.value = '';
      void this.askAnew();
    }
  }

  /** After a very short loss of power the cloud has kept the link, so there is no new connection that would ask. */
  private followEnd(currentStatus: string): void {
    const isGone = this.isEndOpen && currentStatus === 'IDLE';
    if (this.isAtWork) this.isEndOpen = true;
    else if ([...endStages, 'DISCONNECT'].includes(currentStatus)) this.isEndOpen = false;
    // With two jobs, nobody could tell which one was interrupted.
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
      // No job goes on before the lasers are aligned: the interrupted one may have been the marks for that.
      if (isInterrupted && !mdMode && secondOffsetFlag !== false) this.offer();
      // The native screens only look for such a job after a new connection, and cover the question here.
      if (this.isAsked) showNativeWarning(ext, 'device.lr320.power_resume');
    } catch (error) {
      ext.logError('getPowerResume', failureText(error));
    }
  }

  private get next(): NextJob {
    const { value } = this.keptNext;
    // Former versions only stored whether the next job had ended.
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

  /**
   * Whether the interrupted job may go on. If another one waits, runs or was burnt since, it would burn into that one's
   * material.
   */
  get canGoOn(): boolean {
    return !this.hasNext && this.next !== 'ended';
  }

  /** Asks the machine whether it has an interrupted job. */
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

  /** Another phone may have sent a job while this one was not connected. */
  private async lookForNewer(
    isNewer = (taskId: string, before: string) => madeAt(taskId) > madeAt(before),
  ): Promise<void> {
    // The cloud may still name an old task.
    if (isCloudOnlyLink(this.ext)) return;
    const { taskId } = (await this.ext.apis!.getConfigs!<LaserInfo | undefined>()) ?? {};
    if (!taskId) return;
    if (this.next === 'none' && isNewer(taskId, this.task.value || taskId)) this.next = 'ended';
    this.task.value = taskId;
  }

  private findNext(isInterrupted: boolean): NextJob {
    if (this.isAtWork) return isInterrupted ? 'begun' : this.next;
    // A job whose end was not reported may be the interrupted one.
    return this.isAtEnd || this.next === 'none' ? 'none' : 'waits';
  }

  get isAsked(): boolean {
    return this.question !== undefined;
  }

  /** Whether the user already knows that the job was interrupted, so that its end is no news. */
  get isToldOf(): boolean {
    return this.isAsked || this.isGivenUp;
  }

  /** Asks whether the job should go on. There is one question at a time, and only while the machine has the job. */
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
      // Leaving the page gives nothing up: the user is asked again with the next connection.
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

  /** An answer from anywhere closes the question at once. If the machine refuses it, the question comes back. */
  async answer<T>(send: () => Promise<T>): Promise<T> {
    const wasAsked = this.isAsked;
    this.withdraw();
    try {
      const answer = await send();
      // If the job goes on, its start may already have been reported, and counted as that of another job.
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

  /** Continues the interrupted job. The check is a part of its start, so that a cancel ends both. */
  goOn<T>(start: (check: () => Promise<void>) => Promise<T>): Promise<T> {
    return this.answer(() => start(() => this.assertCanGoOn()));
  }

  private async assertCanGoOn(): Promise<void> {
    const { connected, deviceInfo } = this.ext;
    // By now the machine may work on another job.
    if (!connected || deviceInfo.currentStatus === 'DISCONNECT') raiseCommonError(CommonError.DISCONNECTED);
    // The question may have stayed open while the phone slept and missed all reports. As the clocks of phones differ, every
    // other task counts as newer.
    await this.lookForNewer((taskId, before) => taskId !== before);
    // The interrupted job would end the other one.
    if (this.hasNext) raiseCommonError(CommonError.BUSY);
    // The interrupted job would burn into what the other one has made. The native side may still show its question.
    if (this.next === 'ended') raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** Closes the question: nothing is left to answer, or the machine can't get the answer. */
  withdraw(): void {
    const { question } = this;
    this.question = undefined;
    question?.abort();
  }
}

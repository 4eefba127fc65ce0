import { watch } from 'vue';
import { begunStages } from '@/ext-framework/contract/job-stages';
import { BaseProcessManager } from '@/ext-framework/processing/process-manager/process-manager';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { userKeyOf } from './flame-alarm';
import { FlamePhotos } from './flame-photos';

type FlamesExt = Pick<
  SabloMaxDevice,
  | 'apis'
  | 'appContext'
  | 'deviceErrorManager'
  | 'deviceInfo'
  | 'fileHelper'
  | 'logError'
  | 'logInfo'
  | 'logger'
  | 'processManager'
  | 'storage'
>;

/** Takes the user's answers to flame alarms, and the photos of the flames. */
export class Flames {
  readonly photos: FlamePhotos;
  /** Counts all flames that were reported here, also while nobody knows how many the machine has reported. */
  reports = 0;
  private count?: number;

  constructor(private readonly ext: FlamesExt) {
    this.photos = new FlamePhotos(ext);
    watch(
      () => ext.deviceErrorManager.hasFlame,
      () => this.store(),
      { flush: 'sync' },
    );
  }

  /** How many flames the machine has reported; infinite while nobody knows. */
  get told(): number {
    return this.count ?? Number.POSITIVE_INFINITY;
  }
  set told(count: number) {
    this.count = count;
    // By then the alarm of a new flame is on the screen.
    queueMicrotask(() => this.store());
  }

  /** Waits for the user's answer: if the app ends before that, the next start shows the flame again. */
  private store(): void {
    const { ext, told } = this;
    const isAnswered = !ext.deviceErrorManager.hasFlame;
    if (isAnswered && Number.isFinite(told)) ext.storage.set(userKeyOf('flamesTold', ext), told);
  }

  /**
   * To be called before the machine is asked for its stored alarms, as the app soon marks missed jobs as ended. Of the
   * flames while the app was closed, only one in a job of this phone is news: somebody else has dealt with the others.
   */
  async recall(): Promise<void> {
    if (this.count !== undefined) return;
    const { ext, told } = this;
    const jobs = await BaseProcessManager.getTaskStore()
      .getAll()
      .catch(() => undefined);
    const { snCode, taskId } = ext.deviceInfo;
    // The machine's button may also have begun a job since. If nobody can tell, the flame is shown.
    const isAtJob =
      jobs?.some(
        (job) => job.snCode === snCode && (begunStages.includes(job.stage) || job.taskId === taskId),
      ) ?? true;
    this.count ??= isAtJob ? ext.storage.get(userKeyOf('flamesTold', ext), told) : told;
  }

  /** The user has dealt with the alarm. */
  confirmAfterFlame(): void {
    this.endAlarm('confirmAfterFlame');
  }
  continueProcessingAfterFlame(): void {
    this.endAlarm('continueProcessingAfterFlame');
  }
  /** The alarm and the machine's notice go only after the cancel, as until then the job burns on. */
  async cancelProcessingAfterFlame(): Promise<void> {
    await this.ext.processManager.cancelProcessing();
    this.endAlarm('cancelProcessingAfterFlame');
  }

  private endAlarm(answer: string): void {
    const { ext } = this;
    try {
      ext.deviceErrorManager.confirmFlame();
    } catch (error) {
      ext.logError(`${answer} confirmFlame error`, error);
    }
    this.sendFlameClear();
  }

  /** Removes the notice on the machine's own screen. */
  sendFlameClear(): void {
    const { ext } = this;
    ext.apis!.displayControl!({ data: { action: 'flameClear' } }).catch((error) =>
      ext.logError('sendFlameClear error', error),
    );
  }
}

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

/** How the user answers an alarm, and what the machine's camera has seen of the flame. */
export class Flames {
  readonly photos: FlamePhotos;
  /** All that were taken in, also while nobody knows how many the machine has told of. */
  reports = 0;
  private count?: number;

  constructor(private readonly ext: FlamesExt) {
    this.photos = new FlamePhotos(ext);
  }

  /** How many the machine has told of. */
  get told(): number {
    return this.count ?? Number.POSITIVE_INFINITY;
  }
  set told(count: number) {
    this.count = count;
    if (Number.isFinite(count)) this.ext.storage.set(userKeyOf('flamesTold', this.ext), count);
  }

  /**
   * Belongs ahead of the question for those that the machine keeps: what has ended unseen is soon noted. Of what came while
   * the app was closed only a flame in a job of this phone is news: somebody else has long seen to the others.
   */
  async recall(): Promise<void> {
    if (this.count !== undefined) return;
    const { ext, told } = this;
    const jobs = await BaseProcessManager.getTaskStore()
      .getAll()
      .catch(() => undefined);
    const { snCode, taskId } = ext.deviceInfo;
    // By the machine's button one may also have begun since. Where nobody can tell, a flame is told rather than kept back.
    const isAtJob =
      jobs?.some(
        (job) => job.snCode === snCode && (begunStages.includes(job.stage) || job.taskId === taskId),
      ) ?? true;
    this.count ??= isAtJob ? ext.storage.get(userKeyOf('flamesTold', ext), told) : told;
  }

  /** The user has seen to the alarm. */
  confirmAfterFlame(): void {
    this.endAlarm('confirmAfterFlame');
  }
  continueProcessingAfterFlame(): void {
    this.endAlarm('continueProcessingAfterFlame');
  }
  /** While the job burns on, alarm and notice stay. */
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

  /** The machine takes its own notice away. */
  sendFlameClear(): void {
    const { ext } = this;
    ext.apis!.displayControl!({ data: { action: 'flameClear' } }).catch((error) =>
      ext.logError('sendFlameClear error', error),
    );
  }
}

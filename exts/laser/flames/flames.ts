import type { SabloMaxDevice } from '../device/sablo-max-device';
import { FlamePhotos } from './flame-photos';

type FlamesExt = Pick<
  SabloMaxDevice,
  | 'apis'
  | 'appContext'
  | 'deviceErrorManager'
  | 'fileHelper'
  | 'logError'
  | 'logInfo'
  | 'logger'
  | 'processManager'
>;

/** How the user answers an alarm, and what the machine's camera has seen of the flame. */
export class Flames {
  readonly photos: FlamePhotos;
  /** How many the machine has told of. Those that it keeps from before the first connection are no news. */
  told = Number.POSITIVE_INFINITY;

  constructor(private readonly ext: FlamesExt) {
    this.photos = new FlamePhotos(ext);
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

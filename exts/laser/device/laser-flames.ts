import { isFlammable } from '../series/flammability';
import { FlamePhotos } from './flame-photos';
import { LaserTools } from './laser-tools';

/** What a laser does about flames, and how the user answers its alarm. */
export abstract class LaserFlames extends LaserTools {
  private readonly flamePhotos = new FlamePhotos(this);

  override checkIsFlammability(): boolean {
    return isFlammable(this.programs.design?.elementsData ?? []);
  }
  override checkIsFlameAlarmOpen(): boolean {
    return Boolean(this.deviceInfo.flameAlarm);
  }

  uploadFlames(): Promise<void> {
    return this.flamePhotos.upload();
  }
  /** Stores a picture where everybody may read it, and answers its address. */
  async uploadImgPublic({ file, imgPath }: { file?: Blob; imgPath?: string }): Promise<string> {
    return this.flamePhotos.store(imgPath ? await this.pictureAt(imgPath) : file!);
  }
  private async pictureAt(path: string): Promise<File> {
    return new File([await this.fileHelper.readBlob(path)], path, { type: 'image/png' });
  }

  // The user has seen to the alarm.

  confirmAfterFlame(): void {
    this.endFlameAlarm('confirmAfterFlame');
  }
  continueProcessingAfterFlame(): void {
    this.endFlameAlarm('continueProcessingAfterFlame');
  }
  /** While the job burns on, alarm and notice stay. */
  async cancelProcessingAfterFlame(): Promise<void> {
    await this.processManager!.cancelProcessing();
    this.endFlameAlarm('cancelProcessingAfterFlame');
  }

  private endFlameAlarm(answer: string): void {
    try {
      this.deviceErrorManager.confirmFlame();
    } catch (error) {
      this.logError(`${answer} confirmFlame error`, error);
    }
    this.sendFlameClear();
  }
  /** The machine takes its own notice away. */
  sendFlameClear(): void {
    this.apis!.displayControl!({ data: { action: 'flameClear' } }).catch((error) =>
      this.logError('sendFlameClear error', error),
    );
  }
}

/*
 * Brings flame photos from the machine into cloud storage and reports the result to analytics. An
 * upload fetches the file, stores it and only then asks the machine to reset its fire record.
 * Pictures from elsewhere share the same storing step, which logs a failure and throws it on: an
 * upload turns it into an event without an address, while other callers have to handle it.
 */
import { failureRecord } from '@/common/failure-text';
import { trackEvent } from '@/ext-framework/core/log/track-event';
import { timeHexId } from '../device/laser-texts';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { storeFile } from '../device/store-file';
import { flamePhotos } from '../installation';

const EVENT = { type: 'SC' };

type PhotosExt = Pick<
  SabloMaxDevice,
  'apis' | 'appContext' | 'fileHelper' | 'logError' | 'logInfo' | 'logger'
>;

/** Stores what the machine's camera has recorded of a flame, and tells analytics where. */
export class FlamePhotos {
  /**
   * Each reported flame calls for an upload, so one that comes during a running upload is skipped,
   * without an event.
   */
  private isUploading = false;

  constructor(private readonly ext: PhotosExt) {}

  /** Never fails. Old firmware doesn't hand its photos over. */
  async upload(): Promise<void> {
    const { ext } = this;
    ext.logInfo('上传火焰图片');
    if (this.isUploading || !ext.apis?.downLoadFlamePicture) return;
    this.isUploading = true;
    try {
      const msg = await this.store(await this.fetch());
      trackEvent('getMechineFire', { msg, ...EVENT });
      // Comes after storing, so that a failed upload doesn't reset the record. Nobody waits for
      // the answer.
      ext.apis.resetFireRecord!().catch((error) => ext.logError('resetFireRecord', error));
    } catch (error) {
      ext.logError('uploadFlames 火焰记录上传失败，降级为无图埋点', error);
      trackEvent('getMechineFire', { msg: `upload_failed: ${failureRecord(error)}`, ...EVENT });
    } finally {
      this.isUploading = false;
    }
  }

  private async fetch(): Promise<File> {
    const { getFlamePicture, downLoadFlamePicture } = this.ext.apis!;
    // The machine names the file first, and the download asks for it by that name.
    const { filename } = await getFlamePicture!<{ filename: string }>();
    const content = await downLoadFlamePicture!<Blob>({ params: { filename } });
    return new File([content], filename, { type: 'application/gzip' });
  }

  /** Puts a picture where everybody may read it, and answers its address. */
  async storePublicly({ file, imgPath }: { file?: Blob; imgPath?: string }): Promise<string> {
    // A path wins over a file if both are given.
    return this.store(imgPath ? await this.pictureAt(imgPath) : file!);
  }

  private async pictureAt(path: string): Promise<File> {
    return new File([await this.ext.fileHelper.readBlob(path)], path, { type: 'image/png' });
  }

  private async store(file: Blob): Promise<string> {
    const { ext } = this;
    // Without a signed-in user, the folder is called `uid`.
    const path = `vyx/public/${ext.appContext.userInfo?.uid ?? 'uid'}/${timeHexId()}`;
    try {
      return await storeFile(ext, file, { ...flamePhotos, path });
    } catch (error) {
      ext.logError('上传图片失败', error);
      throw error;
    }
  }
}

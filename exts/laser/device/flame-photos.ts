/*
 * Fetches a flame recording from the machine, stores it and reports the resulting address as an
 * analytics event. A failure in fetching or storing is logged and reported under the same event
 * name, with the failure text in place of the address.
 */
import { failureRecord } from '@/common/failure-text';
import { trackEvent } from '@/ext-framework/core/log/track-event';
import { flamePhotos } from '../installation';
import type { LaserState } from './laser-state';
import { timeHexId } from './laser-texts';
import { storeFile } from './store-file';

const EVENT = { type: 'SC' };

/** Stores what the machine's camera has recorded of a flame, and tells analytics where. */
export class FlamePhotos {
  private isUploading = false;

  constructor(private readonly ext: LaserState) {}

  /** Never fails. Old firmware keeps its photos to itself. */
  async upload(): Promise<void> {
    const { ext } = this;
    ext.logInfo('上传火焰图片');
    // No await lies between this check and setting the flag, so a second call during an upload
    // returns without a second event.
    if (this.isUploading || !ext.apis?.downLoadFlamePicture) return;
    this.isUploading = true;
    try {
      const msg = await this.store(await this.fetch());
      trackEvent('getMechineFire', { msg, ...EVENT });
      // Requested only after storing has succeeded. It is not awaited, so it needs its own catch:
      // the outer one would miss its rejection.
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
    const { filename } = await getFlamePicture!<{ filename: string }>();
    const content = await downLoadFlamePicture!<Blob>({ params: { filename } });
    return new File([content], filename, { type: 'application/gzip' });
  }

  /** Answers the public address. */
  async store(file: Blob): Promise<string> {
    const { ext } = this;
    const path = `vyx/public/${ext.appContext.userInfo?.uid ?? 'uid'}/${timeHexId()}`;
    try {
      // Without await, a rejection would skip the catch below and go unlogged here.
      return await storeFile(ext, file, { ...flamePhotos, path });
    } catch (error) {
      ext.logError('上传图片失败', error);
      throw error;
    }
  }
}

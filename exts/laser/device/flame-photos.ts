import { StoreUploader } from '@/common/cloud-upload/store-uploader';
import { trackEvent } from '@/ext-framework/core/log/track-event';
import { timeHexId } from '@/ext-framework/core/util/laser-texts';
import { flamePhotos } from '../settings';
import type { SabloMaxDevice } from './sablo-max-device';

const EVENT = { type: 'SC' };

/** Stores what the machine's camera has recorded of a flame, and tells analytics where. */
export class FlamePhotos {
  private isUploading = false;

  constructor(private readonly ext: SabloMaxDevice) {}

  /** Never fails. Old firmware keeps its photos to itself. */
  async upload(): Promise<void> {
    const { ext } = this;
    ext.logInfo('上传火焰图片');
    if (this.isUploading || !ext.apis?.downLoadFlamePicture) return;
    this.isUploading = true;
    try {
      const msg = await this.store(await this.fetch());
      trackEvent('getMechineFire', { msg, ...EVENT });
      ext.apis.resetFireRecord!().catch((error) => ext.logError('resetFireRecord', error));
    } catch (error) {
      ext.logError('uploadFlames 火焰记录上传失败，降级为无图埋点', error);
      const reason = error instanceof Error ? error.message : JSON.stringify(error);
      trackEvent('getMechineFire', { msg: `upload_failed: ${reason}`, ...EVENT });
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
  store(file: Blob): Promise<string> {
    const { scene, appKey } = flamePhotos;
    const { logger, appContext } = this.ext;
    const { utils, userInfo } = appContext;
    const uploader = new StoreUploader(utils.getVYXStorage(), {
      addresses: utils.objectStores,
      checksSize: true,
      givesReadAddress: true,
      logger,
    });
    const path = `vyx/public/${userInfo?.uid ?? 'uid'}/${timeHexId()}`;
    return new Promise((resolve, reject) => {
      const onError = (error: unknown) => {
        this.ext.logError('上传图片失败', error);
        reject(error);
      };
      void uploader.uploadWithAppKey(scene, file, path, appKey, {
        callback: { onSuccess: resolve, onError },
      });
    });
  }
}

import { withTimeout } from '@/common/timing';
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import { abortOnDisconnect } from '@/ext-framework/core/base/abort-on-disconnect';
import type { DownloadedFirmware } from '@/ext-framework/firmware/accessory-hooks';
import { FirmwareService, type OnShare } from '@/ext-framework/firmware/firmware-service';
import { standardWay } from '@/ext-framework/firmware/update-ways';
import type { UpgradeProgress } from '../cloud-reports/cloud-frames';
import type { Ew550Ext } from './ew550-ext';

/** The press fetches and installs its firmware by itself: the update of the app's dialog starts and follows it. */
export class Ew550Firmware extends FirmwareService {
  declare readonly ext: Ew550Ext;
  override way = { ...standardWay, settleMs: 0, download: { from: 0, span: 0, most: 0 } };

  /** Nothing comes to the phone. */
  override async download(): Promise<DownloadedFirmware[]> {
    return (this.upgradeSource?.files ?? []).map((file) => ({ ...file, blob: new Blob() }));
  }

  override async upload({ onProgress }: { onProgress: OnShare }): Promise<true> {
    const { ext, way } = this;
    const link = abortOnDisconnect(ext);
    let follow: (message: ExtMessage) => void = () => undefined;
    const installed = new Promise<true>((resolve, reject) => {
      link.signal.addEventListener('abort', () => reject(new Error('the press was lost during its update')));
      follow = ({ eventType, payload }) => {
        if (eventType !== 'ext:update:firmware') return;
        const { status, progress } = payload as { status: UpgradeProgress['status']; progress: number };
        onProgress(progress / 100);
        if (status === 'success') resolve(true);
        if (status === 'fail') reject(new Error('the press has not installed its firmware'));
      };
    });
    ext.on('EXTENSION_MESSAGE', follow);
    try {
      await Promise.race([ext.updateFirmware(this.upgradeSource ?? undefined), installed]);
      return await withTimeout(installed, way.limitMs);
    } finally {
      ext.off('EXTENSION_MESSAGE', follow);
      link.dispose();
    }
  }

  /** It has told the end of the update. */
  override async checkFirmwareVersion(): Promise<boolean> {
    return this.ext.deviceInfo.version === this.upgradeSource?.latestVersion;
  }
}

import { watch } from 'vue';
import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import type { DownloadedFirmware } from '@/ext-framework/firmware/accessory-hooks';
import { FirmwareService, type OnShare } from '@/ext-framework/firmware/firmware-service';
import { standardWay } from '@/ext-framework/firmware/update-ways';
import { UnansweredError } from '@/ext-framework/processing/delivery/job-requests';
import type { UpgradeProgress } from '../cloud-reports/cloud-frames';
import type { Ew550Ext } from './ew550-ext';

/** So long a press may be away during its update: it restarts. */
const AWAY_MS = 120_000;

const isInstalling = ({ deviceInfo }: Ew550Ext) =>
  deviceInfo.connected !== false && ['P_UPGRADE', 'P_BOOT'].includes(deviceInfo.status?.workStatus ?? '');

/** The press fetches and installs its firmware by itself: the update of the app's dialog starts and follows it. */
export class Ew550Firmware extends FirmwareService {
  declare readonly ext: Ew550Ext;
  override way = { ...standardWay, settleMs: 0, download: { from: 0, span: 0, most: 0 } };

  /** Nothing comes to the phone. */
  override async download(): Promise<DownloadedFirmware[]> {
    return (this.upgradeSource?.files ?? []).map((file) => ({ ...file, blob: new Blob() }));
  }

  /**
   * A lost link decides nothing: the press goes on without the phone, and tells its version once it is back. A sleep of
   * the phone doesn't count.
   */
  override async upload({ onProgress }: { onProgress: OnShare }): Promise<true> {
    const { ext, way } = this;
    const ends: (() => void)[] = [];
    let waitForPress = () => {};
    const installed = new Promise<true>((resolve, reject) => {
      const limit = measureAwake(way.limitMs, () => reject(new Error('the press does not end its update')));
      let absence: AwakeTime | undefined;
      waitForPress = () => {
        absence?.end();
        absence = measureAwake(AWAY_MS, () => {
          if (!isInstalling(ext)) reject(new Error('the press was lost during its update'));
        });
      };
      const follow = ({ eventType, payload }: ExtMessage) => {
        if (eventType !== 'ext:update:firmware') return;
        const { status, progress } = payload as { status: UpgradeProgress['status']; progress: number };
        absence?.end();
        onProgress(progress / 100);
        if (status === 'success') resolve(true);
        if (status === 'fail') reject(new Error('the press has not installed its firmware'));
      };
      ext.on('EXTENSION_MESSAGE', follow);
      const stopWatching = watch(
        () => ext.deviceInfo.connected === false,
        (isLost) => isLost && waitForPress(),
        { flush: 'sync' },
      );
      ends.push(
        limit.end,
        () => absence?.end(),
        () => ext.off('EXTENSION_MESSAGE', follow),
        stopWatching,
      );
    });
    const ordered = ext.updateFirmware(this.upgradeSource ?? undefined).catch((error) => {
      if (!(error instanceof UnansweredError)) throw error;
      waitForPress();
    });
    try {
      await Promise.race([ordered, installed]);
      return await installed;
    } finally {
      for (const end of ends) end();
    }
  }

  /** It has told the end of the update. */
  override async checkFirmwareVersion(): Promise<boolean> {
    return this.ext.deviceInfo.version === this.upgradeSource?.latestVersion;
  }
}

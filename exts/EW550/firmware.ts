import { watch } from 'vue';
import { type AwakeTime, measureAwake } from '@/common/sleep-watch';
import { askTwice, singleFlight } from '@/common/timing';
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { orderFailure, UnansweredError } from '@/ext-framework/core/errors/order-failures';
import type { DownloadedFirmware } from '@/ext-framework/firmware/accessory-hooks';
import { FirmwareService, type OnShare } from '@/ext-framework/firmware/firmware-service';
import { isInstalled } from '@/ext-framework/firmware/installed-version';
import { standardWay, type UpdateWay } from '@/ext-framework/firmware/update-ways';
import type { CloudStatus, UpgradeProgress } from '../cloud-reports/cloud-frames';
import type { Ew550Ext } from './ew550-ext';

/** How long a press may be disconnected during its update, as it restarts. */
const AWAY_MS = 120_000;
/** How long it takes from the first report after a restart until the cloud has all the others. */
const ALL_TOLD_MS = 5000;

const isInstalling = ({ deviceInfo }: Ew550Ext) =>
  deviceInfo.connected !== false && ['P_UPGRADE', 'P_BOOT'].includes(deviceInfo.status?.workStatus ?? '');

/** The press fetches and installs its firmware by itself. The app's dialog only starts the update and follows it. */
export class Ew550Firmware extends FirmwareService {
  declare readonly ext: Ew550Ext;
  override way: UpdateWay = {
    ...standardWay,
    settleMs: 0,
    needsLan: false,
    download: { from: 0, span: 0, most: 0 },
    isInstalling(ext) {
      const { workStatus, upgrade } = (ext as Ew550Ext).deviceInfo.status ?? {};
      // A press with several parts to renew may report a success for each. After a failure the user may try again.
      return workStatus === 'P_UPGRADE' && upgrade?.status !== 'fail';
    },
  };

  private lastUpgrade?: UpgradeProgress;

  /** Tells the press to fetch a package. */
  async order(update?: Pick<FirmwareCheckResult, 'files' | 'latestVersion'>): Promise<void> {
    const { ext } = this;
    const { url, id = this.mainFirmware } = update?.files?.[0] ?? {};
    if (!update || !url) throw new Error('[EW550 Ext] updateFirmware failed: missing firmware url');
    // The update may have been found for another machine, which was the current one before.
    if (id !== this.mainFirmware)
      throw new Error(`[EW550 Ext] updateFirmware failed: ${id} is not for a press`);
    const running = ext.pendingFirmwareTargetVersion;
    // The end of an earlier update, whose connection was lost, would pass for the end of this one.
    const lost = isInstalling(ext) ? undefined : this.lastUpgrade;
    if (lost) this.lastUpgrade = undefined;
    ext.pendingFirmwareTargetVersion = update.latestVersion || null;
    try {
      await ext.apis!.updateFirmware!({ data: { url } });
    } catch (error) {
      const failure = orderFailure(error);
      // Another update may be running, which installs its own version.
      if (!(failure instanceof UnansweredError)) {
        ext.pendingFirmwareTargetVersion = running;
        this.lastUpgrade ??= lost;
      }
      throw failure;
    }
  }

  /** A press that becomes idle has not reported how the update ended. */
  noteProgress({ upgrade }: CloudStatus): void {
    if (upgrade && upgrade.status !== 'idle') this.lastUpgrade = upgrade;
  }

  /** For an update that was only just ordered when the link was lost: its start was missed, so its end would be, too. */
  noteLostLink(): void {
    if (!this.ext.pendingFirmwareTargetVersion || this.lastUpgrade?.status === 'running') return;
    this.lastUpgrade = { status: 'running', progressPercent: 0, totalCount: 1, currentCount: 1 };
  }

  /** A press that loses its power or the phone during an update doesn't report afterwards how that ended. */
  endLostUpdate(isAllTold = false): void {
    const { ext, lastUpgrade } = this;
    const { workStatus } = ext.deviceInfo.status ?? {};
    if (!workStatus || workStatus === 'P_UPGRADE' || workStatus === 'P_BOOT') return;
    const isDone = this.runs(ext.pendingFirmwareTargetVersion);
    // The update may have begun and ended while the app was not connected.
    if (!isDone && lastUpgrade?.status !== 'running') return;
    if (!isDone && !isAllTold) return void this.endWhenAllIsTold();
    const { progressPercent = 100, totalCount = 1, currentCount = 1 } = lastUpgrade ?? {};
    const upgrade = {
      status: isDone ? 'success' : 'fail',
      progressPercent: isDone ? 100 : progressPercent,
      totalCount,
      currentCount,
    } as const;
    ext.handleOtaUpgrade({ upgrade });
  }

  /** The cloud may still name the old version for a moment, so this waits until it has all reports. */
  private readonly endWhenAllIsTold = singleFlight(async () => {
    const { ext, clock, logger } = this;
    await clock.sleep(ALL_TOLD_MS);
    await askTwice(async () => ext.apis?.getAllDeviceInfo?.()).catch((error) =>
      logger.error('fm:no version after a lost update', error),
    );
    // If the link is lost again, the next connection ends the update.
    if (ext.connected) this.endLostUpdate(true);
  });

  /** The phone downloads nothing, as the press fetches the package itself. */
  override async download(): Promise<DownloadedFirmware[]> {
    return (this.upgradeSource?.files ?? []).map((file) => ({ ...file, blob: new Blob() }));
  }

  /**
   * A lost link doesn't fail the update: the press goes on without the phone, and reports its version when it is back. Time
   * in which the phone sleeps doesn't count.
   */
  override async upload({ onProgress }: { onProgress: OnShare }): Promise<true> {
    const { ext, way } = this;
    const ends: (() => void)[] = [];
    let waitForPress = () => {};
    const installed = new Promise<true>((resolve, reject) => {
      const startLimit = () =>
        measureAwake(way.limitMs, () => reject(new Error('the press does not end its update')));
      let limit = startLimit();
      let furthest = 0;
      let absence: AwakeTime | undefined;
      waitForPress = () => {
        absence?.end();
        absence = measureAwake(AWAY_MS, () => {
          if (!isInstalling(ext)) reject(new Error('the press was lost during its update'));
        });
      };
      const follow = ({ eventType, payload }: ExtMessage) => {
        if (eventType !== 'ext:update:firmware') return;
        const { status, progress, currentCount } = payload as Omit<UpgradeProgress, 'progressPercent'> & {
          progress: number;
        };
        absence?.end();
        // The press fetches the package over a Wi-Fi that may be slow. One that starts again and again makes no progress.
        const reached = 100 * (currentCount || 1) + progress;
        if (reached > furthest) {
          limit.end();
          limit = startLimit();
          furthest = reached;
        }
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
        () => limit.end(),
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

  /** The press has already reported the end of the update. */
  override async checkFirmwareVersion(): Promise<boolean> {
    return this.runs(this.upgradeSource?.latestVersion);
  }

  /** The press may report its version in full, while the package names it in short. */
  private runs(target?: string | null): boolean {
    const { version } = this.ext.deviceInfo;
    return !!version && !!target && isInstalled(version, target);
  }
}

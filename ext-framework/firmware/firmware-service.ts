import { isOtherMachine } from '@/common/ids';
import { hearWhatWaits, measureAwake } from '@/common/sleep-watch';
import { sleep } from '@/common/timing';
import type { DeviceInfo } from '../contract/device-info';
import type { FirmwareFile } from '../contract/firmware';
import { CommonError, raiseCommonError } from '../core/checks/common-error';
import type { DownloadedFirmware } from './accessory-hooks';
import { withSomethingChecked } from './check-result';
import { isAccessoryFirmware } from './content-ids';
import { type DownloadGuardOptions, downloadFirmware } from './download';
import { FirmwareChecks } from './firmware-checks';
import { sumFileSize } from './firmware-query';
import { FirmwareVerifyDataMissingError, isInstalled, isVerifyDataMissing } from './installed-version';
import { uploadToMachine } from './machine-upload';
import { normalizeFirmwareVersion } from './package-versions';
import { UpdateLock } from './update-lock';
import { UpdateRun, type UpdateStatus } from './update-run';
import { standardWay, type UpdateWay } from './update-ways';

const PLAIN_DOWNLOAD_MS = 600_000;
/** A machine needs a moment after each file. */
const FILE_PAUSE_MS = 20_000;
/** How long a machine may be disconnected while it restarts. */
const RESTART_MS = 120_000;

/** From 0 to 1, of the whole update. */
export type OnShare = (share: number) => void;

/** `firmware` of every extension. Models derive from it and replace single steps. */
export class FirmwareService extends FirmwareChecks {
  /** Limits of each file's download; absent: ten minutes without progress. */
  downloadGuardOptions?: DownloadGuardOptions;
  /** If false, a file that is not the published one is only logged. */
  rejectOnMd5Mismatch = true;
  /** How machines of this model are updated. */
  way: UpdateWay = standardWay;
  readonly lock = new UpdateLock(this.ext.turns);
  readonly run: UpdateRun = new UpdateRun(this);
  /** The machine has not answered the order to install its new firmware. */
  isBurnAckMissing = false;
  /** The version that the machine reported at the end of the last update. */
  installedVersion?: string;
  /** The version that the machine had reported to the cloud before the update. */
  private listedBefore?: Promise<string | undefined>;
  /** Waits between the steps. Tests replace it. */
  clock = { sleep };

  /** Tells the host and the native screens how the update goes. */
  publishStatus(fmUpdateStatus: UpdateStatus): void {
    this.ext.updateDeviceInfo({ fmUpdateStatus });
  }

  // From the package service.

  async download({
    onProgress,
    signal,
  }: {
    onProgress: OnShare;
    signal?: AbortSignal;
  }): Promise<DownloadedFirmware[]> {
    const downloaded: DownloadedFirmware[] = [];
    let offset = 0;
    try {
      for (const file of this.chosenFiles) {
        if (signal?.aborted) throw new DOMException('Firmware download aborted', 'AbortError');
        const blob = await this.downloadViaWifi(
          file.url,
          file.md5,
          offset,
          onProgress,
          signal,
          file.fileSize,
        );
        downloaded.push({ ...file, blob });
        offset += file.fileSize || 0;
      }
    } catch (error) {
      throw new Error(String(error), { cause: error });
    }
    return downloaded;
  }

  downloadViaWifi(
    url: string,
    md5: string,
    offset: number,
    onProgress: OnShare,
    outerSignal?: AbortSignal,
    fileSize?: number,
  ): Promise<Blob> {
    const plain = { stallMs: PLAIN_DOWNLOAD_MS };
    const total = this.upgradeSource?.totalSize ?? 0;
    return downloadFirmware(
      { url, md5, fileSize },
      {
        guard: { outerSignal, ...(this.downloadGuardOptions ?? plain) },
        onProgress: (loaded) => onProgress((offset + loaded) / total),
        onWrongDigest: (error) => {
          this.logger.error('firmware download md5 not match', error.message);
          if (this.rejectOnMd5Mismatch) throw error;
        },
      },
    );
  }

  private get chosenFiles(): FirmwareFile[] {
    const files = this.upgradeSource?.files;
    return Array.isArray(files) ? files.filter(({ checked }) => checked) : [];
  }

  /** Only accessories are updated, so the machine keeps its version. */
  get isForAccessories(): boolean {
    const { mainFirmware, upgradeSource } = this;
    const { files = [] } = upgradeSource ? withSomethingChecked(upgradeSource, mainFirmware) : {};
    const chosen = files.filter(({ checked }) => checked);
    return chosen.length > 0 && chosen.every(({ id }) => id !== mainFirmware && isAccessoryFirmware(id));
  }

  // To the machine.

  upload(update: { files: readonly DownloadedFirmware[]; onProgress: OnShare }): Promise<true> {
    return this.uploadAllFirmware(update);
  }

  async uploadAllFirmware({
    files,
    onProgress,
  }: {
    files: readonly DownloadedFirmware[];
    onProgress: OnShare;
  }): Promise<true> {
    const total = sumFileSize(this.chosenFiles);
    let offset = 0;
    this.logger.info('fm:upload start', files.length, total, this.mainFirmware);
    for (const file of files) {
      const isMain = file.id === this.mainFirmware;
      this.logger.info('fm:upload channel', isMain ? 'main' : 'accessory', file.id);
      if (isMain) await this.uploadMainFirmware(file, offset, total, onProgress);
      else if ((await this.uploadAccessoryFirmware(file, offset, total, onProgress)) === false) {
        throw new Error(`accessory firmware upgrade failed: ${file.id}`);
      }
      await this.clock.sleep(FILE_PAUSE_MS);
      offset += file.fileSize || 0;
    }
    return true;
  }

  async uploadMainFirmware(
    file: DownloadedFirmware,
    offset: number,
    total: number,
    onProgress: OnShare,
  ): Promise<void> {
    const { ext, logger } = this;
    let isInstalling = false;
    const follow = () => {
      isInstalling ||= this.run.isToldToInstall;
    };
    ext.on('UPDATE_DEVICE_INFO', follow);
    try {
      await this.assertNoJob();
      logger.info('fm:handshake', file.name, file.fileSize);
      await ext.apis!.updateFirmwareHandshake!();
      const onSent = (sent: number) => onProgress((offset + sent) / total);
      this.isBurnAckMissing = !(await uploadToMachine(ext, file.blob, onSent));
    } catch (error) {
      logger.error('fm:uploadMainFirmware=> failed', error);
      if (await this.isInstalledByOthers(() => isInstalling)) return;
      throw error;
    } finally {
      ext.off('UPDATE_DEVICE_INFO', follow);
    }
    await this.assertNoJob();
    await this.burn();
    // Files for accessories are sent through the machine, so its restart has to be over first.
    if (offset + file.fileSize < total) await this.run.untilInstalled();
  }

  /**
   * For a failed upload: another phone may have updated the machine at the same time, and then it runs the new firmware all
   * the same. While the machine installs or restarts, it doesn't answer.
   */
  private async isInstalledByOthers(hasToldSo: () => boolean): Promise<boolean> {
    const { clock, ext, logger, run, way } = this;
    const time = measureAwake(way.limitMs);
    let isInstalling = false;
    // For a disconnected machine its last report counts.
    const isLost = () => ext.deviceInfo.connected === false;
    const wasInstalling = () => isInstalling || hasToldSo();
    try {
      for (;;) {
        try {
          if (await this.checkFirmwareVersion()) return true;
          isInstalling = (await run.isInstalling()) || (isLost() && wasInstalling());
          if (!isInstalling) return false;
        } catch (error) {
          logger.error('fm:no version after a failed upload', error);
          // A machine that was disconnected without reporting an installation has lost its power or its connection.
          if (isVerifyDataMissing(error) || (isLost() && !wasInstalling())) return false;
        }
        if (time.elapsed >= (wasInstalling() ? way.limitMs : RESTART_MS)) return false;
        await clock.sleep(way.pauseMs);
      }
    } finally {
      time.end();
    }
  }

  /** A job may have begun since the update was started, and the restart must not end it. */
  protected async assertNoJob(): Promise<void> {
    // If the phone has slept during the transfer, reports may still wait to be read.
    await hearWhatWaits();
    const { isInUse, hasUntoldJob } = this.ext;
    if (isInUse || hasUntoldJob) raiseCommonError(CommonError.BUSY);
  }

  /** The machine may restart before it answers. Then its version shows whether it has installed the file. */
  private async burn(): Promise<void> {
    const { ext, logger } = this;
    if (!ext.useNewProtocol) {
      logger.info('fm:burn 旧协议随上传触发');
      return;
    }
    const order = ext.apis?.updateFirmwareBurn;
    if (!order) {
      logger.error('fm:burn 接口缺失');
      return;
    }
    try {
      logger.info('fm:burn', await order());
    } catch (error) {
      this.isBurnAckMissing = true;
      logger.error('fm:burn 无应答，转版本比对定成败', error);
    }
  }

  // To accessories.

  async uploadAccessoryFirmware(
    file: DownloadedFirmware,
    offset: number,
    total: number,
    onProgress: OnShare,
  ): Promise<boolean | undefined> {
    const { accessories } = this.ext;
    if (accessories) return accessories.firmwareHooks.upload(file, offset, total, onProgress);
    this.logger.error('fm:accessories service not installed', file.id, file.name);
    return undefined;
  }

  feedAccessoryUpgradeProgress(report: unknown): void {
    this.ext.accessories?.firmwareHooks.feedProgress(report);
  }

  feedAccessoryMessageReport(): void {
    this.ext.accessories?.firmwareHooks.feedAccessoryMessageReport();
  }

  // Afterwards.

  async getCurrentFirmwareVersion(): Promise<string | undefined> {
    const { ext, logger } = this;
    if (!ext.useNewProtocol) return ext.apis?.version?.<string>();
    const { connectIdentity, ip, snCode } = ext.deviceInfo;
    const info = (await ext.appContext.getDeviceInfo(connectIdentity || ip || '')) as DeviceInfo | undefined;
    logger.info('fm:current version', info?.version, info?.snCode);
    // All machines that are connected by cable have the same address.
    return isOtherMachine(snCode, info?.snCode) ? undefined : info?.version;
  }

  /** Throws while the machine doesn't answer. */
  async checkFirmwareVersion(): Promise<boolean> {
    const { ext, logger, mainFirmware, upgradeSource } = this;
    // Without the accessory service, accessories have got nothing.
    if (this.isForAccessories) return Boolean(ext.accessories);
    const version = await this.getCurrentFirmwareVersion();
    if (!normalizeFirmwareVersion(version)) {
      throw new Error('firmware verify skipped: device version not ready');
    }
    const target = upgradeSource?.versionMap?.[mainFirmware] || upgradeSource?.latestVersion;
    if (!target) {
      throw new FirmwareVerifyDataMissingError('firmware verify skipped: target version not ready');
    }
    const isNew = isInstalled(version!, target);
    if (isNew) this.installedVersion = version;
    logger.info('fm:checkFirmwareVersion', { version, target, isNew });
    return isNew;
  }

  /** To be called before the upload. */
  noteListedVersion(): void {
    this.listedBefore = this.readListedVersion();
  }

  private async readListedVersion(): Promise<string | undefined> {
    const { appContext, deviceInfo } = this.ext;
    return deviceInfo.snCode && appContext.getListedVersion(deviceInfo.snCode);
  }

  /**
   * New firmware may require a press on the machine's button, and doesn't answer the phone until then. So the cloud is asked
   * for the version.
   */
  async isToldByCloud(): Promise<boolean> {
    const { mainFirmware, upgradeSource } = this;
    const target = upgradeSource?.versionMap?.[mainFirmware];
    // Accessories have versions of their own, which this one doesn't show.
    if (!target || this.chosenFiles.some(({ id }) => id !== mainFirmware)) return false;
    const [before, version] = await Promise.all([this.listedBefore, this.readListedVersion()]);
    // An unchanged version says nothing about this update, even if it isn't older than the target.
    if (!version || version === before || !isInstalled(version, target)) return false;
    this.installedVersion = version;
    return true;
  }
}

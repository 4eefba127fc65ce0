import { shallowReactive } from 'vue';
import { measureAwake } from '@/common/sleep-watch';
import { abortOnDisconnect } from '../core/base/abort-on-disconnect';
import { MOVE } from '../core/runs/machine-run';
import type { DownloadedFirmware } from './accessory-hooks';
import type { FirmwareService, OnShare } from './firmware-service';
import { FirmwareFailReason, FirmwareUpdateStep } from './firmware-update';
import { isVerifyDataMissing } from './installed-version';
import { type ProgressScale, toPercent } from './update-ways';

export interface UpdateStatus {
  step: FirmwareUpdateStep;
  /** Whole percent. */
  progress: number;
  /** Where it has failed. */
  error: '' | FirmwareFailReason;
}

const { CHANGE_LOG, DOWNLOAD, UPLOAD, UPDATING, SUCCESS, FAILED } = FirmwareUpdateStep;

/**
 * How often the time limit begins again if the machine still reports an installation at its end. It must not be switched off
 * then.
 */
const MORE_ROUNDS = 2;

/**
 * The new version of a restarted machine may be read before the machine is connected again and tells whether it still
 * installs. After so many answers it counts all the same.
 */
const EARLY_ANSWERS = 6;

/** The update of one machine. Pages and native screens show the same one, whoever has started it. */
export class UpdateRun {
  readonly status: UpdateStatus = shallowReactive({ step: CHANGE_LOG, progress: 0, error: '' });

  /** Whether the machine was installing when it last answered, before it restarted or its connection was lost. */
  private wasInstalling = false;

  constructor(private readonly firmware: FirmwareService) {}

  /**
   * Throws at once while another update runs. The result resolves when this one is over, whether it has worked or not. With
   * `isUnderWay` nothing is sent, as the machine already installs what another phone, or an earlier page of this one, has
   * sent.
   */
  start({ isUnderWay = false } = {}): Promise<void> {
    const { firmware } = this;
    const giveBack = firmware.lock.take();
    firmware.isUpdatingFirmware = true;
    firmware.installedVersion = undefined;
    firmware.isBurnAckMissing = false;
    this.wasInstalling = false;
    this.show({ step: CHANGE_LOG, progress: 0, error: '' });
    return this.install(isUnderWay)
      .catch((error) => {
        firmware.logger.error('fm:update failed', error);
        const isDownload = this.status.step === DOWNLOAD;
        this.show({
          step: FAILED,
          error: isDownload ? FirmwareFailReason.DOWNLOAD : FirmwareFailReason.UPDATE,
        });
      })
      .finally(() => {
        firmware.isUpdatingFirmware = false;
        giveBack();
      });
  }

  /**
   * For an order while the machine is not connected. During an update it only restarts then: a user who was told of a
   * failure might switch it off.
   */
  tellNotConnected(): void {
    const { firmware, status } = this;
    if (firmware.isUpdatingFirmware) return;
    const error = FirmwareFailReason.DEVICE_NOT_CONNECTED;
    firmware.publishStatus({ step: FAILED, progress: status.progress, error });
  }

  /** Whether the machine has last reported an installation, also one for another phone. */
  get isToldToInstall(): boolean {
    const { ext, way } = this.firmware;
    return ext.deviceInfo.currentStatus === 'UPGRADE' || way.isInstalling?.(ext) === true;
  }

  async isInstalling(): Promise<boolean> {
    return this.isToldToInstall || this.firmware.ext.isDeviceFirmwareUpgrading();
  }

  /** The last report counts only once: the machine may have finished since, or may never come back. */
  private async mayStillInstall(): Promise<boolean> {
    const { wasInstalling } = this;
    this.wasInstalling = false;
    return wasInstalling || (this.firmware.ext.connected && (await this.isInstalling()));
  }

  private async install(isUnderWay: boolean): Promise<void> {
    const { firmware } = this;
    if (!firmware.checkResult?.shouldUpdate) await firmware.checkHasUpdate();
    if (isUnderWay) this.takeUp();
    else await this.send();
    await this.untilInstalled();
    this.finish();
    await firmware.ext.initDeviceInfo().catch((error) => firmware.logger.error('fm:initDeviceInfo', error));
  }

  private takeUp(): void {
    const { firmware } = this;
    firmware.isBurnAckMissing = true;
    firmware.noteListedVersion();
    this.show({ step: UPDATING, progress: firmware.way.upload.most });
  }

  private async send(): Promise<void> {
    const { firmware } = this;
    const { way } = firmware;
    this.show({ step: DOWNLOAD, progress: way.download.from });
    const files = await this.download();
    // A head that was moving before the update has to stop first. New moves are refused since then.
    await firmware.ext.runs.whenOver(MOVE);
    firmware.noteListedVersion();
    this.show({ step: UPLOAD, progress: way.upload.from });
    await firmware.upload({ files, onProgress: this.follow(way.upload) });
    this.show({ step: UPDATING });
  }

  /** Throws if the machine doesn't run its new firmware in the end. */
  async untilInstalled(): Promise<void> {
    const { way, clock, isBurnAckMissing } = this.firmware;
    // A machine that has not answered the order is asked at once, as it may have been installing for long.
    if (!isBurnAckMissing) await clock.sleep(way.settleMs);
    await this.verify();
  }

  private async download(): Promise<DownloadedFirmware[]> {
    const { firmware } = this;
    const { signal, dispose } = abortOnDisconnect(firmware.ext);
    try {
      const files = await firmware.download({ signal, onProgress: this.follow(firmware.way.download) });
      // Without a file the update would count as successful.
      if (!files.length) throw new Error('no file to install');
      return files;
    } finally {
      dispose();
    }
  }

  /**
   * Only the machine's own report counts: its new version, or what it has told the cloud if it no longer lets the phone in.
   * The time while the phone sleeps doesn't count, as the machine isn't asked then.
   */
  async verify(moreRounds = MORE_ROUNDS): Promise<void> {
    const { firmware } = this;
    const { limitMs } = firmware.way;
    let fail!: () => void;
    const late = new Promise<never>((_, reject) => {
      fail = () => reject(new Error('fm:checkUpdated timeout'));
    });
    const time = measureAwake(limitMs, fail);
    try {
      await Promise.race([this.askForVersion(() => time.elapsed < limitMs, moreRounds > 0), late]);
    } catch (error) {
      const { connected } = firmware.ext;
      // By now the machine has also renewed its boards.
      if (!connected && (await firmware.isToldByCloud())) return;
      if (!moreRounds || !(await this.mayStillInstall())) throw error;
      await this.verify(moreRounds - 1);
    } finally {
      time.end();
    }
  }

  /** With `awaitsEnd` the new version only counts when the machine no longer reports an installation. */
  private async askForVersion(isInTime: () => boolean, awaitsEnd: boolean): Promise<void> {
    const { firmware } = this;
    const { way, clock, logger } = firmware;
    let failure: unknown = new Error('固件验证超时');
    let oldAnswers = 0;
    let earlyAnswers = 0;
    for (let attempt = 0; attempt < way.attempts && isInTime(); attempt++) {
      if (attempt) await clock.sleep(way.pauseMs);
      logger.info('fm:checkUpdated checkFirmwareVersion', attempt);
      try {
        if (await firmware.checkFirmwareVersion()) {
          // The machine may have run this version before, or may still renew its boards. A user who was told that the update
          // is over might switch it off.
          const { ext } = firmware;
          const isEarly = ext.deviceInfo.connected === false && ++earlyAnswers < EARLY_ANSWERS;
          if (!awaitsEnd || !(isEarly || (await ext.isDeviceFirmwareUpgrading()))) return;
          this.wasInstalling = true;
          continue;
        }
      } catch (error) {
        if (isVerifyDataMissing(error)) throw error;
        failure = error;
        if (!way.renewsBoards && (await firmware.isToldByCloud())) return;
        continue;
      }
      const isDue = !firmware.isBurnAckMissing || attempt * way.pauseMs >= way.settleMs;
      const isInstalling = await this.isInstalling();
      const isLost = firmware.ext.deviceInfo.connected === false;
      if (!isLost) this.wasInstalling = isInstalling;
      // A machine that still installs must not count as failed, as the user might switch it off. One that is disconnected
      // can't tell.
      oldAnswers = !isDue || isLost || isInstalling ? 0 : oldAnswers + 1;
      if (oldAnswers >= way.oldAnswers) throw new Error('固件版本比对失败');
    }
    throw failure;
  }

  private finish(): void {
    const { firmware } = this;
    const { ext, checkResult, upgradeSource, installedVersion: version } = firmware;
    firmware.resetFirmwareData();
    if (checkResult) checkResult.forceUpdate = false;
    if (upgradeSource?.files.every(({ checked }) => checked)) firmware.shouldUpdate = false;
    // The machine has just restarted, and has not reported its new version elsewhere. With the old one it would be offered
    // the same update again.
    const packages = [ext.deviceInfo.accessoriesFirmware ?? []].flat();
    const installed = version && {
      version,
      accessoriesFirmware: packages.map((part) =>
        part.contentId === firmware.mainFirmware ? { ...part, contentVersion: version } : part,
      ),
    };
    ext.updateDeviceInfo({ deviceFirmware: { forceUpdate: false }, ...installed });
    this.show({ step: SUCCESS });
  }

  private follow(scale: ProgressScale): OnShare {
    return (share) => {
      const progress = toPercent(share, scale);
      if (progress !== this.status.progress) this.show({ progress });
    };
  }

  private show(change: Partial<UpdateStatus>): void {
    const { firmware } = this;
    if (change.step) firmware.logger.info('fm:step', change.step, change.error ?? '');
    Object.assign(this.status, change);
    firmware.publishStatus({ ...this.status });
  }
}

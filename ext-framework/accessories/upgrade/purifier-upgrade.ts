/*
 * Drives the purifier's firmware update through one reactive state, which rests at changeLog,
 * success or failed and passes through download and upload in between. `start` does its checks,
 * takes the firmware lock and lets `run` go on in the background. `run` picks the offered file,
 * downloads it and hands the installation to `follow`, which turns its result or failure into the
 * last step. `follow` and `downloadFile` are also open to callers outside the class. The lock is
 * held from before the first step until `run` has ended.
 */
import { shallowReactive } from 'vue';
import type { FirmwareCheckResult, FirmwareFile } from '../../contract/firmware';
import { abortOnDisconnect } from '../../core/base/abort-on-disconnect';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isCloudOnlyLink } from '../../core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '../../core/checks/common-error';
import { AccessoryFirmwareId } from '../../firmware/accessory-firmware';
import { excludeAccessoryFirmware, pickAccessoryFirmware } from '../../firmware/check-result';
import { DownloadRefusedError, downloadFirmware } from '../../firmware/download';
import type { FirmwareService } from '../../firmware/firmware-service';
import { FirmwareFailReason, FirmwareUpdateStep } from '../../firmware/firmware-update';
import { emptyFirmwareCheckResult, normalizeFirmwareVersion } from '../../firmware/package-versions';
import { accLog, accLogError } from '../accessory-log';
import { AccessoryConnectStatus, type AccessoryUpdateStatus } from '../accessory-service';
import type { Clock } from '../clock';
import { purifierOf } from '../purifier/purifier-record';
import { isLeftBurning } from './left-burning';

const TAG = 'fw';

/**
 * Applies to `check` alone. `start` passes no throttle, so it asks again at once while the version
 * is unknown.
 */
export const REFRESH_THROTTLE_MS = 10_000;

const { CHANGE_LOG, DOWNLOAD, UPLOAD, SUCCESS, FAILED } = FirmwareUpdateStep;
/**
 * The steps from which a new update may begin. Download and upload are missing here, which makes a
 * second `start` return without doing anything.
 */
const resting: readonly string[] = [CHANGE_LOG, SUCCESS, FAILED];

type PurifierOffer = ReturnType<typeof pickAccessoryFirmware>;

/** The firmware update of the air purifier alone. Pages and native screens show the same one. */
export class PurifierFirmwareUpgrade {
  private readonly state = shallowReactive({
    step: CHANGE_LOG as FirmwareUpdateStep,
    progress: 0,
    error: '',
  });
  /**
   * Set after an update: the purifier has just restarted, and may still report its old version. So the next check finds no
   * update.
   */
  private successPendingCheckShortcut = false;
  /**
   * The refresh under way, which later callers wait for too. Cleared when it settles.
   */
  private refreshing?: Promise<void>;
  /**
   * When the last refresh ended, whether or not it succeeded. Undefined before that, so the first
   * one is never throttled.
   */
  private refreshedAt?: number;

  constructor(
    private readonly ext: DeviceExtBase,
    private readonly clock: Clock,
  ) {}

  status(): AccessoryUpdateStatus {
    // Callers get a copy. Copying reads all the fields, so an effect that calls this runs again
    // when one of them changes.
    const { state, ext } = this;
    // Not shown as failed while the installation may still go on: the user would switch the purifier off. The next
    // connection follows it to its end.
    const mayGoOn = state.step === FAILED && isLeftBurning(ext, AccessoryFirmwareId.BigPurifier);
    // The state itself stays at failed, so `start` still counts it as resting and can begin anew.
    return mayGoOn ? { ...state, step: UPLOAD, error: '' } : { ...state };
  }

  async check(): Promise<Partial<FirmwareCheckResult>> {
    const { ext } = this;
    // The step matters too: the check that `isInstalled` makes runs during upload and must reach
    // the firmware service, even if the flag is still set from an earlier update.
    if (this.state.step === SUCCESS && this.successPendingCheckShortcut) {
      this.successPendingCheckShortcut = false;
      accLog(ext, TAG, 'check shortcut: just upgraded successfully');
      return emptyFirmwareCheckResult();
    }
    // A failed refresh is logged, not thrown, so the next line has to look whether the purifier is
    // known now.
    await this.ensurePurifierVersionReady({ throttleMs: REFRESH_THROTTLE_MS });
    this.ensurePurifierKnown('check');
    try {
      const offer = this.pick(await this.firmware.checkHasUpdate());
      const { shouldUpdate, latestVersion } = offer;
      accLog(ext, TAG, 'check =>', { shouldUpdate, latestVersion });
      return offer;
    } catch (error) {
      accLogError(ext, TAG, 'check failed', error);
      throw error;
    }
  }

  /** Answers when the update has begun. While it runs, another start does nothing. */
  async start(): Promise<void> {
    const { ext, firmware } = this;
    if (!ext.connected) return this.refuse('host disconnected', CommonError.DISCONNECTED);
    if (isCloudOnlyLink(ext)) return this.refuse('cloud only', CommonError.CLOUD_ONLY);
    await this.ensurePurifierVersionReady();
    this.ensurePurifierKnown('start');
    await ext.ensureAccessoryUpgradeAllowed();
    // The last wait before the step is read. From there to `setStep` nothing is awaited, so of two
    // starts that come together the second finds download and returns.
    const isInstalling = await firmware.run.isInstalling();
    if (!resting.includes(this.state.step)) {
      accLog(ext, TAG, `start ignored: already in ${this.state.step}`);
      return;
    }
    if (isInstalling) raiseCommonError(CommonError.FIRMWARE_UPGRADING);
    // Throws if the lock is held elsewhere. Taken before the step changes, so a refused start
    // leaves the state at rest.
    const giveBack = firmware.lock.take();
    this.setProgress(0);
    this.setStep(DOWNLOAD);
    // Not awaited, because `start` answers at the beginning of the update. `run` handles its own
    // failures, and the lock is given back either way.
    void this.run().finally(giveBack);
  }

  private async run(): Promise<void> {
    const { ext, firmware } = this;
    try {
      const [file] = (await this.findOffer()).files;
      if (!file) throw new Error('no purifier firmware to install');
      accLog(ext, TAG, 'download start', file.name);
      const blob = await this.downloadFile(file, (share) => this.setProgress(share));
      await this.follow((onProgress) =>
        firmware.uploadAccessoryFirmware({ ...file, blob }, 0, file.fileSize || 0, onProgress),
      );
    } catch (error) {
      // `follow` catches its own failures, so what arrives here comes from finding or downloading
      // the file.
      accLogError(ext, TAG, 'download failed', error);
      this.setStep(FAILED, FirmwareFailReason.DOWNLOAD);
    }
  }

  /** Shows the progress and the end of an installation, also of one that was ordered on an earlier connection. */
  async follow(burn: (onProgress: (share: number) => void) => Promise<boolean | undefined>): Promise<void> {
    const { ext } = this;
    this.setProgress(0);
    this.setStep(UPLOAD);
    try {
      // True ends the update as a success. After false or undefined the purifier's version
      // decides, if the machine is still connected. An error goes straight to failed.
      const isBurnt = await burn((share) => this.setProgress(share));
      accLog(ext, TAG, 'upload finished', isBurnt);
      // After a lost connection the end isn't known yet. The next connection follows it.
      if (isBurnt === true || (ext.connected && (await this.isInstalled()))) return this.finish();
    } catch (error) {
      accLogError(ext, TAG, 'update failed', error);
    }
    this.setStep(FAILED, FirmwareFailReason.UPDATE);
  }

  /** The purifier may have finished while the phone slept. Its version shows that. */
  private async isInstalled(): Promise<boolean> {
    const { purifierVersion } = await this.ext.getPurifierInfo();
    // A version that can't be normalized proves nothing, so the update counts as not installed and
    // no check is made.
    const isTold = normalizeFirmwareVersion(purifierVersion) !== undefined;
    return isTold && (await this.check()).shouldUpdate === false;
  }

  private finish(): void {
    const { ext, firmware } = this;
    this.setProgress(1);
    this.setStep(SUCCESS);
    this.successPendingCheckShortcut = true;
    // What was installed is no longer on offer.
    firmware.checkResult = excludeAccessoryFirmware(firmware.checkResult, [AccessoryFirmwareId.BigPurifier]);
    // Stays true while the result still offers other firmware.
    firmware.shouldUpdate = firmware.checkResult !== null;
    // Reads the new version in the background. If that fails, the update remains a success.
    ext.getPurifierInfo().catch(() => undefined);
  }

  private async findOffer(): Promise<PurifierOffer> {
    const known = this.pick(this.firmware.checkResult);
    if (known.shouldUpdate) return known;
    // A failed check is passed over here: the offer then has no file, and `run` reports that.
    await this.check().catch(() => undefined);
    return this.pick(this.firmware.checkResult);
  }

  private pick(found: FirmwareCheckResult | null | undefined): PurifierOffer {
    return pickAccessoryFirmware(found, AccessoryFirmwareId.BigPurifier);
  }

  /** Throws if the file is not the published one. */
  async downloadFile(
    { url, md5, fileSize }: Pick<FirmwareFile, 'url' | 'md5' | 'fileSize'>,
    onProgress: (share: number) => void,
  ): Promise<Blob> {
    if (!url) throw new Error('accessory firmware file url missing');
    const { signal, dispose } = abortOnDisconnect(this.ext);
    try {
      const blob = await downloadFirmware(
        { url, md5, fileSize },
        {
          guard: { outerSignal: signal, ...this.firmware.downloadGuardOptions },
          onProgress(loaded, length) {
            // The published size goes before the length of the response. With 3 published and 4
            // loaded the share is capped at 1. Without either size nothing is reported until the
            // end.
            const size = fileSize || length;
            if (size > 0) onProgress(Math.min(loaded / size, 1));
          },
        },
      );
      onProgress(1);
      return blob;
    } catch (error) {
      // Only a refusal is reworded to show its status. Other errors, such as an abort, pass
      // unchanged.
      if (!(error instanceof DownloadRefusedError)) throw error;
      throw new Error(`accessory firmware download failed: ${error.status}`, { cause: error });
    } finally {
      dispose();
    }
  }

  /** Callers that come together share one refresh. */
  async ensurePurifierVersionReady({ throttleMs = 0 } = {}): Promise<void> {
    const { ext, clock } = this;
    // Resolves without a version when the machine is not connected. Callers must not take the end
    // of this call as proof of one.
    if (this.purifierVersion() || !ext.connected) return;
    if (this.refreshing) return this.refreshing;
    // A refresh that ended at 5000 holds back checks until 14,999 and lets one through at 15,000.
    // With a throttle of 0 this never holds.
    if (this.refreshedAt !== undefined && clock.now() - this.refreshedAt < throttleMs) {
      accLog(ext, TAG, 'refresh purifier version skipped (throttled)');
      return;
    }
    this.refreshing = ext
      .getAccessories()
      .then(
        () => accLog(ext, TAG, 'purifier version refreshed before check'),
        (error) => accLogError(ext, TAG, 'refresh purifier version before check failed', error),
      )
      .finally(() => {
        this.refreshedAt = clock.now();
        this.refreshing = undefined;
      });
    return this.refreshing;
  }

  purifierVersion(): string {
    return purifierOf(this.ext)?.purifierVersion ?? '';
  }

  purifierBleConnected(): boolean {
    return purifierOf(this.ext)?.connectedStatus === AccessoryConnectStatus.SUCCESS;
  }

  private ensurePurifierKnown(action: string): void {
    // A connected purifier passes even without a version.
    if (this.purifierVersion() || this.purifierBleConnected()) return;
    accLogError(this.ext, TAG, `${action} blocked: purifier version not ready`);
    raiseCommonError(CommonError.DISCONNECTED);
  }

  private refuse(why: string, error: Parameters<typeof raiseCommonError>[0]): never {
    accLogError(this.ext, TAG, `start blocked: ${why}`);
    raiseCommonError(error);
  }

  private setStep(step: FirmwareUpdateStep, error = ''): void {
    // Logged before the change, while the old step can still be read. Without an error argument
    // the earlier error is cleared.
    accLog(this.ext, TAG, `step ${this.state.step} -> ${step}${error && ` (${error})`}`);
    Object.assign(this.state, { step, error });
  }

  private setProgress(share: number): void {
    // Rounded down, so 0.996 shows as 99 and 100 is left for the real end.
    this.state.progress = Math.min(Math.floor(share * 100), 100);
  }

  private get firmware(): FirmwareService {
    // Looked up at each use. The constructor doesn't need the firmware service, but it must exist
    // before the first check or start.
    return this.ext.firmware!;
  }
}

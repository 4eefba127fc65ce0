import { failureText } from '@/common/failure-text';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { DownloadedFirmware } from '@/ext-framework/firmware/accessory-hooks';
import { FirmwareService, type OnShare } from '@/ext-framework/firmware/firmware-service';
import { uploadToMachine } from '@/ext-framework/firmware/machine-upload';
import type { UpdateStatus } from '@/ext-framework/firmware/update-run';
import { standardWay, type UpdateWay } from '@/ext-framework/firmware/update-ways';
import type { Cm420Ext } from './cm420-ext';
import type { Cm420Info } from './cm420-info';

const UPLOAD_MS = 900_000;
const POLL_MS = 3000;
const LEAVE_MS = 300_000;
/** From the end of the upload until the machine installs. */
const INSTALLED = 98;

const stateOf = ({ deviceInfo }: DeviceExtBase) => (deviceInfo as Cm420Info).status?.workStatus;

const way: UpdateWay = {
  ...standardWay,
  settleMs: 5000,
  oldAnswers: 3,
  isInstalling: (ext) => stateOf(ext) === 'Upgrade',
  download: { from: 0, span: 50, most: 50 },
  upload: { from: 50, span: 48, most: INSTALLED },
};

const outcomes: Readonly<Partial<Record<string, 'success' | 'fail'>>> = {
  success: 'success',
  failed: 'fail',
};

/** The machine installs the package by itself, and tells when it has left that state. */
export class Cm420FirmwareUpdater extends FirmwareService {
  declare readonly ext: Cm420Ext;
  override useMultiPackages = true;
  override downloadGuardOptions = {};
  override way = way;
  firstMachineInfoDelay = 2000;

  /** The native screens follow the messages. */
  override publishStatus({ step, progress, error }: UpdateStatus): void {
    const { ext } = this;
    if (step === 'changeLog') return;
    const status = outcomes[step] ?? 'running';
    if (status === 'success' && ext.pendingFirmwareTargetVersion) {
      ext.applyLocalFirmwareVersion(ext.pendingFirmwareTargetVersion);
    }
    if (status !== 'running') ext.pendingFirmwareTargetVersion = null;
    const least = step === 'updating' ? INSTALLED : status === 'success' ? 100 : 0;
    ext.emitExtMsg('ext:update:firmware', {
      status,
      progress: Math.max(progress, least),
      totalCount: 1,
      currentCount: 1,
      step,
      ...(error && { error }),
    });
  }

  override async getCurrentFirmwareVersion(): Promise<string> {
    const info = await this.ext.apis!.deviceInfo<{ version?: string } | undefined>();
    return info?.version ?? '';
  }

  override async uploadMainFirmware(
    file: DownloadedFirmware,
    offset: number,
    total: number,
    onProgress: OnShare,
  ): Promise<void> {
    const { ext, logger, clock } = this;
    this.assertNoJob();
    const onSent = (bytes: number) => onProgress((offset + bytes) / total);
    await uploadToMachine(ext, file.blob, onSent, UPLOAD_MS);
    this.assertNoJob();
    const answer = await ext.apis!.notifyFirmwareUpgrade!({ data: { checksum: file.md5 } });
    logger.info('fm:notify', answer);
    if (!answer) throw new Error('notify firmware upgrade fail');
    await clock.sleep(this.firstMachineInfoDelay);
    await this.checkUpdateStatus();
  }

  /** Settles when the machine has left its upgrade; whether that went well, its version tells. */
  checkUpdateStatus(): Promise<void> {
    const { ext, logger } = this;
    return new Promise((resolve) => {
      let next: ReturnType<typeof setTimeout> | undefined;
      let isOver = false;
      const end = (...reason: unknown[]) => {
        if (isOver) return;
        isOver = true;
        logger.info('fm:left the upgrade', ...reason);
        clearTimeout(limit);
        clearTimeout(next);
        ext.setFirmwareUpgradeDeviceStateListener(null);
        resolve();
      };
      const limit = setTimeout(() => end('no state in time'), LEAVE_MS);
      ext.setFirmwareUpgradeDeviceStateListener((state) => {
        if (state !== 'Upgrade') end(state);
      });
      const poll = async () => {
        // It restarts with the new firmware, and the host connects it again.
        if (!ext.connected) logger.info('fm:waiting for the machine');
        else await ext.apis!.deviceStateSync!().catch((error) => logger.warn('fm:sync', failureText(error)));
        if (!isOver) next = setTimeout(poll, POLL_MS);
      };
      void poll();
    });
  }

  /** Answers once the update has begun. */
  async begin(found?: FirmwareCheckResult | null): Promise<void> {
    const { ext, lock } = this;
    if (lock.isHeld) throw { code: 2, message: 'Failed to start upgrade' };
    const giveBack = lock.take();
    try {
      await ext.checkIdle({ allowUpgrading: true });
    } finally {
      giveBack();
    }
    if (found) this.checkResult = found;
    ext.pendingFirmwareTargetVersion = this.checkResult?.latestVersion ?? null;
    void this.run.start();
  }
}

import { failureText } from '@/common/failure-text';
import { startLimit } from '@/common/timing';
import { isNotTaken } from '../core/errors/order-failures';
import type { DownloadedFirmware } from './accessory-hooks';
import { FirmwareService, type OnShare } from './firmware-service';
import { uploadToMachine } from './machine-upload';

/** Milliseconds. */
export interface PackageLimits {
  upload: number;
  /** Until the machine has left its upgrade. */
  leave: number;
  /** Between two questions for its state. */
  poll: number;
}

export type StateListener = (state: string) => void;

/** For machines that are told of a package, and install it by themselves. */
export abstract class PackageFirmware extends FirmwareService {
  override useMultiPackages = true;
  override downloadGuardOptions = {};
  /** Its first reports after the notice still tell of the time before. */
  firstMachineInfoDelay = 2000;
  protected abstract readonly limits: PackageLimits;
  protected abstract readonly upgradeState: string;

  /** Has the machine report its state. */
  protected abstract askForState(): Promise<unknown>;
  /** One at a time; null ends it. */
  protected abstract listenToStates(listener: StateListener | null): void;

  override async uploadMainFirmware(
    file: DownloadedFirmware,
    offset: number,
    total: number,
    onProgress: OnShare,
  ): Promise<void> {
    const { ext, logger, clock, limits } = this;
    await this.assertNoJob();
    const onSent = (bytes: number) => onProgress((offset + bytes) / total);
    // Another phone may have been faster, and its package must not be replaced meanwhile.
    const isInstalling = () => this.way.isInstalling?.(ext) === true;
    try {
      if (!isInstalling()) {
        await uploadToMachine(ext, file.blob, onSent, limits.upload);
        await this.assertNoJob();
        await this.notify(file);
      }
    } catch (error) {
      logger.error('uploadMainFirmware=>', failureText(error));
      if (!isInstalling()) throw error;
    }
    await clock.sleep(this.firstMachineInfoDelay);
    await this.checkUpdateStatus();
  }

  protected async notify({ md5 }: DownloadedFirmware): Promise<void> {
    const answer = await this.ext.apis!.notifyFirmwareUpgrade!({ data: { checksum: md5 } }).catch((error) => {
      if (isNotTaken(error)) throw error;
      return 'no answer: it may install all the same';
    });
    this.logger.info('=> upload firmware success, notify firmware upgrade', answer);
    if (!answer) throw new Error('=> notice firmware upgrade fail');
  }

  /** Settles when the machine has left its upgrade, or does not in time. How that went, its version tells. */
  checkUpdateStatus(): Promise<void> {
    const { ext, logger, limits } = this;
    return new Promise((resolve) => {
      let next: ReturnType<typeof setTimeout> | undefined;
      let isOver = false;
      const end = (...reason: unknown[]) => {
        if (isOver) return;
        isOver = true;
        logger.info('firmware upgrade status left Upgrade ->', ...reason);
        stopLimit();
        clearTimeout(next);
        this.listenToStates(null);
        resolve();
      };
      const stopLimit = startLimit(limits.leave, () => end('checkUpdateStatus timeout'));
      this.listenToStates((state) => {
        if (state !== this.upgradeState) end(state);
      });
      const poll = async () => {
        // It restarts with the new firmware, and the host connects it again.
        if (!ext.connected) logger.info('firmware checkUpdateStatus: waiting for the machine');
        else {
          await this.askForState().catch((error) =>
            logger.warn('firmware checkUpdateStatus syncDeviceState error', failureText(error)),
          );
        }
        if (!isOver) next = setTimeout(poll, limits.poll);
      };
      void poll();
    });
  }
}

import { failureText } from '@/common/failure-text';
import { startLimit } from '@/common/timing';
import { isNotTaken } from '../core/errors/order-failures';
import type { DownloadedFirmware } from './accessory-hooks';
import { FirmwareService, type OnShare } from './firmware-service';
import { uploadToMachine } from './machine-upload';

/** Milliseconds. */
export interface PackageLimits {
  upload: number;
  /** The longest time until the machine has left its upgrade state. */
  leave: number;
  /** The pause between two questions for its state. */
  poll: number;
}

export type StateListener = (state: string) => void;

/** For machines that are notified of a package, and then install it by themselves. */
export abstract class PackageFirmware extends FirmwareService {
  override useMultiPackages = true;
  override downloadGuardOptions = {};
  /** The first reports after the notice still describe the state before it. */
  firstMachineInfoDelay = 2000;
  protected abstract readonly limits: PackageLimits;
  protected abstract readonly upgradeState: string;

  /** Asks the machine to report its state. */
  protected abstract askForState(): Promise<unknown>;
  /** There is only one listener. Null removes it. */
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
    // Another phone may be updating the machine already, and that package must not be replaced.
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

  /**
   * Settles when the machine has left its upgrade state, or when the time is over. Its version then shows whether the update
   * has worked.
   */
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
        // The machine restarts with the new firmware, and the host connects it again.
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

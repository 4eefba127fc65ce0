import type { FirmwareFile } from '../contract/firmware';
import type { PackageVersion } from './package-versions';

/** A downloaded file that is sent to its accessory next. */
export type DownloadedFirmware = FirmwareFile & { blob: Blob };

/**
 * How the firmware of accessories is included in the update of their machine: the `firmwareHooks` of the accessory service.
 */
export interface AccessoryFirmwareHooks {
  /** The packages to ask for when the machine itself doesn't know the accessory. */
  buildCheckPackages(version: string | undefined, contentId: string, isConnected: boolean): PackageVersion[];
  /**
   * Sends a file to its accessory and waits until it is installed. `offset` and `total` are in bytes of the whole update,
   * and `onProgress` gets the share of it. Meanwhile the update of the machine holds the lock.
   */
  upload(
    file: DownloadedFirmware,
    offset: number,
    total: number,
    onProgress: (share: number) => void,
  ): Promise<boolean>;
  /** To be called when the machine reports the progress of an accessory's update. */
  feedProgress(report: unknown): void;
  /** To be called when the machine passes on a message of an accessory. */
  feedAccessoryMessageReport(): void;
}

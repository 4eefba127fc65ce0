import type { FirmwareFile } from '../contract/firmware';
import type { PackageVersion } from './package-versions';

/** A file that has arrived and goes to its accessory next. */
export type DownloadedFirmware = FirmwareFile & { blob: Blob };

/** How the packages of accessories take part in the update of their machine: `firmwareHooks` of the accessory service. */
export interface AccessoryFirmwareHooks {
  /** What is asked for an accessory of which the machine itself does not know. */
  buildCheckPackages(version: string | undefined, contentId: string, isConnected: boolean): PackageVersion[];
  /**
   * Brings a file to its accessory and waits until it is burnt. `offset` and `total` are bytes of the whole update,
   * of which `onProgress` gets the share. The machine's update holds the lock meanwhile.
   */
  upload(
    file: DownloadedFirmware,
    offset: number,
    total: number,
    onProgress: (share: number) => void,
  ): Promise<boolean>;
  /** The machine tells how far an accessory is. */
  feedProgress(report: unknown): void;
  /** The machine has passed on a message of an accessory. */
  feedAccessoryMessageReport(): void;
}

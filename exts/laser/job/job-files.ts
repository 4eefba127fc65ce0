import type { FileHelper } from '@/ext-framework/contract/file-service';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/**
 * What jobs need of the phone's file service, besides what all extensions use. Paths are relative to the app data folder.
 */
interface JobFiles extends FileHelper {
  copyFileToNewFile(options: {
    oldFile: string;
    newFile: string;
    isResizeImg?: boolean;
    size?: { width: number; height: number };
  }): Promise<void>;
  /** Undefined after a failure. */
  createTarFile(names: string[], folder: string, target: string): Promise<unknown>;
  shareFile(path: string): Promise<unknown>;
}

export const jobFiles = (ext: Pick<SabloMaxDevice, 'fileHelper'>) => ext.fileHelper as JobFiles;

/*
 * Turns calls on paths into requests to the phone's file service, and puts relative paths under
 * the app data folder on the way. That folder is shared state kept by the bridge, and
 * `getAPPHomePath` asks the phone for it while it is still empty, so that call belongs before work
 * with relative paths. Deletions pass a guard that refuses the app data folder itself. Failures
 * are handled in two ways: archive packing logs them and returns undefined, while removing,
 * copying and unpacking reject.
 */
import { askUntilTold } from '@/common/timing';
import { assertDone } from '@/common/whole-file';
import { getAppDataPath, setAppDataPath, toAppPath } from '../../bridge/app-home';
import { createLogger } from '../../bridge/logger';
import { gLinkGlobal } from '../../bridge/platform';
import { nativeClient } from '../native-client';
import { fileCalls } from './file-calls';
import { getHomePath, joinPath, placeInAppFolder, toHomePath } from './file-paths';

const logger = createLogger('[VyxFileHelper]');

interface NativeStat {
  isFile: boolean;
  isDirectory: boolean;
  mtimeMs: number;
  birthtimeMs: number;
  size: number;
}

export interface FileStat {
  isFile(): boolean;
  isDirectory(): boolean;
  mtimeMs: number;
  birthtimeMs: number;
  mtime: Date;
  birthtime: Date;
  size: number;
}

interface CopyOptions {
  /** Both paths are in the app data folder. */
  oldFile: string;
  newFile: string;
  isResizeImg?: boolean;
  size?: { width?: number; height?: number };
}

/** The files, folders and archives on the phone, accessed by requests to its file service. */
export class FileClient extends nativeClient('xfile', fileCalls) {
  /** The app data folder with a "/" at its end; empty until it is known. */
  get homePath(): string {
    return getHomePath();
  }

  /** The app data folder without a "/" at its end. */
  get appDataDir(): string {
    return getAppDataPath();
  }

  get isAndroid(): boolean {
    return gLinkGlobal.gLinkIsAndroid;
  }

  /**
   * Asks the phone only while the folder is unknown, then reads the result back through
   * `homePath`, so the caller gets the form with one "/" at the end whether or not the phone's
   * answer had it.
   */
  async getAPPHomePath(): Promise<string> {
    if (!this.homePath) setAppDataPath(await this.request<string>('getAppPath', {}, 10_000));
    return this.homePath;
  }

  getPath(path: string): string {
    return toAppPath(path);
  }

  join(base: string, path: string): string {
    return joinPath(base, path);
  }

  /**
   * Adds the folder even to a path that already contains it, and keeps a leading "/": with the
   * folder "/data/app", "/a" becomes "/data/app//a".
   */
  getImageFullPath(path: string): string {
    return toHomePath(path);
  }

  checkAndfixFilePath(path: string): string {
    // While the folder is unknown, `homePath` is empty and every path includes it, so the path is
    // then kept as it is.
    const isComplete = path.includes(this.homePath);
    const fixed = isComplete ? path : this.getPath(path);
    logger.log(`checkAndfixFilePath ${isComplete ? 'keep' : 'adjusted'}`, path, fixed);
    return fixed;
  }

  exists(path: string): Promise<boolean> {
    return this.isExists(placeInAppFolder(path));
  }

  /** Like `exists`, but with the path unchanged. */
  async isExists(path: string): Promise<boolean> {
    // Some phones return flags as numbers.
    return Boolean(await askUntilTold(() => this.request('exists', [path], 5000)));
  }

  delete(path: string): Promise<unknown> {
    return this.removeBy('delete', this.checkAndfixFilePath(path));
  }
  removeSync(path: string): Promise<unknown> {
    return this.removeBy('removeSync', path);
  }
  remove(path: string): Promise<unknown> {
    return this.removeSync(path);
  }
  unlinkSync(path: string): Promise<unknown> {
    return this.removeSync(path);
  }

  /** Phones report a failure if the file doesn't exist. Here that counts as removed. */
  private async removeBy(method: string, path: string): Promise<unknown> {
    this.assertNotAppFolder(path);
    try {
      const answer = await this.request(method, [path], 5000);
      // An answer of false is turned into an error, so that the check below treats it like a
      // rejected request.
      if (answer === false) throw new Error(`the phone has not removed ${path}`);
      return answer;
    } catch (error) {
      // If the phone can't tell whether the file exists, it counts as still there and the first
      // error is passed on. Only a clear "no" turns a failure into a success.
      if (await this.isExists(path).catch(() => true)) throw error;
      return true;
    }
  }

  /**
   * Unlike `remove`, this prefixes the folder itself and passes a failure on, even for a file that
   * doesn't exist.
   */
  async removeFileSync(path: string): Promise<void> {
    const fullPath = toHomePath(path);
    this.assertNotAppFolder(fullPath);
    await this.request('removeFileSync', [fullPath], 5000);
  }

  /** An empty path means the app data folder. Removing it would delete everything that the user has. */
  private assertNotAppFolder(path: string): void {
    // Slashes at the end are cut before comparing, so "/data/app/" and "/" are refused as well as
    // "/data/app" and "".
    if ([this.appDataDir, ''].includes(path.replace(/\/+$/, ''))) throw new Error('the app keeps its folder');
  }

  emptyAppDirSync(path: string, _flag?: boolean): Promise<unknown> {
    logger.log('emptyAppDirSync');
    return this.delete(path);
  }

  /** Undefined if the file doesn't exist. */
  async statFile(path: string): Promise<FileStat | undefined> {
    const fullPath = `${this.appDataDir}/${path}`;
    if (!(await this.exists(fullPath))) {
      logger.log('文件不存在', fullPath);
      return undefined;
    }
    const stat = await this.request<NativeStat | null>('statFile', [fullPath], 5000);
    // The file was there a moment ago, so a missing description is an error and must not look like
    // a missing file.
    if (!stat) throw new Error(`the phone tells nothing of ${fullPath}`);
    const { isFile, isDirectory, mtimeMs, birthtimeMs, size } = stat;
    return {
      isFile: () => isFile,
      isDirectory: () => isDirectory,
      mtimeMs,
      birthtimeMs,
      mtime: new Date(mtimeMs),
      birthtime: new Date(birthtimeMs),
      size,
    };
  }

  /**
   * A missing source is logged and counts as done, so the caller can't tell it from a copy. Errors
   * of the copy or the resizing are logged and passed on.
   */
  async copyFileToNewFile({ oldFile, newFile, isResizeImg, size }: CopyOptions): Promise<void> {
    const source = `${this.appDataDir}/${oldFile}`;
    const target = `${this.appDataDir}/${newFile}`;
    try {
      if (!(await this.exists(source))) {
        logger.log('文件不存在', source);
        return;
      }
      const folder = target.slice(0, target.lastIndexOf('/'));
      // A missing target folder is only logged. The copy is still tried, and its own answer
      // decides.
      if (!(await this.exists(folder))) logger.log('newPath 目录不存在', folder);
      await this.copyFile(source, target);
      // Only names that end in ".jpg", in upper or lower case, are resized. The resized picture
      // replaces the copy just made, and the source stays as it is.
      if (isResizeImg && target.toLowerCase().endsWith('.jpg')) {
        await this.resizeAndSaveImage(source, target, size?.width, size?.height);
      }
    } catch (error) {
      logger.error('copy file error =>', error);
      throw error;
    }
  }

  createTarFile(names: string[], folder: string, target: string): Promise<unknown> {
    const sources = names.map((name) => joinPath(toAppPath(folder), name));
    return this.pack('createTarFile', sources, toAppPath(target), 'tar package');
  }

  zipDir(folder: string, target: string): Promise<unknown> {
    return this.pack('createZipFile', toAppPath(folder), toAppPath(target), 'tar package');
  }

  zipFiles(paths: string[], target: string, absolute = false): Promise<unknown> {
    // `place` treats sources and target alike: either all of them are whole paths, or all are
    // placed in the app folder.
    const place = absolute ? (path: string) => path : toAppPath;
    return this.pack('zipFiles', paths.map(place), place(target), 'zipFiles ');
  }

  combineFiles(paths: string[], target: string): Promise<unknown> {
    return this.pack('combineFiles', paths.map(toAppPath), toAppPath(target), 'combineFiles error');
  }

  async unzipGzToDir(archive: string, folder: string): Promise<void> {
    assertDone(await this.request('unzipGzToDir', [archive, folder], 60_000));
  }

  /** Returns undefined after a failure, and something true after a success, which some phones answer without data. */
  private async pack(
    method: string,
    sources: string | string[],
    target: string,
    failure: string,
  ): Promise<unknown> {
    logger.log(`${method} sourceFilePaths=`, sources, ' targetTarPath=', target);
    try {
      const answer = await this.request(method, [sources, target], 60_000);
      // Some phones return flags as numbers.
      assertDone(answer !== 0 && answer);
      // An empty answer such as null or "" becomes true here, as callers take a falsy result for a
      // failure.
      return answer || true;
    } catch (error) {
      logger.error(failure, error);
      return undefined;
    }
  }
}

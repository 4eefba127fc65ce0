/*
 * Gives the scan code one way to read, write, list, copy and delete files, whichever operations
 * the phone's file helper offers. Where an operation has variants, the first one present is taken,
 * and having none counts as a failure. Failed reads, writes, copies and deletions are logged with
 * their cause and thrown as a new error with a short text, whereas questions about a path answer
 * false instead. A JSON write ends with reading the file again, so writing depends on reading.
 */
import { isSameData } from '@/common/plain-data';
import { assertDone, writeWhole } from '@/common/whole-file';
import type { UvPrinter } from '../uv-printer';

/** What the phones' file services may offer. Some operations have different names on different phones. */
interface PhoneFiles {
  exists(path: string): Promise<boolean>;
  read2Buffer?(path: string): Promise<ArrayBuffer | Uint8Array>;
  writeJson?(path: string, value: unknown): Promise<unknown>;
  write?(path: string, text: string): Promise<unknown>;
  writeData?(path: string, data: unknown): Promise<unknown>;
  remove?(path: string): Promise<unknown>;
  deleteDictory?(area: string, path: string): Promise<unknown>;
  copy?(source: string, target: string): Promise<unknown>;
  copyFile?(source: string, target: string): Promise<unknown>;
  readDir?(path: string): Promise<unknown>;
  readdirSync?(path: string): Promise<unknown>;
  /** The path begins below the app's folder. */
  statFile?(path: string): Promise<{ isDirectory(): boolean } | undefined>;
}

type FilePrinter = Pick<
  UvPrinter,
  'basePath' | 'cisScanResPath' | 'fileHelper' | 'logInfo' | 'logWarn' | 'logError'
>;

const TAG = '[pv220][cis-scan][FileStorage]';

/** Whether the path stays below the folder from which it starts. */
export function isSafeRelativePath(path: unknown): path is string {
  // Absolute paths and drive letters are refused first. Then "./a//b" passes with the parts a and
  // b, "." fails as no part is left, and "a/../b" fails although it would end inside the folder.
  if (typeof path !== 'string' || !path.trim() || /^([/\\]|[a-z]:)/i.test(path)) return false;
  const parts = path.split(/[/\\]/).filter((part) => part && part !== '.');
  return parts.length > 0 && !parts.includes('..');
}

/** Files in the printer's folder for scans. All paths are full ones. */
export class FileStorage {
  constructor(private readonly ext: FilePrinter) {}

  /**
   * Looked up on each use, so a missing helper surfaces as an error in the operation that needs
   * it, not in the constructor.
   */
  private get files(): PhoneFiles {
    const { fileHelper } = this.ext as { fileHelper?: object };
    if (!fileHelper) throw new Error(`${TAG} ext.fileHelper unavailable`);
    return fileHelper as PhoneFiles;
  }

  /**
   * The details, among them the caught error, go only to the log. The thrown error carries just
   * the text.
   */
  private fail(what: string, text: string, ...details: unknown[]): never {
    this.ext.logError(`${TAG} ${what} failed`, ...details);
    throw new Error(text);
  }

  async readJSON<T = unknown>(path: string): Promise<T | null> {
    // Null can also mean that the check itself failed, as exists answers false then. Unreadable or
    // malformed content throws instead.
    if (!(await this.exists(path))) {
      this.ext.logWarn(`${TAG} file not found`, path);
      return null;
    }
    try {
      const { files } = this;
      if (!files.read2Buffer) throw new Error('fileHelper.read2Buffer unavailable');
      return JSON.parse(new TextDecoder().decode(await files.read2Buffer(path)));
    } catch (error) {
      return this.fail('readJSON', `Failed to read JSON: ${path}`, path, error);
    }
  }

  /**
   * Reads what was written: a full phone may report a write that it hasn't done. Its kit would then calibrate the printer by
   * the old file, which may be another printer's.
   */
  async writeJSON(path: string, value: unknown): Promise<void> {
    // Made outside the try block, so a value that JSON can't express, such as a cyclic one, throws
    // its own TypeError before anything is written.
    const text = JSON.stringify(value, null, 2);
    const write = async () => {
      const { files } = this;
      // Only the first operation present is tried. If it fails, the write fails, without a second
      // attempt through the others.
      if (files.writeJson) assertDone(await files.writeJson(path, value));
      else if (files.write) assertDone(await files.write(path, text));
      else if (files.writeData) assertDone(await files.writeData(path, new TextEncoder().encode(text)));
      else throw new Error('fileHelper missing writeJson/write/writeData');
      // Compared with the parsed text and not with the value, as JSON drops some things: { a: 1,
      // b: undefined } comes back as { a: 1 } and would otherwise count as different.
      assertDone(isSameData(await this.readJSON(path), JSON.parse(text)));
    };
    try {
      // The removal passed here is bound to the folder for scans. For a path elsewhere it logs and
      // removes nothing.
      await writeWhole({ removeSync: () => this.delete(path) }, path, write);
    } catch (error) {
      this.fail('writeJSON', `Failed to write JSON: ${path}`, path, error);
    }
  }

  async exists(path: string): Promise<boolean> {
    try {
      // Without await, a rejection would pass by the catch block below.
      return await this.files.exists(path);
    } catch (error) {
      this.ext.logError(`${TAG} exists failed`, path, error);
      return false;
    }
  }

  /** Nothing to do, as writing a file creates its folders. */
  async ensureDir(path: string): Promise<void> {
    this.ext.logInfo(`${TAG} ensureDir noop (writeData auto-creates)`, path);
  }

  /** Deletes only what lies below the folder for scans. */
  async delete(path: string): Promise<void> {
    // The slash at the end matters: with the root "/a/scan/", neither "/a/scan2/x" nor the folder
    // "/a/scan" itself can be deleted.
    const root = `${this.ext.cisScanResPath}/`;
    if (!path.startsWith(root) || !isSafeRelativePath(path.slice(root.length))) {
      this.ext.logError(`${TAG} delete skipped: unsafe path`, path);
      return;
    }
    try {
      const { files } = this;
      // Asks the helper directly, because this class's own exists would turn a failed check into
      // "nothing to delete".
      if (!(await files.exists(path))) return;
      if (files.remove) await files.remove(path);
      else if (files.deleteDictory) await files.deleteDictory('temporary', path);
      else throw new Error('fileHelper missing remove/deleteDictory');
    } catch (error) {
      this.fail('delete', `Failed to delete: ${path}`, path, error);
    }
  }

  deleteDir(path: string): Promise<void> {
    return this.delete(path);
  }

  async copyFile(srcPath: string, destPath: string): Promise<void> {
    // A missing source is no error: the call settles normally and the target stays as it was.
    if (!(await this.exists(srcPath))) {
      this.ext.logWarn(`${TAG} copyFile: src not found`, srcPath);
      return;
    }
    try {
      const { files } = this;
      if (files.copy) assertDone(await files.copy(srcPath, destPath));
      else if (files.copyFile) assertDone(await files.copyFile(srcPath, destPath));
      else throw new Error('fileHelper.copy/copyFile unavailable');
    } catch (err) {
      const text = `Failed to copy file: ${srcPath} -> ${destPath}`;
      this.fail('copyFile', text, { srcPath, destPath, err });
    }
  }

  async listDir(path: string): Promise<string[] | null> {
    const { files } = this;
    const list = files.readDir ?? files.readdirSync;
    if (!list) throw new Error('fileHelper.readDir/readdirSync unavailable');
    // The function was taken off its object, so it needs the helper back as its this.
    const names = await list.call(files, path);
    return Array.isArray(names) ? names : null;
  }

  async copyDir(srcPath: string, destPath: string): Promise<void> {
    if (!(await this.exists(srcPath))) {
      this.ext.logWarn(`${TAG} copyDir: src not found`, srcPath);
      return;
    }
    try {
      const names = await this.listDir(srcPath);
      if (!names) throw new Error(`not a directory: ${srcPath}`);
      // Entries are copied one after another. The first failure ends the copying and leaves the
      // earlier copies in place. An empty folder leaves nothing at the target.
      for (const name of names) {
        const [from, to] = [`${srcPath}/${name}`, `${destPath}/${name}`];
        if (await this.isDirectory(from)) await this.copyDir(from, to);
        else await this.copyFile(from, to);
      }
    } catch (err) {
      this.fail('copyDir', `Failed to copy dir: ${srcPath} -> ${destPath}`, { srcPath, destPath, err });
    }
  }

  async isDirectory(path: string): Promise<boolean> {
    try {
      if (!(await this.exists(path))) return false;
      const { files, ext } = this;
      // On some phones, listing a file is logged as a fault.
      if (files.statFile && path.startsWith(`${ext.basePath}/`)) {
        // With the base path "/app", "/app/scan/1" becomes "scan/1"; the extra 1 drops the slash.
        // No answer counts as no folder.
        return (await files.statFile(path.slice(ext.basePath.length + 1)))?.isDirectory() === true;
      }
      return (await this.listDir(path)) !== null;
    } catch {
      return false;
    }
  }
}

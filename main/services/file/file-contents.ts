import { byteText } from '@/common/byte-text';
import { askTwice } from '@/common/timing';
import { hasWhole, replaceWholeJson } from '@/common/whole-file';
import { getLocalServerBase } from '../../bridge/local-server';
import { createLogger } from '../../bridge/logger';
import { base64ToBinary, blobToDataURL } from './data-forms';
import { FileClient } from './file-client';
import { placeInAppFolder, toHomePath } from './file-paths';
import { fetchLocalFile, getWriteBase, postToLocalServer, type SaveAnswer } from './local-server-files';

const logger = createLogger('[VyxFileHelper]');

/** A longer text is a program, a shorter one the path of a program file. */
const MAX_PATH_LENGTH = 100;

export const SAVE_FAILED = 'save file fail';

type WriteOptions = string | { encoding?: string; mode?: unknown; flag?: unknown };

/** The contents of the phone's files, read and written through its local server. */
export class FileContents extends FileClient {
  /** Files that could not be read, so their contents are unknown. */
  private readonly unread = new Set<string>();

  fetchFile(path: string, asBytes?: true): Promise<ArrayBuffer>;
  fetchFile(path: string, asBytes: false): Promise<Blob>;
  fetchFile(path: string, asBytes = true): Promise<ArrayBuffer | Blob> {
    return fetchLocalFile<ArrayBuffer | Blob>(path, (response) =>
      asBytes ? response.arrayBuffer() : response.blob(),
    );
  }

  read2Buffer(path: string): Promise<ArrayBuffer> {
    return this.fetchFile(path);
  }

  read2Blob(path: string): Promise<Blob> {
    return this.fetchFile(path, false);
  }

  async read2Str(path: string): Promise<string> {
    return new TextDecoder().decode(await this.fetchFile(path));
  }

  read(path: string, encoding?: string): Promise<string | ArrayBuffer> {
    return encoding === 'utf8' || encoding === 'utf-8' ? this.read2Str(path) : this.read2Buffer(path);
  }

  readBlob(path: string): Promise<Blob> {
    const fixed = this.checkAndfixFilePath(path);
    logger.log('readBlob', path, fixed);
    return this.read2Blob(fixed);
  }

  async readString(path: string): Promise<string> {
    return this.read2String(this.checkAndfixFilePath(path));
  }

  async read2JSON<T = unknown>(path: string): Promise<T> {
    return JSON.parse(await this.read2String(path));
  }

  readJSON<T = unknown>(path: string): Promise<T> {
    return this.read2JSON<T>(path);
  }

  async readGcode(programOrPath: string): Promise<string> {
    if (programOrPath.length > MAX_PATH_LENGTH) return programOrPath;
    return this.read2Str(toHomePath(programOrPath));
  }

  /** Returns an empty record if the file is missing or can't be read. */
  readonly readProcessParam = async (path: string): Promise<unknown> => {
    const file = this.getPath(path);
    const read = async () => ((await hasWhole(this, file)) ? this.readOrSetAside(file) : {});
    try {
      // Asked twice, as the file is missing for a moment while it is replaced by a new one.
      const data = await askTwice(read);
      this.unread.delete(file);
      return data;
    } catch (error) {
      this.unread.add(file);
      logger.error('==>readProcessParam error ', error);
      return {};
    }
  };

  readDeviceData(path: string): Promise<unknown> {
    return this.readProcessParam(path);
  }

  /**
   * Replaces a file that `readProcessParam` reads. Fails if it could not be read, as it may contain more than the caller
   * knows.
   */
  async replaceJSON(path: string, data: unknown): Promise<void> {
    const file = this.getPath(path);
    if (this.unread.has(file)) throw new Error(`not saved: ${file} could not be read`);
    await replaceWholeJson(this, file, (part) => this.writeJSON(part, data));
  }

  async writeProcessParam(data: unknown, path: string): Promise<void> {
    await this.replaceJSON(path, data).catch((error) => logger.error('==>writeProcessParam ', error));
  }

  async writeDeviceData(data: unknown, path: string): Promise<void> {
    await this.replaceJSON(path, data).catch((error) => logger.error('==>writeDeviceData ', error));
  }

  /**
   * Sends the body to the local server. For the area "fullpath" the path is a whole path, for "temporary" a file name. The
   * answer contains the path of the saved file.
   */
  saveFileWithFetch(
    area: string,
    path: string,
    body: BodyInit,
    isAppend = false,
    base = getLocalServerBase(),
  ): Promise<SaveAnswer> {
    return postToLocalServer(base, { type: area, path, isAppend }, body);
  }

  /** With mode "copy", `data` is the path of the file to copy. */
  async writeData(path: string, data: unknown, mode?: unknown): Promise<unknown> {
    if (mode === 'copy') return this.copyFile(data as string, path);
    const fullPath = placeInAppFolder(path);
    if (fullPath !== path) logger.log('writeData 相对路径', path);
    try {
      return await this.writeFullPath(fullPath, data);
    } catch (error) {
      if (!(data instanceof Blob)) throw error;
      return this.saveImageWithFullPath(fullPath, await blobToDataURL(data));
    }
  }

  writeJson(path: string, data: unknown): Promise<unknown> {
    return this.writeData(path, JSON.stringify(data));
  }

  async write(path: string, data: unknown, options?: WriteOptions): Promise<SaveAnswer> {
    logger.log('--- filehepler write fp: ', path, '/');
    const isFullPath = path.startsWith('/') || path.startsWith('localhost/');
    if (!isFullPath) logger.log('write 相对路径', path);
    return this.writeFullPath(isFullPath ? path : this.getPath(path), decode(data, options));
  }

  saveData(path: string, data: unknown): Promise<SaveAnswer> {
    return this.writeFullPath(this.checkAndfixFilePath(path), data);
  }

  writeDataToNative(path: string, data: unknown): Promise<SaveAnswer> {
    return this.writeFullPath(path, data, getWriteBase(globalThis.serverIp));
  }

  getAiImg(a: string, b: string, c: string): Promise<string> {
    return this.read2Str(this.getPath(`aiImages/${a}/${b}/${c}`));
  }

  async saveAiImg(a: string, b: string, c: string, data: BodyInit): Promise<string | undefined> {
    const path = this.getPath(`aiImages/${a}/${b}/${c}`);
    let saved: SaveAnswer | undefined;
    try {
      saved = await this.saveFileWithFetch('fullpath', path, data);
      return saved.result ? saved.filePath : undefined;
    } finally {
      // If the phone's storage is full, a part of the picture remains, which would pass for the whole.
      if (!saved?.result) await this.removeSync(path).catch(() => undefined);
    }
  }

  deleteAiImg(a: string, b: string): Promise<unknown> {
    return this.delete(this.getPath(`aiImages/${a}/${b}`));
  }

  deleteAllAiImgs(): Promise<unknown> {
    return this.delete(this.getPath('aiImages'));
  }

  dataToUnit8Array(data: ArrayBuffer): Uint8Array<ArrayBuffer> {
    return new Uint8Array(data);
  }

  dataToString(bytes: Uint8Array): string {
    return byteText(bytes);
  }

  base64ToBinary(text: string): Uint8Array<ArrayBuffer> {
    return base64ToBinary(text);
  }

  fileOrBlobToDataURL(blob: Blob): Promise<string> {
    return blobToDataURL(blob);
  }

  /** A damaged file is renamed and kept, so that somebody can still repair it. */
  private async readOrSetAside(file: string): Promise<unknown> {
    const text = await this.read2Str(file);
    try {
      return JSON.parse(text || '{}') ?? {};
    } catch (error) {
      logger.error('damaged file', file, error);
      await this.rename(file, `${file}.damaged-${Date.now()}`);
      return {};
    }
  }

  private async writeFullPath(path: string, data: unknown, base?: string): Promise<SaveAnswer> {
    const answer = await this.saveFileWithFetch('fullpath', path, data as BodyInit, false, base);
    if (answer.result === false) throw new Error(SAVE_FAILED);
    return answer;
  }
}

function decode(data: unknown, options?: WriteOptions): unknown {
  if (!options || typeof data !== 'string') return data;
  const { encoding, mode, flag } = typeof options === 'string' ? { encoding: options } : options;
  if (encoding === 'base64') return base64ToBinary(data);
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the text as others search for it
  if (encoding || mode || flag) logger.error('unsupport opts: ${opts}');
  return data;
}

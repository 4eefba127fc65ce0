/** What extensions use of the phone's file service. Relative paths start at the app data folder. */
export interface FileHelper {
  copy(source: string, target: string, options?: { overwrite?: boolean }): Promise<unknown>;
  copyFileToNewFile(options: { oldFile: string; newFile: string }): Promise<unknown>;
  resizeAndSaveImage(source: string, target: string, width: number, height: number): Promise<unknown>;
  /**
   * Whether a file or folder exists. If the phone's answer gets lost, it is asked again, and after that this throws: a
   * caller that took no answer for "no" would overwrite the file, or go on without it.
   */
  exists(path: string): Promise<boolean>;
  /** The names in a folder. */
  readdirSync(folder: string): Promise<string[]>;
  calculateMd5(path: string): Promise<string>;
  read2Str(path: string): Promise<string>;
  read2Buffer(path: string): Promise<ArrayBuffer>;
  read2String(path: string): Promise<string>;
  readString(path: string): Promise<string>;
  readBlob(path: string): Promise<Blob>;
  read2JSON<T = unknown>(path: string): Promise<T>;
  /** Texts of more than 100 characters are taken for the program itself, shorter ones for the path of a file. */
  readGcode(programOrPath: string): Promise<string>;
  write(path: string, data: unknown, options?: string | { encoding?: string }): Promise<unknown>;
  writeData(path: string, data: unknown, mode?: 'copy'): Promise<unknown>;
  save(path: string, content: unknown, options?: object): Promise<unknown>;
  saveFileWithFetch(
    area: string,
    path: string,
    body: BodyInit,
  ): Promise<{ result: boolean; filePath: string }>;
  /** Both paths start at the app data folder. */
  zipDir(folder: string, archive: string): Promise<unknown>;
  /** Unpacks a gzipped tar archive. */
  unzipGzToDir(archive: string, folder: string): Promise<unknown>;
  /** In bytes. */
  getFileSize?(path: string): Promise<number>;
  /** The size in bytes, and the time of the last change. Undefined for a missing file. */
  statFile(path: string): Promise<{ size: number; mtimeMs?: number } | undefined>;
  deleteDictory(area: string, path: string): Promise<unknown>;
  /** A file that is not there counts as removed. */
  removeSync(path: string): Promise<unknown>;
  /** Both are full paths, and there must be no file at the new one. */
  rename(path: string, newPath: string): Promise<unknown>;
  emptyAppDirSync(path: string, flag?: boolean): Promise<unknown>;
  shareGCode(program: string, fileName: string, head?: string, tail?: string): Promise<unknown>;
}

/** Plain file operations on absolute paths. */
export interface FileSystem {
  readJSON<T = unknown>(path: string): Promise<T>;
  emptyDirSync(path: string): Promise<unknown>;
}

/*
 * Gives the page its file system: reading, writing, copying, moving and deleting. Paths from the
 * page are turned into places on disk by `files`, and the work is left to Node. Methods that
 * differ in name alone share one of the handlers `write`, `remove` and `copy`. Archives, images,
 * pickers, projects and transfers are spread in last, so a method of theirs would replace one of
 * the same name here.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { access, copyFile, cp, mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { succeeds } from '@/common/timing';
import { APP_FOLDER, TEMP_FOLDER } from '../files';
import { answer, type NativeService, type PhoneContext } from '../service';
import { archiveMethods } from './xfile-archives';
import { imageMethods } from './xfile-images';
import { pickerMethods } from './xfile-pickers';
import { projectMethods } from './xfile-projects';
import { transferMethods } from './xfile-transfers';

/** A byte array arrives as a record by index, as it was sent as JSON. */
type Content = string | Record<number, number>;

/**
 * The record { 0: 72, 1: 105 } becomes the bytes 72 and 105. Order is kept because JavaScript
 * lists integer keys in ascending order.
 */
const toBytes = (content: Content) =>
  typeof content === 'string' ? content : Uint8Array.from(Object.values(content));

export function xfile(phone: PhoneContext): NativeService {
  const { files } = phone;

  // Builds a handler for one flag: 'w' replaces the content of the file, 'a' adds to its end.
  const write =
    (flag: 'w' | 'a') =>
    async ([path, content]: [string, Content]) => {
      await files.write(path, toBytes(content), flag);
      return true;
    };

  /** Fails if the file does not exist. */
  const remove = async ([path]: [string]) => {
    await access(files.onDisk(path));
    await files.remove(path);
    return true;
  };

  // Takes files and whole folders. Without the third argument an existing target is overwritten;
  // with false it makes the copy fail instead of being silently kept.
  const copy = async ([source, target, overwrite = true]: [string, string, boolean?]) => {
    await cp(files.onDisk(source), await files.target(target), {
      recursive: true,
      force: overwrite,
      errorOnExist: !overwrite,
    });
    return true;
  };

  return {
    getAppPath: answer(APP_FOLDER),
    exists: ([path]: [string]) => succeeds(access(files.onDisk(path))),
    statFile: async ([path]: [string]) => {
      const info = await stat(files.onDisk(path));
      const { mtimeMs, birthtimeMs, size } = info;
      return { isFile: info.isFile(), isDirectory: info.isDirectory(), mtimeMs, birthtimeMs, size };
    },
    // The arguments may mix paths and lists of paths: 'a' and ['b', 'c'] give the sum of three
    // sizes. No paths give 0, and one missing file fails the whole call.
    getFilesSize: async (paths: (string | string[])[]) => {
      const sizes = paths.flat().map(async (path) => (await stat(files.onDisk(path))).size);
      return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
    },
    readdirSync: ([path]: [string]) => readdir(files.onDisk(path)),
    read2String: ([path]: [string]) => readFile(files.onDisk(path), 'utf8'),
    calculateMd5: async ([path]: [string]) => {
      const hash = createHash('md5');
      // The file is streamed through the hash, so a large one need not fit into memory. The digest
      // may be taken only after the stream has ended.
      await pipeline(createReadStream(files.onDisk(path)), hash);
      return hash.digest('hex');
    },

    save: write('w'),
    writeGCode: write('w'),
    writeJSON: write('w'),
    appendFileSync: write('a'),
    copy,
    copyFile: async ([source, target]: [string, string]) => {
      await copyFile(files.onDisk(source), await files.target(target));
      return true;
    },
    copyFileToTemporaryPath: async ([path]: [string]) => {
      // Just the last part of the path is kept, so files of the same name from different folders
      // replace each other here.
      const target = `${TEMP_FOLDER}/${basename(path)}`;
      await copy([path, target]);
      return target;
    },
    rename: async ([from, to]: [string, string]) => {
      await rename(files.onDisk(from), await files.target(to));
      return true;
    },

    removeSync: remove,
    removeFileSync: remove,
    delete: remove,
    // In the area 'temporary' the path "a/b" is taken from the temporary folder, unless it already
    // starts with the app's folder. In other areas it is used as it is.
    deleteDictory: ([area, path]: [string, string]) =>
      remove([area === 'temporary' && !path.startsWith(APP_FOLDER) ? `${TEMP_FOLDER}/${path}` : path]),
    emptyDirSync: async ([path]: [string]) => {
      // With `force` a missing folder is no error, so the call ends with an empty folder whether
      // or not there was one.
      await rm(files.onDisk(path), { recursive: true, force: true });
      await mkdir(files.onDisk(path), { recursive: true });
      return true;
    },

    /** Where a resource that comes with the app lies, for example "icc/AdobeRGB1998.icc". */
    buildResources: ([path]: [string]) => files.fullPath(`${APP_FOLDER}/resources/${path}`),

    ...archiveMethods(phone),
    ...imageMethods(phone),
    ...pickerMethods(phone),
    ...projectMethods(phone),
    ...transferMethods(phone),
  };
}

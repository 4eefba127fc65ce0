/*
 * Packs, unpacks and joins files for the page. Source paths are turned into disk paths with
 * files.onDisk, while the path of a new file comes from files.target. The actual archive formats
 * are left to the helpers from archives.
 */
import { appendFile, readFile, writeFile } from 'node:fs/promises';
import { extractTarGz, extractZip, folderMembers, members, writeTar, writeZip } from '../archives';
import type { NativeService, PhoneContext } from '../service';

/** Whatever packs files answers without data, as on some phones. */
export const archiveMethods = ({ files }: PhoneContext): NativeService => ({
  createTarFile: async ([paths, target]: [string[], string]) => {
    await writeTar(await members(paths.map((path) => files.onDisk(path))), await files.target(target));
  },
  createZipFile: async ([folder, target]: [string, string]) => {
    // The folder is listed before the target is asked for, so a folder that can't be listed fails
    // the call first.
    const list = await folderMembers(files.onDisk(folder));
    await writeZip(list, await files.target(target));
  },
  zipFiles: async ([paths, target]: [string[], string]) => {
    await writeZip(await members(paths.map((path) => files.onDisk(path))), await files.target(target));
  },
  unzipFile: async ([archive, folder]: [string, string]) => {
    // The folder stays a phone path; files goes along with it to the helper.
    await extractZip(files.onDisk(archive), files, folder);
    return true;
  },
  unzipGzToDir: async ([archive, folder]: [string, string]) => {
    await extractTarGz(files.onDisk(archive), files, folder);
    return true;
  },
  /** Joins the files, one after the other, into one file. */
  combineFiles: async ([paths, target]: [string[], string]) => {
    const file = await files.target(target);
    // Starts from an empty file, since appendFile would add to an earlier result. For the same
    // reason the target must not be one of the paths: it would be emptied before it is read.
    await writeFile(file, '');
    for (const path of paths) await appendFile(file, await readFile(files.onDisk(path)));
  },
});

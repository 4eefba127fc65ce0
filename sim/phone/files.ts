import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';

/** The app's own folder; a relative path begins here. */
export const APP_FOLDER = '/AppData';
export const TEMP_FOLDER = '/AppTemp';
/** The user's own files: the pickers offer them, and the album and shared files are stored here. */
export const USER_FOLDER = '/Pictures';

const NO_ROOM = 'no space left on the phone';

/** The phone's file system: real files, all below one folder of the computer. */
export class PhoneFiles {
  /** How many more files can be written. Of the next one, a full phone only stores half. */
  room = Number.POSITIVE_INFINITY;

  constructor(readonly root: string) {}

  /** The phone's full path for any form that the page uses: "/AppData/a", "AppData/a", "localhost/AppData/a", "a". */
  fullPath(path: string): string {
    const bare = path.replace(/^\/?localhost\//, '/');
    const isFull = bare.startsWith('/') || `${bare}/`.startsWith(`${APP_FOLDER.slice(1)}/`);
    // The path is joined to the root, where ".." has no effect: no path leaves the phone's folder.
    return posix.join('/', isFull ? bare : `${APP_FOLDER}/${bare}`);
  }

  /** Where a path of the phone lies on the computer. */
  onDisk(path: string): string {
    return join(this.root, this.fullPath(path));
  }

  /** As `onDisk`, but also creates the folder for the file. */
  async target(path: string): Promise<string> {
    if (this.room-- <= 0) throw new Error(NO_ROOM);
    const file = this.onDisk(path);
    await mkdir(dirname(file), { recursive: true });
    return file;
  }

  async makeFolder(path: string): Promise<void> {
    await mkdir(this.onDisk(path), { recursive: true });
  }

  async write(path: string, content: string | Uint8Array, flag: 'w' | 'a' = 'w'): Promise<void> {
    const isFull = this.room <= 0;
    if (isFull) this.room = 1;
    await writeFile(await this.target(path), isFull ? content.slice(0, content.length / 2) : content, {
      flag,
    });
    if (isFull) throw new Error(NO_ROOM);
  }

  async remove(path: string): Promise<void> {
    await rm(this.onDisk(path), { recursive: true, force: true });
  }
}

/*
 * Answers file dialogs and share requests without a person. Both the dialog and the photo methods
 * go through pick, which lists the user folder, filters it by extension and sorts it by time of
 * change. Sharing only writes a line to the console and reports success.
 */
import { readdir, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { USER_FOLDER } from '../files';
import type { NativeService, PhoneContext } from '../service';

interface DialogOptions {
  filters?: { extensions: string[] }[];
  /** If set, the answer is a list of at most so many paths. */
  selectionLimit?: number;
}

/** Simulates a user who picks the newest files of the phone's "Pictures" folder and shares whatever is offered. */
export function pickerMethods({ files }: PhoneContext): NativeService {
  async function pick(extensions: string[] = []): Promise<string[]> {
    // An empty list of extensions lets every name through. Otherwise 'A.PNG' is compared as 'png',
    // so the extensions must be in lower case and without the dot.
    const names = (await readdir(files.onDisk(USER_FOLDER))).filter(
      (name) => extensions.length === 0 || extensions.includes(extname(name).slice(1).toLowerCase()),
    );
    if (names.length === 0) throw new Error(`put a file into ${files.onDisk(USER_FOLDER)} to have it picked`);
    const found = names.map((name) => `${USER_FOLDER}/${name}`);
    // The times are fetched beforehand because a sort's comparison can't wait for stat. They stand
    // in the same order as found.
    const times = await Promise.all(found.map(async (path) => (await stat(files.onDisk(path))).mtimeMs));
    // Later times come first: a file changed at 300 goes before one changed at 100.
    return found.sort((a, b) => times[found.indexOf(b)]! - times[found.indexOf(a)]!);
  }

  const share = async ([path]: [string]) => {
    console.log(`[phone] the app shares ${basename(path)}: ${files.onDisk(path)}`);
    return true;
  };

  return {
    openDialog: async ([{ filters, selectionLimit }]: [DialogOptions]) => {
      // Several filters are merged into one list. Without filters pick gets undefined and accepts
      // any extension.
      const paths = await pick(filters?.flatMap(({ extensions }) => extensions));
      // A limit of 1 still gives a list, with one path; only a missing limit gives a bare path.
      return selectionLimit === undefined ? paths[0] : paths.slice(0, selectionLimit);
    },
    // The first entry exists, as pick throws when nothing matches.
    selectPhoto: async () => (await pick(['png', 'jpg', 'jpeg']))[0],
    selectPhotoFromSystem: async () => (await pick(['png', 'jpg', 'jpeg']))[0],
    shareFile: share,
    shareGCode: share,
    shareVYX: share,
  };
}

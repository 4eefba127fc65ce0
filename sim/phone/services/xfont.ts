/*
 * Lists the fonts of a folder as full paths, picked by their file extension in upper or lower
 * case; the folder is fixed for one method and given by the page for the others.
 */
import { readdir } from 'node:fs/promises';
import type { PhoneFiles } from '../files';
import type { NativeService, PhoneContext } from '../service';

async function fontFiles(files: PhoneFiles, folder: string): Promise<string[]> {
  // A folder that can't be read counts as one without fonts.
  const names = await readdir(files.onDisk(folder)).catch(() => []);
  return names
    .filter((name) => /\.(ttf|otf|woff2?)$/i.test(name))
    .map((name) => files.fullPath(`${folder}/${name}`));
}

export const xfont = ({ files }: PhoneContext): NativeService => ({
  getFontPaths: () => fontFiles(files, 'fonts'),
  getT7kCustomFonts: ([folder]: [string]) => fontFiles(files, folder),
  getAllFontsInfo: ([folder]: [string]) => fontFiles(files, folder),
});

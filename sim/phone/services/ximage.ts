/*
 * Deletes pictures, and makes temporary copies of them together with their measured size.
 */
import { copyFile, readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { uuid } from '@/common/ids';
import { TEMP_FOLDER } from '../files';
import { imageSize } from '../image-size';
import type { NativeService, PhoneContext } from '../service';

export const ximage = ({ files }: PhoneContext): NativeService => ({
  imageDel: async ([path]: [string]) => {
    await files.remove(path);
    return true;
  },
  /** A copy in its full size: a desktop has room for it. */
  imageOptimize: async ([path]: [string]) => {
    // The id in front keeps copies of equally named pictures apart, so a second call does not
    // overwrite the first one's file.
    const tmpPath = `${TEMP_FOLDER}/${uuid()}-${basename(path)}`;
    await copyFile(files.onDisk(path), await files.target(tmpPath));
    return { tmpPath, meta: imageSize(await readFile(files.onDisk(path))) };
  },
});

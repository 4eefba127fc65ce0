/*
 * Measures, saves and copies pictures among the phone's files. Resizing, compressing, the album
 * and the canvas shots all share one plain copy. Canvas shots get their place from shotPath, so
 * that saving and looking up agree on it.
 */
import { copyFile, readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { USER_FOLDER } from '../files';
import { imageSize } from '../image-size';
import type { NativeService, PhoneContext } from '../service';

/** Pictures keep their full size here: a desktop has room for them. */
export function imageMethods({ files }: PhoneContext): NativeService {
  const copy = async ([source, target]: [string, string]) => {
    // A file that already exists at the target is overwritten.
    await copyFile(files.onDisk(source), await files.target(target));
    return true;
  };
  // Project 5 and canvas 2 give canvas-shots/5/2.png, completed by files.fullPath. Nothing checks
  // that the picture exists.
  const shotPath = (project: unknown, canvas: unknown) =>
    files.fullPath(`canvas-shots/${project}/${canvas}.png`);

  return {
    getImagePixelSize: async ([path]: [string]) => imageSize(await readFile(files.onDisk(path))),
    resizeAndSaveImage: copy,
    compressImage: copy,
    /** Takes a data address or plain Base64. */
    saveImage: async ([path, data]: [string, string]) => {
      // Cuts a data address after its first comma: 'data:image/png;base64,AAAA' leaves 'AAAA'.
      // Plain Base64 has no such start and stays whole.
      await files.write(path, Buffer.from(data.replace(/^data:.*?,/, ''), 'base64'));
      return true;
    },
    saveImageToAlbum: ([path]: [string]) => copy([path, `${USER_FOLDER}/${basename(path)}`]),
    saveMultiCanvasShotImg: ([project, canvas, path]: [unknown, unknown, string]) =>
      copy([path, shotPath(project, canvas)]),
    getMultiCanvasShotImgPath: ([project, canvas]: [unknown, unknown]) => shotPath(project, canvas),
  };
}

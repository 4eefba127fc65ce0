import type { Cm420Ext } from '../device/cm420-ext';
import { headOf } from '../heads';

/** The pictures, and the files by which the algorithm kit corrects them. All lie in the one folder that the kit reads. */
export const photoFiles = {
  localSrc: 'local_src.jpg',
  localCorrect: 'local_correct.jpg',
  globalSrc: 'global_src.jpg',
  globalCorrect: 'global_correct.jpg',
  globalCalib: 'global_calib.json',
  localCalib: 'local_calib.json',
  globalCam: 'global_cam.json',
  localCam: 'local_cam.json',
  headCalib: 'calib.json',
  stitchTarget: 'close_multiple/target.jpeg',
} as const;
export type PhotoFile = keyof typeof photoFiles;

/** Serial numbers come from the machine: a path in them must not lead out of the folder. */
export const localName = (serial: string) => String(serial).replace(/\.\.|[/\\]/g, '_');

/** The photo folder, relative to the app data folder. */
function photoFolder({ deviceInfo }: Pick<Cm420Ext, 'deviceInfo'>): string {
  return `CM420/${localName(deviceInfo.snCode || deviceInfo.sn || 'unknown')}/photo`;
}

export const photoFolderPath = (ext: Cm420Ext) => `${ext.appDataPath}/${photoFolder(ext)}`;
export const photoPath = (ext: Cm420Ext, file: PhotoFile) => `${photoFolderPath(ext)}/${photoFiles[file]}`;

export const DEFAULT_HEAD = 'DEFAULT';

/** The folder on the machine with the files of its head. */
export const headFolderOf = (ext: Pick<Cm420Ext, 'deviceInfo'>) => headOf(ext).sn || DEFAULT_HEAD;

export const removeFile = (ext: Cm420Ext, path: string) => ext.fileHelper.emptyAppDirSync(path);

/*
 * Describes the phone's file operations as a table in which each entry makes one request. An entry
 * joins a typed signature with a duration in milliseconds and, where needed, another method name,
 * a function that arranges the parameters, and a check of the answer. Parameters travel by
 * position, so their order is part of the agreement with the phone. Paths are converted by
 * different helpers or not at all, which makes it necessary to look at the entry before choosing
 * the form of a path.
 */
import { assertDone } from '@/common/whole-file';
import { toAppPath } from '../../bridge/app-home';
import { call } from '../native-client';
import { placeInAppFolder, toHomePath } from './file-paths';

type OnPath = (path: string) => unknown;
type OnTwoPaths = (source: string, target: string) => unknown;
/**
 * Within this module the name hides TypeScript's built-in Pick.
 */
type Pick = () => string;

/**
 * 30 × 60 × 1000 ms. Used where a person has to choose or share something, which can take far
 * longer than a file operation.
 */
const HALF_AN_HOUR = 1_800_000;

/**
 * Converts both paths, for an operation that expects source and target in the same form.
 */
const toAppPaths = (source: string, target: string) => [toAppPath(source), toAppPath(target)];

interface ImageSize {
  width: number;
  height: number;
}

/**
 * All three paths get the app folder treatment when the request is built, so pass them without
 * converting them first.
 */
export interface ProcessImagesOptions extends ImageSize {
  path1: string;
  path2: string;
  outPut: string;
  x: number;
  y: number;
  zoomFactor?: number;
}

/**
 * The names exist only on this side; the phone receives four bare numbers.
 */
export interface CorrectGcodeOptions {
  power: number;
  focalLen: number;
  offsetX: number;
  offsetY: number;
}

/**
 * Fails if the phone reports a failure. A half-written program or document must not pass for a whole one, nor the last photo
 * of a bed for a new one.
 */
const check = assertDone;

/**
 * The operations of the phone's file service that need only one request. Some paths are sent with the app data folder in
 * front, others are not. The phone relies on this, so don't unify it.
 */
export const fileCalls = {
  // Files and folders
  rename: call<OnTwoPaths>(5000, { check }),
  copy: call<(source: string, target: string, options?: { overwrite?: boolean }) => unknown>(20_000, {
    // Unless told otherwise, the request asks for an existing target to be overwritten. The empty
    // default object lets callers leave the options out.
    params: (source, target, { overwrite = true } = {}) => [source, target, overwrite],
    check,
  }),
  copyFile: call<OnTwoPaths>(50_000, { check }),
  copyFileToTemporaryPath: call<(path: string) => string>(10_000),
  /** The size of all files together, in bytes. */
  getFileSize: call<(paths: string | string[]) => number>(5000, {
    method: 'getFilesSize',
    // Accepts one path or several. The outer brackets matter: the phone gets a single parameter
    // that is a list, so 'a' is sent as [['a']] with the path placed in the app folder, and not as
    // one parameter per file.
    params: (paths) => [[paths].flat().map(placeInAppFolder)],
  }),
  calculateMd5: call<(path: string) => string>(20_000),
  readdirSync: call<(path: string) => string[]>(5000),
  emptyDirSync: call<OnPath>(5000),
  deleteDictory: call<(area: string, path: string) => unknown>(5000),

  // Contents
  read2String: call<(path: string) => string>(30_000),
  save: call<(path: string, content: unknown, options?: object) => unknown>(30_000, {
    // Always fills three positions, the last with undefined if there are no options.
    params: (path, content, options) => [path, content, options],
  }),
  writeJSON: call<(path: string, data: unknown) => unknown>(20_000, {
    // Text goes through unchanged, so JSON that is already serialized isn't quoted a second time.
    // Arrays and null are of type "object" as well and are serialized, null as "null".
    params: (path, data) => [path, typeof data === 'object' ? JSON.stringify(data) : data],
    check,
  }),
  writeGCode: call<(path: string, content: string, flag?: boolean) => unknown>(5000, {
    // The path is converted here, unlike in writeJSON, and the flag is sent as false if it is left
    // out.
    params: (path, content, flag = false) => [toHomePath(path), content, flag],
    check,
  }),
  appendFileSync: call<(path: string, content: string, flag?: boolean) => unknown>(5000, {
    // Converts the path just as writeGCode does, so a program can be started there and extended
    // here under the same path. Change both together.
    params: (path, content, flag = false) => [toHomePath(path), content, flag],
    check,
  }),
  buildResources: call<(name: string) => string>(5000),
  configureCorrectGcodeManifest: call<(options: CorrectGcodeOptions) => unknown>(5000, {
    // All four are numbers, so the compiler wouldn't notice if two of them changed places.
    params: ({ power, focalLen, offsetX, offsetY }) => [power, focalLen, offsetX, offsetY],
  }),
  unzipFile: call<(archive: string, folder: string) => unknown>(20_000, { check }),

  // Choosing and sharing files
  openDialog: call<(options: object) => string>(HALF_AN_HOUR),
  selectPhoto: call<Pick>(HALF_AN_HOUR),
  selectPhotoFromSystem: call<Pick>(HALF_AN_HOUR),
  shareFile: call<OnPath>(HALF_AN_HOUR),
  shareVYX: call<OnPath>(HALF_AN_HOUR),
  shareGCode: call<(program: string, fileName: string, head?: string, tail?: string) => unknown>(600_000, {
    // The program itself is passed, not a path to it. Head and tail keep their positions even when
    // they are undefined.
    params: (program, fileName, head, tail) => [program, fileName, head, tail],
  }),

  // Pictures
  saveImage: call<(path: string, data: string) => unknown>(5000, {
    // Converts the path first. The entry below uses the same method of the phone but sends its
    // path as given, so a full path belongs there.
    params: (path, data) => [toHomePath(path), data],
    check,
  }),
  saveImageWithFullPath: call<(path: string, data: string) => unknown>(5000, { method: 'saveImage', check }),
  saveImageToAlbum: call<OnPath>(5000),
  getImgSize: call<(path: string) => ImageSize>(5000, {
    method: 'getImagePixelSize',
    // The phone knows this operation under another name, and it gets the converted path.
    params: (path) => [toAppPath(path)],
  }),
  resizeAndSaveImage: call<(source: string, target: string, width?: number, height?: number) => unknown>(
    5000,
    { params: (source, target, width = 200, height = 200) => [source, target, width, height], check },
  ),
  compress: call<OnTwoPaths>(10_000, { method: 'compressImage', params: toAppPaths }),
  processImages: call<(options: ProcessImagesOptions) => unknown>(60_000, {
    // Eight parameters in a fixed order: three converted paths, then size, position and zoom. A
    // missing zoom factor is sent as 1.
    params: ({ path1, path2, outPut, width, height, x, y, zoomFactor = 1 }) => [
      ...[path1, path2, outPut].map(toAppPath),
      ...[width, height, x, y, zoomFactor],
    ],
  }),
  getMultiCanvasShotImgPath: call<(projectId: unknown, canvasId: unknown) => string>(30_000),

  // The user's projects
  getAllVyxFile: call(10_000),
  getVyxFileInfo: call<(id: unknown) => unknown>(5000),
  getVyxCloudFilePath: call<(id: unknown) => string>(2000),
  saveVyxFromPath: call<
    (id: unknown, vyxPath: string, c: unknown, shotPath: string, e: unknown, f?: unknown) => unknown
  >(30_000, {
    method: 'saveVYX',
    // Sent as saveVYX, always with six parameters; the last is an empty text if it is left out.
    params: (id, vyxPath, c, shotPath, e, f = '') => [id, vyxPath, c, shotPath, e, f],
  }),
  importVYX: call<(a: unknown, b: unknown) => unknown>(30_000),
  updateVYXShot: call<(id: unknown, shot: unknown) => unknown>(5000),
  copyVYX: call<(id: unknown) => unknown>(5000),
  renameVYX: call<(id: unknown, name: unknown) => unknown>(5000),
  deleteVYX: call<(id: unknown) => unknown>(5000),

  // The copy of the open project that the app saves by itself
  getTmpProjectInfo: call(5000),
  getTmpProjectPath: call<() => string>(5000),
  readTmpProject: call(5000),
  deleteTmp: call(5000),

  // Drafts
  getAllTempVyxFile: call(5000),
  saveTempVyxFromPath: call<
    (
      id: unknown,
      vyxPath: string,
      c: unknown,
      shotPath: string,
      e: unknown,
      f: unknown,
      g: unknown,
      h?: unknown,
    ) => unknown
  >(30_000, {
    method: 'saveTempVYX',
    // The counterpart for drafts takes eight parameters, and again only the last has a default.
    // The two lists differ in length, so they can't be swapped for each other.
    params: (id, vyxPath, c, shotPath, e, f, g, h = '') => [id, vyxPath, c, shotPath, e, f, g, h],
  }),
  updateTempVyxInfo:
    call<(id: unknown, b: unknown, c: unknown, d: unknown, e: unknown, f: unknown) => unknown>(30_000),
  deleteTempVYX: call<(id: unknown) => unknown>(5000, { params: (id) => [String(id)] }),
  deleteAllTempVyxFile: call(5000),

  // Cancels for transfers that the caller need not have started
  cancelUploadGcode: call(5000),
  cancelDownloadFile: call<(taskId: string) => unknown>(5000),
};

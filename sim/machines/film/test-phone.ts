/*
 * Gives tests a phone whose storage is a fresh temporary folder and whose native methods are
 * called directly. One PhoneFiles and one notices list go into a shared context, so the file
 * helper, the print and calibration kits and the processing service all work on the same files.
 * The wrappers turn the page's named options into the positional lists that the native methods
 * take. A test writes a project with openDesign, runs the methods on it, and calls close at the
 * end to delete the folder.
 */
import { cp, mkdtemp, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { succeeds } from '@/common/timing';
import { extractTarGz, members, writeZip } from '@/sim/phone/archives';
import { APP_FOLDER, PhoneFiles } from '@/sim/phone/files';
import type { NativeMethod, Notice, PhoneContext } from '@/sim/phone/service';
import { kwsProcessingService } from '@/sim/phone/services/kws-processing';
import { calibrationKit } from '@/sim/phone/services/xwasm-calibration';
import { printKit } from '@/sim/phone/services/xwasm-prints';
import { garmentDesign } from '../print-designs';

type Call = (...params: unknown[]) => Promise<unknown>;

/** The phone's part in a print, without the relay between it and the page. */
export interface TestPhone {
  /**
   * The same store that fileHelper and the native methods use, so a test can find a file's real
   * place with onDisk.
   */
  readonly files: PhoneFiles;
  /** The messages to the native screens. */
  readonly notices: Notice[];
  readonly fileHelper: object;
  readonly zqm: Record<string, Call>;
  readonly kwsProcessingService: Record<string, Call>;
  close(): Promise<void>;
}

/**
 * Calls a native method with its parameters as one list. Whatever the method pushes to the second
 * argument is dropped; the caller gets just the result.
 */
const direct = (method: unknown) => async (params: unknown[]) =>
  (method as NativeMethod)(params as never, { push() {} });

export async function startTestPhone(): Promise<TestPhone> {
  const root = await mkdtemp(join(tmpdir(), 'film-phone-'));
  const files = new PhoneFiles(root);
  const notices: Notice[] = [];
  // The cast hides that the context has these two fields and no others: a native method that reads
  // another one gets undefined.
  const context = { files, notices } as unknown as PhoneContext;
  const kit = { ...printKit(context), ...calibrationKit(context) };
  const native = kwsProcessingService(context);
  const exists = (path: string) => succeeds(stat(files.onDisk(path)));
  // A Blob has to become bytes first, because JSON.stringify would turn it into an empty object.
  // Strings and byte arrays are written as they are, and any other object as JSON: { a: 1 } is
  // stored as the text {"a":1}.
  const write = async (path: string, data: unknown) => {
    const content = data instanceof Blob ? new Uint8Array(await data.arrayBuffer()) : data;
    await files.write(
      path,
      typeof content === 'object' && !(content instanceof Uint8Array)
        ? JSON.stringify(content)
        : (content as string),
    );
  };
  const read = (path: string) => readFile(files.onDisk(path));
  return {
    files,
    notices,
    fileHelper: {
      exists,
      write,
      writeJSON: write,
      writeData: write,
      // Copies single files: without its recursive option, cp rejects a folder.
      copy: async (source: string, target: string) => cp(files.onDisk(source), await files.target(target)),
      // Success is true and a failure is a rejection, so callers don't get false.
      zipFiles: async (paths: string[], archive: string) => {
        await writeZip(await members(paths.map((path) => files.onDisk(path))), await files.target(archive));
        return true;
      },
      unzipGzToDir: (archive: string, folder: string) => extractTarGz(files.onDisk(archive), files, folder),
      rename: async (path: string, newPath: string) =>
        rename(files.onDisk(path), await files.target(newPath)),
      getFileSize: async (path: string) => (await stat(files.onDisk(path))).size,
      removeSync: (path: string) => files.remove(path),
      readdirSync: (path: string) => readdir(files.onDisk(path)),
      read2JSON: async (path: string) => JSON.parse(String(await read(path))),
      read2String: async (path: string) => String(await read(path)),
      // A Buffer can be a view into a larger block of memory. The copy has a buffer of its own,
      // with exactly the bytes of the file.
      read2Buffer: async (path: string) => new Uint8Array(await read(path)).buffer,
      read2Blob: async (path: string) => new Blob([new Uint8Array(await read(path))]),
    },
    zqm: {
      exportPrintImg: (options) => {
        const { vyxFile, outputDir, optConfig } = options as Record<string, string>;
        return direct(kit.exportPrintImg)([vyxFile, outputDir, optConfig]);
      },
      generatePrnSync: (options) => {
        const { inputPath, prnConfigName, outputPath } = options as Record<string, string>;
        return direct(kit.generatePrnSync)([inputPath, prnConfigName, outputPath]);
      },
      generatePrnSyncPV230: (options) => {
        // Here the output path comes before the configuration name, the other way round than for
        // generatePrnSync. All three are strings, so the compiler would not notice a swap.
        const { inputPath, outputPath, prnConfigName } = options as Record<string, string>;
        return direct(kit.generatePrnSyncPV230)([inputPath, outputPath, prnConfigName]);
      },
      terminatePVFileProcess: () => direct(kit.terminatePVFileProcess)([]),
      getDtfCameraCalibResultSync: (options) => {
        const { calibAction, imgPath } = options as Record<string, string>;
        return direct(kit.getDtfCameraCalibResultSync)([calibAction, imgPath]);
      },
    },
    kwsProcessingService: {
      exportAllDeviceJson: () => direct(native.exportAllDeviceJson)([]),
      packageRipInputZip: (request) => direct(native.packageRipInputZip)([request]),
      migrateRipTaskFiles: (request) => direct(native.migrateRipTaskFiles)([request]),
      // The page passes two arguments, but the native method takes one object that holds both.
      updateUploadGcodeStatus: (status, progress) =>
        direct(native.updateUploadGcodeStatus)([{ status, progress }]),
    },
    // With force, a folder that is already gone is no error, so a second close does no harm.
    close: () => rm(root, { recursive: true, force: true }),
  };
}

/** Makes a garment design the phone's open project. */
export async function openDesign(
  phone: Pick<TestPhone, 'files'>,
  settings: object,
): Promise<{ path: string; id: string }> {
  const design = garmentDesign(settings);
  // The path is fixed, so a second design takes the place of the first, and the returned id
  // belongs to the design written last.
  const path = `${APP_FOLDER}/vyxFile.vyx`;
  await phone.files.write(path, JSON.stringify(design));
  return { path, id: design.canvasId };
}

/*
 * Gives tests a phone on which the real extension can run: files in a folder on disk, the native
 * calls it needs, and tasks counted in memory. The extension asks for paths as the app knows them,
 * and PhoneFiles turns them into places on disk. writeJob lays down the files of a job, and
 * createExt builds an extension on top of the same phone, so several extensions share its files.
 */
import { access, readdir, readFile, rename, stat } from 'node:fs/promises';
import { strToU8, zipSync } from 'fflate';
import { succeeds } from '@/common/timing';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { Ext } from '@/exts/CM420';
import { PhoneFiles } from '../../phone/files';
import { gavroKit } from '../../phone/services/xwasm-gavro';

/** A cross of 20 mm around (200, 150). */
export const JOB = 'G90\nG0X190Y150\nG1X210Y150S1000F6000\nG0X200Y140\nG1X200Y160S1000\n';
/**
 * The first line makes marksOf draw the cross in the colour (0, 160, 233) instead of the burnt
 * brown.
 */
export const PRINT = `# ink=#00a0e9\n${JOB}`;

export type Gavro = InstanceType<typeof Ext>;

/** A phone with real files, and the kit that corrects the pictures of a Gavro. */
export function createGavroPhone(folder: string) {
  const phone = new PhoneFiles(folder);
  const fileHelper = {
    exists: (path: string) => succeeds(access(phone.onDisk(path))),
    readBlob: async (path: string) => new Blob([new Uint8Array(await readFile(phone.onDisk(path)))]),
    read2Str: (path: string) => readFile(phone.onDisk(path), 'utf8'),
    read2JSON: async (path: string) => JSON.parse(await readFile(phone.onDisk(path), 'utf8')),
    writeData: async (path: string, data: string | Blob) =>
      phone.write(path, data instanceof Blob ? new Uint8Array(await data.arrayBuffer()) : data),
    copy: async (from: string, to: string) => phone.write(to, await readFile(phone.onDisk(from))),
    emptyAppDirSync: (path: string) => phone.remove(path),
    removeSync: (path: string) => phone.remove(path),
    deleteDictory: (_: string, path: string) => phone.remove(path),
    rename: (path: string, newPath: string) => rename(phone.onDisk(path), phone.onDisk(newPath)),
    readdirSync: (path: string) => readdir(phone.onDisk(path)),
    statFile: (path: string) => stat(phone.onDisk(path)).catch(() => undefined),
    // The whole content in base64 stands for the digest: equal files give equal strings, which is
    // enough for comparing them.
    calculateMd5: (path: string) => readFile(phone.onDisk(path), 'base64'),
  };
  const kit = gavroKit({ files: phone }) as Record<string, (params: unknown[]) => Promise<unknown>>;
  // The extension passes named values, while the kit takes them as a list, so their order here
  // matters.
  const zqm = {
    correctImageGVCameraSync: ({ path, funtion, thick }: Record<string, unknown>) =>
      kit.correctImageGVCameraSync!([path, funtion, thick]),
    nearCamStitchSync: ({ jsonData }: Record<string, unknown>) => kit.nearCamStitchSync!([jsonData]),
    calcProcessTimeCM420Sync: (path: string) => kit.calcProcessTimeCM420Sync!([path]),
  };

  return {
    phone,
    /** As the native editor leaves it, for either head. */
    async writeJob(): Promise<void> {
      await phone.write('task/gcode.txt', JOB);
      await phone.write('task/print_gcode.txt', JOB);
      // Holds a single file, because readPrintProgram takes the first entry of the archive.
      await phone.write('task/print_gcode.zip', zipSync({ 'print_gcode.txt': strToU8(PRINT) }));
    },
    createExt(stored?: Map<string, unknown>) {
      let made = 0;
      const task = () => ({ id: `T${made}` });
      const taskManager = {
        get tempTask() {
          return {
            id: '',
            // Worked out at each reading from the current id: without one it gives task/, with T1
            // it gives task/T1/.
            get gcodeRoot() {
              return `task/${this.id && `${this.id}/`}`;
            },
            get gcodeRootPath() {
              return `/AppData/${this.gcodeRoot}`;
            },
          };
        },
        getTask: task,
        // Counts up from T1, and getTask then names the task made last. Each extension has a count
        // of its own.
        createTask: () => ({ id: `T${++made}` }),
      };
      const utils = { storage: () => createFakeStorage(stored), gtmDeviceException() {}, taskManager };
      const contexts = fakeContexts({
        appContext: { utils },
        deviceContext: { fileHelper, zqm, appDataPath: '/AppData' },
      });
      return new Ext(contexts, 'Mobile');
    },
  };
}

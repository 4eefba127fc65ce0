/*
 * Provides the phone's side for the walks: files on disk, storage, archives, image corrections and
 * uploads over HTTP. Files and storage are created once per phone, while createContexts builds new
 * contexts around them for each start of the app, so what the app stored outlives its closing.
 * Measurements and corrections give fixed successful answers.
 */
import { cp, readFile } from 'node:fs/promises';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { TaskManager } from '@/main/services/tasks/task-manager';
import { folderMembers, writeTar, writeZip } from '@/sim/phone/archives';
import { fileHelperOn } from '@/sim/phone/kit/test-file-helper';
import { startTestPlatform } from '@/sim/phone/kit/test-platform';

interface NativeUpload {
  url: string;
  path: string;
  onProgress?(progress: number): void;
  onCancel?(cancel: () => void): void;
}

/** The phone's functions for the app, and what it keeps when the app is closed. */
export async function startWalkPhone() {
  const { files, fs, close } = await startTestPlatform();
  // Created outside createContexts on purpose: one storage serves all starts of the app on this
  // phone.
  const storage = createFakeStorage();
  const read = (path: string) => readFile(files.onDisk(path));
  const fileHelper = {
    ...fileHelperOn({ files, fs }),
    read2String: fs.read2Str,
    readString: fs.read2Str,
    readBlob: async (path: string) => new Blob([await read(path)]),
    // A Blob is turned into bytes first; text is passed on as it is.
    writeData: async (path: string, data: string | Blob) =>
      files.write(path, data instanceof Blob ? new Uint8Array(await data.arrayBuffer()) : data),
    copyFileToNewFile: async ({ oldFile, newFile }: { oldFile: string; newFile: string }) =>
      cp(files.onDisk(oldFile), await files.target(newFile)),
    resizeAndSaveImage: async () => true,
    async createTarFile(names: string[], folder: string, target: string) {
      // Folder and name are joined without a separator, so the folder must end with a slash:
      // 'own/' and 'a.txt' give 'own/a.txt'.
      const members = names.map((name) => ({ name, file: files.onDisk(folder + name) }));
      await writeTar(members, await files.target(target));
      return true;
    },
    async zipDir(folder: string, target: string) {
      await writeZip(await folderMembers(files.onDisk(folder)), await files.target(target));
      return true;
    },
  };
  const corrections = {
    async smartCardRecognitionCorrectImageSync({ correctedImageUrl }: { correctedImageUrl: string }) {
      await files.write(correctedImageUrl, 'a photo');
      return { code: 0 };
    },
    async correctImageGVCameraSync({ path }: { path: string }) {
      // The camera list comes from the app's own gv_config.json, so this call rejects when that
      // file is missing or is not valid JSON.
      const cameras: Record<string, { correct?: string }> = JSON.parse(
        await fs.read2Str(`${path}/gv_config.json`),
      );
      // Cameras without a target for the corrected picture are skipped.
      for (const { correct } of Object.values(cameras))
        if (correct) await files.write(`${path}/${correct}`, 'a photo');
      return { code: 0 };
    },
  };
  async function uploadGcode({ url, path, onProgress, onCancel }: NativeUpload): Promise<unknown> {
    const abort = new AbortController();
    // The app gets its means to cancel before the file is read, so a cancel can take effect during
    // the reading too.
    onCancel?.(() => abort.abort());
    const body = await read(path);
    // After a cancel during the reading, neither progress is reported nor a request sent.
    abort.signal.throwIfAborted();
    // Full progress is reported before the request goes out, so 100 does not mean that the machine
    // has the file. The upload can still fail or be cancelled afterwards.
    onProgress?.(100);
    const response = await fetch(url, { method: 'POST', body, signal: abort.signal });
    return response.json();
  }
  return {
    files,
    close,
    /** For a new start of the app. */
    createContexts(taskManager = new TaskManager()) {
      // Without an argument each start gets a new task manager; a caller that passes one lets its
      // tasks outlive the app.
      const utils = { storage: () => storage, gtmDeviceException() {}, getVYXStorage: () => '', taskManager };
      const measure = async () => ({ code: 0, data: { measure_z: 0 } });
      const zqm = {
        ...corrections,
        lr320CoincideMeasure: async () => ({}),
        lr320Measure: measure,
        lr360MeasureLOCALSync: measure,
      };
      const deviceContext = { appDataPath: '/AppData', fileHelper, uploadGcode, zqm };
      return fakeContexts({ appContext: { utils, updateBackImg() {} }, deviceContext });
    },
  };
}

export type WalkPhone = Awaited<ReturnType<typeof startWalkPhone>>;

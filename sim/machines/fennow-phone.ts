/*
 * Puts a real Fennow Max extension on a fake phone, so that tests can make and send jobs without a
 * page or a native app. The phone's `files` map is the shared state: programs, archives and stored
 * values lie in it, so a second extension built on a used phone finds what the first has left, as
 * after a restart. `prepare` turns the design into a program and `send` uploads what the current
 * task holds, so a changed design needs `prepare` before `send`.
 */
import { zipSync } from 'fflate';
import { vi } from 'vitest';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { createDesign, FakePlatform } from '@/gcode/job/fake-platform';

/** A phone that packs its files for real. */
function createPhone(phone = new FakePlatform()) {
  // The extension works with paths below its `appDataPath`, while the map's keys have no such
  // prefix: `/data/task/gcode.txt` is looked up as `task/gcode.txt`.
  const local = (path: string) => path.replace('/data/', '');
  const bytes = (content: unknown) =>
    content instanceof Uint8Array ? content : Buffer.from(String(content));
  const fileHelper = {
    ...phone.fs,
    statFile: async (path: string) => phone.fs.statFile(local(path)),
    zipDir: async (source: string, archive: string) => {
      // The slash belongs to the test for the folder: with `task/T1` as the source,
      // `task/T10/gcode.txt` stays out of the archive.
      const members = [...phone.files].filter(([path]) => path.startsWith(`${source}/`));
      const names = members.map(([path, content]) => [path.slice(source.length + 1), bytes(content)]);
      phone.files.set(archive, zipSync(Object.fromEntries(names)));
      return true;
    },
    deleteDictory: (_: string, path: string) => phone.fs.removeSync(path),
    readBlob: async (path: string) => new Blob([bytes(phone.files.get(local(path))) as BlobPart]),
  };
  return { phone, fileHelper };
}

/**
 * Counted for the whole module, so that two extensions on one phone don't give the same id to
 * different tasks.
 */
let made = 0;
const taskOf = (id = '') => ({
  id,
  get gcodeRoot() {
    // The slash comes with the id: `task/` without one, `task/T1/` for `T1`.
    return `task/${this.id && `${this.id}/`}`;
  },
  get gcode() {
    return `${this.gcodeRoot}gcode.txt`;
  },
  get gcodeRootPath() {
    return `/data/${this.gcodeRoot}`;
  },
  originalDataPath: '/data/task/originalData',
});

/** A Fennow Max on a phone whose canvas holds a design with one cut. */
export function createFennowOnPhone(used?: FakePlatform) {
  const { phone, fileHelper } = createPhone(used);
  let current = taskOf();
  const taskManager = {
    get tempTask() {
      return taskOf();
    },
    getTask: () => current,
    createTask: () => {
      current = taskOf(`T${++made}`);
      return current;
    },
  };
  const storage = {
    get: (name: string, fallback: unknown) => phone.files.get(`storage/${name}`) ?? fallback,
    set: (name: string, value: unknown) => void phone.files.set(`storage/${name}`, value as never),
  };
  const utils = { storage: () => storage, gtmDeviceException() {}, taskManager };
  const zqm = { ...phone.zqm, activeGcodeGenerate: async () => undefined };
  const contexts = fakeContexts({
    appContext: { utils, appType: 'kws' },
    deviceContext: { fileHelper, zqm, appDataPath: '/data' },
  });
  const ext = new FennowMaxExt(contexts, 'Mobile');
  // The real function would need a page.
  vi.spyOn(ext, 'setKeepAliveMsg').mockReturnValue();
  const { canvasData, deviceData } = createDesign(
    [
      {
        element: { id: 'a' },
        processingType: 'VECTOR_CUTTING',
        params: { power: 50, speed: 20, laser: 'laser_10W' },
      },
    ],
    { focalLen: 3 },
  );
  const currentModeData = deviceData.data.LASER_PLANE!;
  ext.dataSource = {
    canvasId: 'one',
    currentDeviceData: deviceData,
    currentModeData,
    data: {},
    canvasManager: { canvas: { plugins: [], getPluginByName: () => undefined, unRegisterPluginByName() {} } },
    setDeviceFormValues: (name: string, value: unknown) => Object.assign(currentModeData, { [name]: value }),
    batchUpdateLaser: vi.fn(),
  } as never;
  ext.getCanvasData = async () => canvasData as never;
  return { ext, phone };
}

/** Only browsers report the progress of a request. */
export function hideProgress({ apis }: FennowMaxExt): void {
  const { uploadGcode } = apis!;
  // Takes the callback out of the request, so that an upload has to work without any progress
  // being reported.
  apis!.uploadGcode = ({ onUploadProgress: _, ...request }: object & { onUploadProgress?: unknown } = {}) =>
    uploadGcode!(request);
}

export async function prepare(ext: FennowMaxExt): Promise<void> {
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.processing.calculateGCode();
}

/** Answers the check that refuses the job. */
export async function send(ext: FennowMaxExt, answers?: { ignoreKeys: string[] }): Promise<string> {
  let result = '';
  await ext.processing
    .uploadGCode(
      () => undefined,
      () => undefined,
      (check) => {
        // The first answer stays; a later one doesn't replace the name of the check that refused.
        result ||= check;
      },
      answers,
    )
    .catch((error) => {
      // A refusal rejects too, but then its name is the result. An error without a named check, or
      // one after `success`, goes on to the test.
      if (!result || result === 'success') throw error;
    });
  return result;
}

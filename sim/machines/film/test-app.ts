/*
 * Sets up a test phone and simulated film printers for a test file, and returns the functions with
 * which its tests start apps, break their links and look at what a printer was given. Phone and
 * machines last for the whole file, while the app's storage is made anew before each test. An
 * extension is built on that storage, linked to a machine, and given a design through openPage or
 * prepare. Once a job has reached the printer, jobOf opens the archive kept for its task.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { IDBFactory } from 'fake-indexeddb';
import { strFromU8, unzipSync } from 'fflate';
import { afterAll, beforeEach, onTestFinished, vi } from 'vitest';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import type { FilmPrinterExt } from '@/exts/film/device/film-printer-ext';
import { Ext as Pv210 } from '@/exts/PV210';
import { Ext as Pv230 } from '@/exts/PV230';
import { COMMON_VIEW_EVENT, MESSAGE_VIEW_EVENT } from '@/main/bridge/view-events';
import { TaskManager } from '@/main/services/tasks/task-manager';
import { freeAddress } from '@/tests/harness/free-address';
import { startMachines } from '..';
import { joinExtension, type Passage } from '../join-extension';
import type { SimulatedMachine } from '../simulated-machine';
import { openDesign, startTestPhone } from './test-phone';

export const models = { PV210: Pv210, PV230: Pv230 };
export type Model = keyof typeof models;

export const printSettings = {
  frameWidth: 356,
  frameHeight: 460,
  whiteInkLayer: 'spot-W1',
  stripPosition: 'left',
  dpiAndPassNum: '720_900_6',
  optionalIccFileName: 'default',
  imagePrinting: true,
  colorInkMode: 'free',
  colorC: 0.8,
  whiteInkMode: 'professional',
  whiteInkCurvePoints: [10, 20, 30, 40, 50, 60, 70],
};

/**
 * Has to equal the number of the same name in the print queue, because jobOf looks for the archive
 * where the queue has put it.
 */
const JOB_FILE = 1;

/** A page whose canvas holds a design. */
function showCanvas(ext: FilmPrinterExt, drawing: string): void {
  // The blob holds the drawing as plain text and is handed over at once; no image is encoded.
  const picture = { toBlob: (done: (blob: Blob) => void) => done(new Blob([drawing])) };
  const canvas = {
    finishCurMode() {},
    exportCanvasJSON: () => [{ id: 'star' }],
    exportPrintImg: async () => ({
      ...{ canvas: picture, binaryCanvas: picture, shotRes: { canvas: picture } },
      ...{ x: 10, y: 20, width: 100.004, height: 90 },
    }),
  };
  vi.spyOn(ext, 'getCanvas').mockReturnValue(canvas as never);
  ext.dataSource = { currentDeviceModeData: printSettings, currentModeData: printSettings } as never;
}

/** Film printers beside one phone, for the tests of a file. Each test begins with an app that knows nothing of them. */
export async function startFilmPrinters({
  twins = [],
  job = 2000,
}: {
  twins?: readonly string[];
  /**
   * In milliseconds. The print queue divides it into 20 passes, so 2000 makes a pass of 100 ms,
   * and an automatic cut takes another tenth, 200 ms.
   */
  job?: number;
} = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'film-'));
  const phone = await startTestPhone();
  const machines = await startMachines({
    address: await freeAddress(),
    dataFolder: folder,
    times: { job, frame: 60_000, done: 20 },
    twins,
  });
  afterAll(async () => {
    await machines.stop();
    await phone.close();
    await rm(folder, { recursive: true });
  });

  const links = new Map<FilmPrinterExt, () => void>();
  let stored: Map<string, unknown>;
  beforeEach(() => {
    // One map for all apps of this phone within a test, so an app that starts again finds what the
    // earlier one has kept.
    stored = new Map([['macAddress', 'this-phone']]);
    vi.stubGlobal('appDataPath', '/AppData');
    vi.stubGlobal('indexedDB', new IDBFactory());
    vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
    vi.stubGlobal('QoApi', { kwsProcessingService: phone.kwsProcessingService });
    vi.spyOn(console, 'debug').mockImplementation(() => undefined);
    return () => vi.unstubAllGlobals();
  });

  /** The first one of a model, or the one with a serial number. */
  const machineOf = (name: string) =>
    machines.list.find(({ model }) => model.deviceCode === name || model.sn === name) as SimulatedMachine;

  /** An app without a link, and what its phone has kept for it. */
  function createApp(name: string, kept = stored): FilmPrinterExt {
    const storage = {
      get: (key: string, fallback: unknown) => kept.get(key) ?? fallback,
      set: (key: string, value: unknown) => void kept.set(key, value),
    };
    const contexts = fakeContexts({
      appContext: {
        projectName: 'Shirt',
        projectId: '1',
        isDarkMode: { value: false },
        utils: { storage: () => storage, gtmDeviceException() {}, taskManager: new TaskManager() },
      },
      deviceContext: {
        appDataPath: '/AppData',
        fileHelper: phone.fileHelper,
        zqm: phone.zqm,
        commonEventNames: COMMON_VIEW_EVENT,
        messageEventNames: MESSAGE_VIEW_EVENT,
      },
    }) as ExtContexts;
    // Goes by the device code of the machine that was found, because the name may also be a serial
    // number.
    return new models[machineOf(name).model.deviceCode as Model](contexts, 'Mobile');
  }

  /** Starts the app again, which goes on with what the printer is doing. */
  async function startApp(
    name: string,
    { isOtherPhone = false, pass }: { isOtherPhone?: boolean; pass?: Passage } = {},
  ): Promise<FilmPrinterExt> {
    // Another phone gets a new map at each start, so it has its own address and remembers nothing
    // from an earlier start.
    const ext = createApp(name, isOtherPhone ? new Map([['macAddress', 'another-phone']]) : stored);
    links.set(ext, await joinExtension(ext, machineOf(name), pass));
    onTestFinished(() => closeApp(ext));
    return ext;
  }
  function closeApp(ext: FilmPrinterExt): void {
    links.get(ext)?.();
    // An app that a test has closed is closed again when the test ends: delete then returns false,
    // and nothing is disposed twice.
    if (links.delete(ext)) ext.dispose();
  }

  /** The link dies, and is there again. */
  async function reconnect(ext: FilmPrinterExt, meanwhile = async () => {}): Promise<void> {
    links.get(ext)!();
    ext.emit('disconnect');
    ext.onDisconnect();
    await meanwhile();
    // Found by serial number, as the device code would give the first of several twins. A pass
    // given to startApp isn't used for this new link.
    links.set(ext, await joinExtension(ext, machineOf(ext.deviceInfo.snCode!)));
  }

  async function prepare(ext: FilmPrinterExt, settings: object = {}): Promise<void> {
    const { path, id } = await openDesign(phone, { ...printSettings, ...settings });
    await ext.processManager.generateGcodeFromVyx(path, id);
  }

  /** A page with a design, on a phone that has what its colours need. */
  async function openPage(ext: FilmPrinterExt, drawing = 'picture'): Promise<void> {
    showCanvas(ext, drawing);
    // Each file holds only its own name as content. The 1 in the path is the projectId from
    // createApp.
    for (const name of ['AdobeRGB1998.icc', 'Lisko-720x900.icm']) {
      await phone.files.write(`/AppData/temp_project/1/${name}`, name);
    }
  }

  /** What the printer was given for a task. */
  async function jobOf(name: string, taskId: string) {
    // Needs a task that was ordered with the ripMode device: only then does the queue rename
    // output.zip to the task's id.
    const files = unzipSync(await readFile(machineOf(name).files.path(JOB_FILE, `${taskId}.zip`)));
    const read = (file: string) => JSON.parse(strFromU8(files[file]!));
    return {
      options: read('optConfig.json'),
      params: read('prn_param.json'),
      calibration: read('printerCali.json'),
    };
  }

  return { phone, machineOf, createApp, startApp, closeApp, reconnect, prepare, openPage, jobOf };
}

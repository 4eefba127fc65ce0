/*
 * Builds an in-memory printer for tests and puts a real FilmCalibrationController on it. An order
 * that reaches the fake apis is recorded in `orders` and answered by a queued notice, which the
 * controller handles like one from a device. The controller then gets a dummy buffer as its
 * pictures, and the fake algorithm kit answers with the next entry of `findings`. Tests steer a
 * run through `findings`, `configs` and `storage`, and read its course from `orders` and
 * `messages`.
 */
import { vi } from 'vitest';
import { createFakeExt } from '@/ext-framework/core/fake-ext';
import type { FilmApis } from '../api/requests';
import { pv210LightRes } from '../pictures/film-pictures';
import type { CalibratedPrinter } from './calibrated-printer';
import { FilmCalibrationController } from './film-calibration-controller';
import type { CalibrationFindings } from './picture-analysis';

/**
 * Notice that ends the print of each action. An action without an entry would send undefined,
 * which the controller ignores, so its step would never finish.
 */
const noticeOf: Record<string, string> = {
  CamCali: 'CALI_CAM_FINISHED',
  nozzle: 'CALI_NOZ_FINISHED',
  StepCali: 'CALI_STEP_DIR_FINISHED',
  WhiteYCali: 'CALI_WHITE_YDIR_FINISHED',
  PhysCali: 'CALI_PHYS_FINISHED',
  XDirCali: 'CALI_XDIR_FINISHED',
};

type Findings = CalibrationFindings & { code?: number };

/** A printer that carries out each order at once, for tests: `findings` is what its next pictures say. */
export function createCalibratedPrinter(findings: Record<string, Findings[]> = {}) {
  /** The orders to the printer, and the messages to the native screens. */
  const orders: string[] = [];
  const messages: [type: string, payload: unknown][] = [];
  const storage = new Map<string, unknown>();
  const configs: Record<string, unknown> = { printerCali: { version: 1 } };
  // Queued, so that the controller is not entered from within the request itself. `ext` is
  // declared further down and is only read when the notice runs.
  const notify = (type: string) =>
    queueMicrotask(() => void ext.calibration.handleCalibrationSocketInfo(type));

  const apis: Record<string, (request: { data: Record<string, unknown> }) => Promise<unknown>> = {
    startCalibration: async () => ({}),
    async workHead() {
      orders.push('clean');
      notify('CALI_CLEAN_HEAD_END');
    },
    // Action nozzle with step 1 and count 2 is recorded as "nozzle 1 2". Without a step, two
    // spaces stay in the middle, as trim only cuts the ends.
    async printCalibImage({ data: { action, step, count = '', param = '' } }) {
      orders.push(`${action} ${step ?? ''} ${count} ${param}`.trim());
      notify(noticeOf[String(action)]!);
    },
    // Must be a Blob or an ArrayBuffer, or fetchPictures reports a failure. The content doesn't
    // matter, as the file helper is faked too.
    getCalibPicture: async () => new ArrayBuffer(8),
    async updateCalibData({ data: { action, value } }) {
      orders.push(`store ${action} ${JSON.stringify(value)}`);
    },
    async completePrintCalib({ data: { result } }) {
      orders.push(`end ${result}`);
    },
  };

  const base = createFakeExt({
    appContext: {
      utils: {
        storage: () => ({
          get: (name: string, fallback: unknown) => storage.get(name) ?? fallback,
          set: (name: string, value: unknown) => void storage.set(name, value),
        }),
      },
    },
    deviceContext: {
      fileHelper: {
        writeData: async () => true,
        write: vi.fn(async () => true),
        unzipGzToDir: async () => true,
        zipDir: async () => true,
        removeSync: async () => true,
      },
      zqm: {
        async getDtfCameraCalibResultSync({ calibAction }: { calibAction: string }) {
          // Each call uses up one entry of the list. `[{ code: 3 }, { result: 'failed' }]` gives
          // code 3 with "{}", then code 0 with the failed result; after that, and for actions not
          // listed, code 0 with "{}".
          const { code = 0, ...info } = findings[calibAction]?.shift() ?? {};
          return { code, calibResultInfo: JSON.stringify(info) };
        },
      },
    },
  });
  // Taken before Object.assign replaces the method on this same object; calling
  // `base.updateReactiveData` in the replacement would recurse without end.
  const { updateReactiveData } = base;
  const ext = Object.assign(base, {
    basePath: '/app',
    commonPath: '/app/temp_project/1',
    isKwsService: true,
    isCuttingFlag: false,
    isDeviceAvailable: () => true,
    assertNotBusy() {},
    wake: async () => true,
    getDeviceConfig: async () => configs,
    async setDeviceConfig(kv: object) {
      Object.assign(configs, kv);
      base.updateDeviceInfo(kv);
    },
    updateGtmDeviceInfo() {},
    getRes: () => pv210LightRes,
    emitExtMsg: (type: string, payload: unknown) => void messages.push([type, payload]),
    updateReactiveData(...values: Parameters<typeof updateReactiveData>) {
      updateReactiveData.apply(base, values);
      const [keys] = values as unknown as [string | [string, unknown][]];
      // The first argument is one name or a list of pairs; either way the controller gets a list
      // of names. There is no controller yet while this object is being put together, hence the
      // `?.`.
      ext.calibration?.onReactiveDataChanged(typeof keys === 'string' ? [keys] : keys.map(([key]) => key));
    },
  }) as unknown as CalibratedPrinter & { calibration: FilmCalibrationController };
  ext.apis = apis as unknown as FilmApis;
  ext.connected = true;
  ext.deviceInfo = { connected: true, snCode: 'SN1' };
  Object.assign(ext, { calibration: new FilmCalibrationController(ext) });
  // `apis` is the very object that `ext` uses, so a test can replace single requests after the
  // set-up.
  return { ext, calibration: ext.calibration, apis, orders, messages, storage, configs };
}

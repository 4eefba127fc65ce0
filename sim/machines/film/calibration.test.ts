import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createCalibratedPrinter } from '@/exts/film/calibration/fake-calibration';
import { extractTarGz } from '../../phone/archives';
import { PhoneFiles } from '../../phone/files';
import type { PhoneContext } from '../../phone/service';
import { calibrationKit } from '../../phone/services/xwasm-calibration';
import { Machine } from '../machine';
import { runCall } from '../request';
import type { SimulatedModel } from '../simulated-model';
import { simulateCalibration } from './calibration';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'printer-'));
});
afterEach(() => rm(folder, { recursive: true }));

/** The app's calibration, and a simulated printer and phone. */
async function connect(blockedNozzles: number) {
  let printer!: ReturnType<typeof simulateCalibration>;
  const model = {
    ...{ name: 'PV210', sn: 'PV210SIM', firmware: '1' },
    createWays(machine: Machine) {
      printer = simulateCalibration(machine, 5);
      return { switches: printer.switches };
    },
  } as unknown as SimulatedModel;
  const times = {} as never;
  const machine = new Machine(model, { address: '', dataFolder: join(folder, 'printer'), times });
  await machine.files.create();
  machine.setSwitches({ blockedNozzles } as never);

  const files = new PhoneFiles(join(folder, 'phone'));
  const kit = calibrationKit({ files } as PhoneContext);
  const { ext, calibration, apis, messages } = createCalibratedPrinter();
  const call = (path: string) => async (request: { data: object }) => {
    const { code, data } = await runCall(machine, printer.calls, {
      ...{ method: 'POST', path, params: {} },
      data: request.data,
    });
    if (code !== 0) throw new Error(path);
    return data;
  };
  Object.assign(apis, {
    startCalibration: call('/calibration/start'),
    printCalibImage: call('/calibration/print'),
    updateCalibData: call('/calibration/update'),
    completePrintCalib: call('/calibration/complete'),
    workHead: async () => printer.clean(),
    async getCalibPicture() {
      const bytes = await readFile(machine.files.path(3, 'caliPic.tar.gz'));
      return bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.byteLength);
    },
  });
  Object.assign(ext.fileHelper, {
    writeData: (path: string, data: ArrayBuffer) => files.write(path, new Uint8Array(data)),
    unzipGzToDir: (archive: string, target: string) => extractTarGz(files.onDisk(archive), files, target),
  });
  ext.deviceContext.zqm.getDtfCameraCalibResultSync = async ({ calibAction, imgPath }) =>
    (await kit.getDtfCameraCalibResultSync!([calibAction, imgPath] as never, {} as never)) as object;
  machine.on('report', ({ module, type }) => {
    if (module === 'CALIBRATE') void calibration.handleCalibrationSocketInfo(type);
  });
  const result = () =>
    vi.waitFor(() => {
      const end = messages.find(([type]) => type === 'ext:calibration:result');
      if (!end) throw new Error('not yet');
      return end[1];
    });
  return { printer, machine, calibration, result };
}

it.each([
  [0, 'success', null],
  [2, 'success', null],
  [3, 'fail', 27],
])('calibrates a printer whose nozzles need %i cleanings: %s', async (blocked, result, errorCode) => {
  const { calibration, machine, printer, ...app } = await connect(blocked);
  await calibration.startAutoCalibrationForNative();
  expect(await app.result()).toMatchObject({ result, errorCode });
  const stored = machine.configs.printerCali as object;
  expect(Object.keys(stored)).toHaveLength(result === 'success' ? 5 : 1);
  await vi.waitFor(() => expect(printer.isRunning).toBe(false));
});

it('ends the calibration when somebody opens the lid', async () => {
  const { calibration, printer, result } = await connect(0);
  await calibration.startAutoCalibrationForNative();
  printer.interrupt();
  expect(await result()).toMatchObject({ result: 'cancelled' });
});

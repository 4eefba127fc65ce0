/*
 * Runs the app's calibration end to end against a simulated printer and phone, with the data of
 * both in a temporary folder that is made anew for each test. `connect` joins the two sides: the
 * app's API calls go to the simulated machine, its file work goes to the phone's files, and the
 * machine's reports go back into the app's handler. The tests start a calibration, wait for the
 * result message, and then check the values stored in the machine or whether the printer is still
 * running.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createCalibratedPrinter } from '@/exts/film/calibration/fake-calibration';
import { extractTarGz } from '../../phone/archives';
import { PhoneFiles } from '../../phone/files';
import type { PhoneContext } from '../../phone/service';
import { calibrationKit } from '../../phone/services/xwasm-calibration';
import { sleepPhone, startFastClock } from '../fast-clock';
import { Machine } from '../machine';
import { runCall } from '../request';
import type { SimulatedModel } from '../simulated-model';
import { simulateCalibration } from './calibration';

/** How long the phone takes to examine pictures. */
const LOOK_MS = 20;

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'printer-'));
});
afterEach(() => rm(folder, { recursive: true }));

/** The app's calibration, and a simulated printer beside a simulated phone. */
async function connect(blockedNozzles: number, sn = 'PV210SIM30') {
  // Assigned only when `createWays` runs, which must happen before `connect` returns. The API
  // closures below read it at call time, so they may be defined earlier or later.
  let printer!: ReturnType<typeof simulateCalibration>;
  const model = {
    ...{ name: 'PV210', sn, firmware: '1' },
    createWays(machine: Machine) {
      printer = simulateCalibration(machine);
      return { switches: printer.switches };
    },
  } as unknown as SimulatedModel;
  const times = { job: 125 } as never;
  const machine = new Machine(model, { address: '', dataFolder: join(folder, sn), times });
  await machine.files.create();
  machine.setSwitches({ blockedNozzles } as never);

  const files = new PhoneFiles(join(folder, 'phone'));
  const kit = calibrationKit({ files } as PhoneContext);
  const { ext, calibration, apis, messages } = createCalibratedPrinter();
  ext.deviceInfo = { snCode: sn };
  const call = (path: string) => async (request: { data: object }) => {
    // A non-zero code becomes a rejected promise, so the app gets either the bare data or an
    // error.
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
      // A Node buffer can be a view into a larger shared block, so only its own part is copied
      // out. With offset 512 and length 100, this takes bytes 512 to 611; passing `bytes.buffer`
      // whole could add foreign bytes to the archive.
      return bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.byteLength);
    },
  });
  Object.assign(ext.fileHelper, {
    writeData: (path: string, data: ArrayBuffer) => files.write(path, new Uint8Array(data)),
    unzipGzToDir: (archive: string, target: string) => extractTarGz(files.onDisk(archive), files, target),
    removeSync: (path: string) => files.remove(path),
  });
  ext.deviceContext.zqm.getDtfCameraCalibResultSync = async ({ calibAction, imgPath }) => {
    await sleep(LOOK_MS);
    return (await kit.getDtfCameraCalibResultSync!([calibAction, imgPath] as never, {} as never)) as object;
  };
  // The handler gets only the report's type and is not awaited, so the machine does not wait for
  // the app's reaction.
  machine.on('report', ({ module, type }) => {
    if (module === 'CALIBRATE') void calibration.handleCalibrationSocketInfo(type);
  });
  const result = () =>
    vi.waitFor(() => {
      // Takes the first result in the list, so a second calibration on the same connection needs
      // `messages` emptied first. Throwing makes `waitFor` try again until its time runs out.
      const end = messages.find(([type]) => type === 'ext:calibration:result');
      if (!end) throw new Error('not yet');
      return end[1];
    });
  return { printer, machine, calibration, messages, result };
}

// The limit lies between the last two rows: two cleanings still lead to success, a third ends in
// error 27.
it.each([
  [0, 'success', null],
  [2, 'success', null],
  [3, 'fail', 27],
])('calibrates a printer whose nozzles need %i cleanings: %s', async (blocked, result, errorCode) => {
  const { calibration, machine, printer, ...app } = await connect(blocked);
  await calibration.startAutoCalibrationForNative();
  expect(await app.result()).toMatchObject({ result, errorCode });
  const stored = machine.configs.printerCali as object;
  // A success leaves five groups of values in the machine, a failure just one.
  expect(Object.keys(stored)).toHaveLength(result === 'success' ? 5 : 1);
  await vi.waitFor(() => expect(printer.isRunning).toBe(false));
});

// Both rows let a first calibration succeed, then break one file step. The second row is the
// harder one: `writeData` reports success but stores nothing, so its return value cannot reveal
// the failure.
it.each([
  ['unpack', { unzipGzToDir: async () => false }],
  ['write, which it calls written', { writeData: async () => true }],
])('does not measure the pictures of the last calibration when a full phone fails to %s', async (_, full) => {
  const { calibration, machine, messages, result } = await connect(0);
  await calibration.startAutoCalibrationForNative();
  expect(await result()).toMatchObject({ result: 'success' });
  // A deep copy, so that a later change inside the stored object cannot also change the expected
  // value.
  const stored = structuredClone(machine.configs.printerCali);
  // Empties the same array that `result` searches; otherwise the first run's success would be
  // found again.
  messages.length = 0;
  Object.assign(calibration.ext.fileHelper, full);
  await calibration.startAutoCalibrationForNative();
  expect(await result()).toMatchObject({ result: 'fail' });
  expect(machine.configs.printerCali).toEqual(stored);
});

it('gives each of two printers its own values, also when they are calibrated together', async () => {
  const printers = [await connect(0, 'PV210SIM100'), await connect(0, 'PV230SIM200')];
  for (const { calibration } of printers) await calibration.startAutoCalibrationForNative();
  for (const { result } of printers) expect(await result()).toMatchObject({ result: 'success' });
  // The products are written out because the comparison is exact: in floating point, 0.1 * 1.1 is
  // 0.11000000000000001, not 0.11.
  expect(printers.map(({ machine }) => machine.configs.printerCali)).toMatchObject([
    { CamCali: { X: 0.12 * 1.1 }, WhiteYCali: { dirY: 0.1 * 1.1 } },
    { CamCali: { X: 0.12 * 1.2 }, WhiteYCali: { dirY: 0.1 * 1.2 } },
  ]);
});

it('ends the calibration when somebody opens the lid', async () => {
  const { calibration, printer, result } = await connect(0);
  await calibration.startAutoCalibrationForNative();
  printer.interrupt();
  expect(await result()).toMatchObject({ result: 'cancelled' });
});

it('ends a calibration whose cancel has overtaken its start', async () => {
  const { calibration, printer } = await connect(0);
  const { apis } = calibration.ext;
  // Keeps the original function before it is replaced, since the delayed version still has to call
  // it.
  const { startCalibration } = apis!;
  apis!.startCalibration = async (request) => {
    await sleep(50);
    return startCalibration!(request) as never;
  };
  // Not awaited yet: the start is held back for 50 ms, so the cancel on the next line is issued
  // while it is still pending.
  const started = calibration.startAutoCalibrationForNative();
  calibration.completePrintCalib('failed');
  await started;
  expect(await calibration.stopped).toBe(true);
  expect(printer.isRunning).toBe(false);
});

it('ends the calibration before a printer that is left loses its link', async () => {
  const { calibration, printer, result } = await connect(0);
  await calibration.startAutoCalibrationForNative();
  await calibration.ext.endFrameAndRuns();
  // Checked without `waitFor`, because the printer must already have stopped when
  // `endFrameAndRuns` resolves.
  expect(printer.isRunning).toBe(false);
  expect(await result()).toMatchObject({ result: 'fail' });
});

// The last two rows sleep equally long and differ only in `isLost`, so the lost connection alone
// decides between success and failure.
it.each([
  { seconds: 20, expected: 'success' },
  { seconds: 45, expected: 'success' },
  { seconds: 100, expected: 'success' },
  { seconds: 100, expected: 'fail', isLost: true },
])('goes on while the phone sleeps for $seconds s, or reports its end: $expected', async (row) => {
  // The clock starts before `connect`, and the function it returns is run when the test finishes,
  // whether it passed or not.
  onTestFinished(startFastClock());
  const { calibration, printer, result } = await connect(1);
  await calibration.startAutoCalibrationForNative();
  // Waits for the printer to be running, so that the sleep falls within the calibration and not
  // before it.
  await vi.waitFor(() => expect(printer.isRunning).toBe(true));
  sleepPhone(row.seconds);
  if (row.isLost) calibration.ext.deviceInfo = { connected: false };
  expect(await result()).toMatchObject({ result: row.expected });
  await vi.waitFor(() => expect(printer.isRunning).toBe(false));
});

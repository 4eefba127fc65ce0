/*
 * Runs plate scans against one simulated printer that all the tests share, and checks what the
 * user gets back and what the machine did meanwhile. A test connects with its own plate and
 * conditions, starts a scan through the scan manager or through `setBackgroundImg`, and often
 * interferes halfway: it aborts, makes a call fail or lets another phone step in. Step messages
 * tell a test when to interfere, and recorded head moves and the machine's phase show whether
 * anything went on afterwards. Because the machine outlives a single test, changes to its timing
 * or phase are undone.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { prePrintingCheck } from '@/exts/PV220/checks/pre-printing-check';
import { EMPTY_PLATE_Z, OBSERVATION_MARGIN } from '@/exts/PV220/model/open-constants';
import { inScanFolder } from '@/exts/PV220/scan/scan-folder';
import { RequestError } from '@/main/device/wire/request-error';
import { decodePng } from '../../phone/kit/png';
import type { Report } from '../machine';
import { after, startTestPrinter } from './test-printer';

const { machine, turn, connect, watchHead } = await startTestPrinter();
const CALIBRATION_FILES = 3;

test.each([
  { plate: 1, method: 'getBigBoardBgImg', frame: [330, 420] },
  { plate: 2, method: 'getSmallBoardBgImg', frame: [330, 122] },
] as const)('plate $plate is shown whole, with what lies around it', async ({ plate, method, frame }) => {
  const { ext } = await connect({ plate });
  const picture = await ext.cisScanManager[method]({ expandForObservation: true });
  const { width, height } = await decodePng(Buffer.from(await picture!.arrayBuffer()));
  // The margin lies on both sides, hence twice per dimension: with a margin m, plate 1 must have
  // the ratio (330 + 2m) / (420 + 2m). Only the ratio is compared, so the resolution of the
  // picture may change freely.
  const [wide, high] = frame.map((size) => size + 2 * OBSERVATION_MARGIN);
  expect(width / height).toBeCloseTo(wide! / high!);
  // Other messages are dropped, but repeated steps are not, so the list below fixes both the order
  // and that each step is announced once.
  const steps = vi.mocked(ext.emitExtMsg).mock.calls.filter(([type]) => type === 'ext:cisScan:step');
  expect(steps.map(([, payload]) => (payload as { step: string }).step)).toEqual([
    'measuringHeight',
    'scanning',
    'computing',
  ]);
});

test('a printer that corrects its axes is scanned a little lower', async () => {
  const { ext } = await connect({ plate: 2, objectHeight: 20 });
  const scanHeight = async () => {
    expect(await ext.cisScanManager.getSmallBoardBgImg()).not.toBeNull();
    const picture = await readFile(machine.files.path(CALIBRATION_FILES, 'cis_photo_proc.jpeg'));
    // The simulated picture ends in a line of JSON with the height of the scan. The slice starts
    // at the newline itself, which `JSON.parse` skips as whitespace.
    return JSON.parse(picture.subarray(picture.lastIndexOf('\n')).toString()).z;
  };
  const height = EMPTY_PLATE_Z - 20 + ext.deviceInfo.scanHeightOffset!;
  expect(await scanHeight()).toBe(height);
  const common = machine.files.path(CALIBRATION_FILES, 'comCalibData.json');
  await writeFile(common, JSON.stringify({ xyAxisCalibration: true }));
  // The same connection is used again, so the changed file has to take effect without
  // reconnecting; z is then exactly 1 less.
  expect(await scanHeight()).toBe(height - 1);
});

test('a full phone gets no picture, and its user an understandable message', async () => {
  const { ext } = await connect({ plate: 2 });
  const write = vi.spyOn(ext.fileHelper as unknown as Record<string, () => unknown>, 'writeJson');
  write.mockRejectedValue(new Error('ENOSPC'));
  // The second round shows that a failed attempt leaves nothing behind that would change the next
  // answer, such as a scan still counted as running.
  for (let time = 0; time < 2; time++) {
    const answer = await ext.setBackgroundImg();
    expect(answer).toMatchObject({ success: false, reason: expect.stringContaining('device.pv220.') });
  }
});

test('a picture of the plate needs the inks of the design that it is for, not those of the last print', async () => {
  const { ext } = await connect({ plate: 2, sku: 3 });
  Object.assign(ext, { isKwsService: true, currentModeData: { mode: 'DTG_PRINT' } });
  const missing = [{ exist: false }];
  // The last print was `DTG_PRINT`, the request says `UV_PRINT`. A gap in `inkRoad2` must
  // therefore not matter, while the same gap in `inkRoad1` below must refuse the picture.
  const tell = vi.spyOn(ext.apis!, 'getInkTank').mockResolvedValue({ inkRoad2: missing } as never);
  expect(await ext.setBackgroundImg({ processingMode: 'UV_PRINT' })).toMatchObject({ success: true });
  tell.mockResolvedValue({ inkRoad1: missing } as never);
  const refusal = { success: false, i18nKey: 'device.pv220.ink_not_in_place' };
  expect(await ext.setBackgroundImg({ processingMode: 'UV_PRINT' })).toMatchObject(refusal);
});

test('a cancelled scan ends at each of its steps, and no other one begins before that', async () => {
  const { ext, next } = await connect({ plate: 1 });
  const { cisScanManager: manager } = ext;
  const moves = watchHead();
  for (const step of ['measuringHeight', 'scanning']) {
    const abort = new AbortController();
    // Listening starts before the scan does, so that the step cannot pass unnoticed.
    const reached = next('ext:cisScan:step', { step });
    const scan = manager.getBigBoardBgImg({ signal: abort.signal });
    await reached;
    await after(300);
    abort.abort();
    const refusal = { i18n: { key: 'device.pv220.error.scan_cancelling' } };
    // This has to come before the aborted scan is awaited: the refusal applies only while that
    // scan is still winding down.
    await expect(manager.getBigBoardBgImg()).rejects.toMatchObject(refusal);
    expect(await scan).toBeNull();
    // Moves made while the scan was ending are allowed; from here on the head must stay still for
    // 3 seconds.
    moves.length = 0;
    await after(3000);
    expect(moves).toEqual([]);
  }
  expect(await manager.getBigBoardBgImg()).not.toBeNull();
});

test.each(['motionRelativeMove', 'scanStart'])(
  'a scan whose %s the printer never gets can be cancelled at once, and the next one succeeds',
  async (order) => {
    await writeFile(machine.files.path(CALIBRATION_FILES, 'comCalibData.json'), '{"xyAxisCalibration":true}');
    const { ext } = await connect({ plate: 2 });
    const abort = new AbortController();
    const scan = ext.cisScanManager.getSmallBoardBgImg({ signal: abort.signal });
    // Nothing is awaited between starting the scan and installing this mock, so it is in place
    // before the scan can resume from its first wait. The promise resolves only once the order has
    // been sent and has hung for 10 seconds; a scan that never sends it would let the test time
    // out.
    await new Promise<void>((resolve) => {
      vi.spyOn(ext.apis!, order as 'scanStart').mockImplementationOnce(async () => {
        await after(10_000);
        resolve();
        throw new RequestError('timeout', order);
      });
    });
    // The abort falls a second after the timeout, while the scan is dealing with the lost order.
    await after(1000);
    const cancelledAt = Date.now();
    abort.abort();
    expect(await scan).toBeNull();
    expect(Date.now() - cancelledAt).toBeLessThan(5000);
    await after(1000);
    expect(await ext.cisScanManager.getSmallBoardBgImg()).not.toBeNull();
  },
);

test('a scan does not disturb another phone that has begun to measure the plate while the head went home', async () => {
  const { ext } = await connect({ plate: 2 });
  const { startMeasure, finishMeasure } = (await connect({ plate: 2 })).ext.apis!;
  // Fetched before the spy is installed, so the replacement below can still send the head home for
  // real.
  const { printHeadPositionCtrl: goHome } = ext.apis!;
  vi.spyOn(ext.apis!, 'printHeadPositionCtrl').mockImplementationOnce(async (request) => {
    const answer = await goHome(request);
    // The other phone begins after the head is home but before the scan learns of it, so a check
    // made only at the start of the scan would miss it.
    await startMeasure();
    return answer as never;
  });
  const move = vi.spyOn(ext.apis!, 'motionAbsoluteMove');
  const refusal = { success: false, i18nKey: 'device.pv220.measuring' };
  expect(await ext.setBackgroundImg()).toMatchObject(refusal);
  // Both halves matter: the scan sent no absolute move, and it did not end the measurement of the
  // other phone.
  expect([move.mock.calls, machine.ways.phase!()]).toEqual([[], 'measure']);
  await finishMeasure();
});

type Order = (ext: Awaited<ReturnType<typeof connect>>['ext']) => Promise<unknown>;

test.each<[string, Order]>([
  ['picture', (ext) => ext.setBackgroundImg()],
  ['print', (ext) => prePrintingCheck(ext, () => 'begun').catch((refusal) => refusal)],
])(
  'a %s that is ordered while another printer is calibrated is refused, and does not begin by itself afterwards',
  async (_, order) => {
    const { ext } = await connect({ plate: 1, frontDoorOpen: true, rearDoorOpen: true });
    ext.currentModeData = { mode: 'UV_PRINT', meshSize: 1 };
    const moves = watchHead();
    let finish = () => {};
    // Occupies the scan folder until `finish` is called, as the calibration of another printer
    // would.
    const calibration = inScanFolder({}, () => new Promise<void>((resolve) => (finish = resolve)));
    expect(JSON.stringify(await order(ext))).toContain('device.pv220.other_printer_scanned');
    finish();
    await calibration;
    // Had the refused order been queued rather than dropped, the head would move in these 5
    // seconds after the folder is released.
    await after(5000);
    expect(moves).toEqual([]);
  },
);

test('a fault of the sensor is reported once', async () => {
  const { ext } = await connect({ plate: 2, sensorDirty: true });
  const told = vi.spyOn(ext, 'showMessage').mockReturnValue(undefined as never);
  expect(await ext.cisScanManager.getSmallBoardBgImg()).toBeNull();
  const message = { key: 'device.pv220.height_light_path_pollution', args: { code: 2 } };
  expect(told.mock.calls).toEqual([[expect.objectContaining(message)]]);
  expect(ext.cisScanManager.consumeLastScanFailureI18n()).toEqual(message);
  // The connection stays the same, so the earlier failure must not block a later scan.
  turn({ sensorDirty: false });
  expect(await ext.cisScanManager.getSmallBoardBgImg()).not.toBeNull();
});

test('a plate on which the sensor has failed goes down before it comes out: other things may lie higher', async () => {
  const { ext } = await connect({ plate: 1, sensorDirty: true });
  const moves: unknown[] = [];
  const listen = ({ module, info }: Report) => void (module.includes('move/start') && moves.push(info));
  machine.on('report', listen);
  expect(await ext.setBackgroundImg()).toMatchObject({ success: false });
  machine.off('report', listen);
  // Order is the point here: z goes to 0 first, and only then does y go to -100.
  expect(moves.slice(-2)).toEqual([{ info: { z: 0 } }, { info: { y: -100 } }]);
});

test('a printer that is not the active one is scanned, too, but a scan stops when the user leaves its printer', async () => {
  const { ext, next } = await connect({ plate: 2 });
  // Only a browser shows the picture; the native screens get a file.
  Object.assign(ext, { isKwsService: true });
  const active = vi.spyOn(ext.appContext, 'instanceId', 'get').mockReturnValue('another');
  expect(await ext.setBackgroundImg()).toMatchObject({ success: true });
  // The printer has to count as active again, since the second half is about leaving it during a
  // scan.
  active.mockRestore();
  const reached = next('ext:cisScan:step', { step: 'scanning' });
  const picture = ext.setBackgroundImg();
  await reached;
  ext.onInactivate();
  expect(await picture).toMatchObject({ success: false, code: 'device.pv220.cancel_success' });
  expect(machine.ways.phase?.()).toBe('idle');
});

test('a slow printer that reports to be idle on the way to a scan still takes its picture of the plate', async () => {
  const { ext } = await connect({ plate: 1 });
  Object.defineProperty(ext, 'isKwsService', { value: true });
  machine.times.headMove = 4000;
  // Registered as a hook so that the slow head is reset even when the expectation fails; later
  // tests use the same machine.
  onTestFinished(() => {
    machine.times.headMove = undefined;
  });
  expect(await ext.services.capture.captureBackground()).toMatchObject({ success: true });
});

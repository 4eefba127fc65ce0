/*
 * Checks when the height of what lies in the printer is measured, when a known height may be used
 * again, and when a print made for another height or plate is refused, ended or held. The tests
 * share one simulated printer whose plate, lid, doors and object they change at a chosen step,
 * often from inside a replaced api call. Recorded moves show whether the head measured anew, and
 * the app's stored height shows what the print would use. The later tests follow a print through
 * sending, getting ready, pausing and a restart of the app, up to which time the same rules have
 * to hold.
 */
import { zipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import { measureBoard, measureHeight } from '@/exts/PV220/checks/height-rules';
import { hasRotary } from '@/exts/PV220/checks/plates';
import { prePrintingCheck } from '@/exts/PV220/checks/pre-printing-check';
import { EMPTY_DTG_PLATE_Z, EMPTY_PLATE_Z } from '@/exts/PV220/model/open-constants';
import { deviceStateHandler } from '@/exts/PV220/state/device-state';
import { sleepPhone } from '../fast-clock';
import { giveJob, preparePrints } from './prepared-print';
import { after, startTestPrinter } from './test-printer';

const printer = await startTestPrinter({ job: 60_000, headMove: 100 });
const { machine, turn, connect, watchHead } = printer;
const { connectPrepared, states, emptyQueue } = preparePrints(printer);
/**
 * These numbers serve both as the plate that the printer reports and as the size that a project
 * asks for.
 */
const [LARGE, SMALL, GARMENT] = [1, 2, 3];
/**
 * This differs clearly from the 3 mm of a new printer, so a height left over from before cannot
 * pass for a fresh one.
 */
const OBJECT = 40;

// The result is a coordinate and not a thickness: a taller object is met at a smaller z. An object
// of 40 mm is therefore found 40 below the value of the empty plate, and the garment plate has an
// empty value of its own.
test.each([
  ['UV_PRINT', LARGE, EMPTY_PLATE_Z - OBJECT],
  ['UV_PRINT', SMALL, EMPTY_PLATE_Z - OBJECT],
  ['DTG_PRINT', GARMENT, EMPTY_DTG_PLATE_Z - OBJECT],
  ['ROTATE_ATTACHMENT', LARGE, EMPTY_PLATE_Z - OBJECT],
])('%s on plate %i: the head finds what lies there at %i mm', async (mode, plate, height) => {
  const { ext } = await connect({ plate, objectHeight: OBJECT });
  ext.currentModeData = { mode, meshSize: plate };
  // A bottle on the rotary attachment is measured by another function than the flat plates.
  const measure = mode === 'ROTATE_ATTACHMENT' ? measureHeight : measureBoard;
  expect(await measure(ext)).toBe(true);
  expect(ext.deviceControl.getLiftHeightData()).toMatchObject({ is_detect: true, z_coord: height });
  // The printer may still be busy when the answer is there, and the next test uses the same
  // machine.
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
});

test('a large plate is measured at both places, also when the project has its size as text', async () => {
  const { ext } = await connect({ plate: LARGE, objectHeight: OBJECT });
  // The size arrives as "1" here. A strict comparison with the number 1 would not recognise the
  // large plate.
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: String(LARGE) };
  expect(await measureBoard(ext)).toBe(true);
  expect(ext.deviceControl.getLiftHeightData()).toMatchObject({ heightMeasureChoice: 2 });
});

test('of two objects on a large plate the taller one counts, even if the sensor reports the other above its limit', async () => {
  const { ext } = await connect({ plate: LARGE, objectHeight: OBJECT });
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
  const { scanStart } = ext.apis!;
  // The first scan is the real one and finds the object of 40 mm. The second finds only 3 mm, and
  // its own request is replaced so that the sensor searches as far as the empty plate and reports
  // a place beyond the limit that the app had set.
  vi.spyOn(ext.apis!, 'scanStart')
    .mockImplementationOnce(scanStart)
    .mockImplementationOnce(() => {
      turn({ objectHeight: 3 });
      return scanStart({ data: { mode: 'z-measure', z: EMPTY_PLATE_Z } });
    });
  expect(await measureBoard(ext)).toBe(true);
  // The smaller coordinate has to win: the first place lies 40 below the empty plate and the
  // second one only 3.
  expect(ext.deviceControl.getLiftHeightData()).toMatchObject({
    z_coord: EMPTY_PLATE_Z - OBJECT,
    heightMeasureChoice: 2,
  });
});

test('for a bottle a raised plate is lowered first, but a forgotten garment plate is not lifted against the head', async () => {
  const { ext } = await connect({ plate: GARMENT, nothingFound: true });
  // The LAN was lost for a moment.
  ext.onConnectStatusChange(false, true);
  // The first argument stands for the LAN and the second for the cloud, which was there all the
  // time.
  ext.onConnectStatusChange(true, true);
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  const move = vi.spyOn(ext.apis!, 'motionAbsoluteMove');
  expect(await measureHeight(ext)).toBe(false);
  // A larger z is nearer to the heads, so the first move has to go down to 0 before anything is
  // searched for.
  expect(move.mock.calls[0]).toMatchObject([{ data: { coor: { z: 0 } } }]);
  // Nothing was found, so the search went as far as it may. It has to end at 80 and not go on
  // upwards.
  expect(await ext.deviceControl.getAxisPosition()).toMatchObject({ z: 80 });
});

test('a bottle is measured at its place, also when that is 0 and the carriage stands elsewhere', async () => {
  const { ext } = await connect();
  // The position 0 is falsy. Code that asked for a truthy value would take it for missing and
  // measure somewhere else.
  const scan = {
    scanPara: { mode: 'smallBoard' },
    movePos: { scanPosition: 0, firstScanPosition: 0, secondScanPosition: 310 },
  };
  vi.spyOn(ext.calibDataManager, 'getImgListByMode').mockReturnValue(scan);
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  // The carriage is moved away from 0 first. Otherwise a measurement at whatever place it stands
  // would give the same result.
  expect(await ext.deviceCtrlStepMove({ axis: 'y', dir: 1 })).toEqual({ success: true });
  expect(await measureHeight(ext)).toBe(true);
  expect(ext.deviceControl.getLiftHeightData()).toMatchObject({ y_position: 0 });
});

test.each<[string, (ext: Awaited<ReturnType<typeof connect>>['ext']) => Promise<unknown>]>([
  ['a small plate', ({ cisScanManager }) => cisScanManager.getSmallBoardBgImg()],
  ['a printed chart', ({ cisScanManager }) => cisScanManager.scanPrintheadY()],
])('a bottle is measured where it lies, even after a scan of %s', async (_, scan) => {
  const { ext } = await connect({ plate: SMALL });
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  const measurePlace = async () => {
    expect(await measureHeight(ext)).toBe(true);
    return ext.deviceControl.getLiftHeightData()?.y_position;
  };
  const place = await measurePlace();
  await scan(ext);
  // Without this the known height would be used again, and the second result would say nothing
  // about where the head went.
  ext.deviceControl.clearLiftHeightData();
  expect(await measurePlace()).toBe(place);
});

test('a measurement does not disturb another phone that measures a bottle, even between two of its moves', async () => {
  const { ext } = await connect();
  const other = (await connect()).ext.apis!;
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  const move = vi.spyOn(ext.apis!, 'motionAbsoluteMove');
  // The app asks for a known height just before it would move, which makes this the gap between
  // its checks and its first move. It is told that the other phone's move is over, while the next
  // one begins without a report. The answer undefined means that no height is known, so it has to
  // measure.
  vi.spyOn(ext.deviceControl, 'getLiftHeightData').mockImplementationOnce(() => {
    for (const mode of ['Motion', 'Idle']) deviceStateHandler(ext, { mode });
    void other.motionAbsoluteMove({ data: { coor: { z: 50 }, speed: 600 } });
    return undefined;
  });
  await expect(prePrintingCheck(ext, () => 'printed')).rejects.toMatchObject({ key: 'detectHeight' });
  // The refusal is not enough: a single move ordered before it would already have disturbed the
  // other phone.
  expect(move).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
});

test.each(['the link was lost', 'the app has started anew'])(
  'a print can still be queued on a roll after %s',
  async (what) => {
    // This map is what the app keeps between two starts. A second connection with the same map is
    // the same app started anew.
    const stored = new Map<string, unknown>();
    const { ext, join, pullCable } = await connect({}, stored);
    const print = async (app: typeof ext) => {
      giveJob(app);
      app.currentModeData = { mode: 'ROLL_MATERIAL' };
      const startPrintingCheck = () => prePrintingCheck(app, () => app.taskQueue.createTask('RIP_DEVICE'));
      Object.assign(app, { startPrintingCheck });
      expect(await app.processManager.startTask()).toMatchObject({ code: 0 });
    };
    await print(ext);
    await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING']));
    pullCable();
    if (what === 'the link was lost') await join();
    // After a lost link the same app goes on. After a restart a new one has nothing but the stored
    // values to know the height from.
    const app = what === 'the link was lost' ? ext : (await connect({}, stored)).ext;
    const moves = watchHead();
    await print(app);
    // The printer is still printing, so the second print cannot measure. It has to be queued with
    // the height of the first one and without any move, while the exact state in which it waits is
    // left open.
    expect([await states(), moves]).toEqual([['PRINTING', expect.any(String)], []]);
  },
);

test('after a roll was changed, a print with its former height is refused during the print of another phone', async () => {
  // Each phone has a memory of its own, so what one of them measures stays unknown to the other.
  const [first, second] = [(await connect()).ext, (await connect()).ext];
  const print = (app: typeof first) => {
    giveJob(app);
    const startPrintingCheck = () => prePrintingCheck(app, () => app.taskQueue.createTask('RIP_DEVICE'));
    Object.assign(app, { startPrintingCheck });
    return app.processManager.startTask();
  };
  expect(await print(first)).toMatchObject({ code: 0 });
  await emptyQueue();
  // The roll is changed between the prints. The second phone measures 40 mm, while the first one
  // still remembers 3 mm.
  turn({ objectHeight: OBJECT });
  expect(await print(second)).toMatchObject({ code: 0 });
  await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING']));
  // The first phone cannot measure during the other print, and its own height is out of date, so
  // it has to be told to wait.
  expect(await print(first)).toMatchObject({ code: -1, msg: expect.stringContaining('task_running_wait') });
});

test('a garment plate that was put in without a report refuses a flat print before anything rises against the heads', async () => {
  const { ext } = await connect({ plate: LARGE });
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
  const moves = watchHead();
  // The plate is changed on the machine directly and not through turn, so no report is sent and
  // the app still believes in the large one.
  machine.ways.switches!.plate = GARMENT;
  const refusal = { key: 'detectCanvasPallet' };
  await expect(prePrintingCheck(ext, () => 'printed')).rejects.toMatchObject(refusal);
  // The wrong plate has to be noticed before the first move, since measuring for a flat plate
  // would lift the garment plate too far.
  expect(moves).toEqual([]);
});

test('a print for the former plate is refused if that is exchanged while the head goes home to measure it', async () => {
  const { ext } = await connect({ plate: LARGE });
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
  const home = ext.apis!.printHeadPositionCtrl;
  // The exchange happens as the head is ordered home, which is after the plate was checked and
  // before it is measured.
  vi.spyOn(ext.apis!, 'printHeadPositionCtrl').mockImplementationOnce((request) => {
    turn({ plate: SMALL });
    return home(request);
  });
  const refusal = { key: 'detectBigBoardHeight', message: 'device.pv220.start_dropped_opened' };
  // The key names the step that failed, and the message gives the user the reason: something was
  // opened or exchanged.
  await expect(prePrintingCheck(ext, () => 'printed')).rejects.toMatchObject(refusal);
});

test('a known height is measured again only when something else may lie there', async () => {
  const { ext, join, pullCable } = await connect({ plate: LARGE });
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
  const moves = watchHead();
  // This tells whether the head moved. Both a fresh measurement and a height used again answer
  // true, so the answer itself cannot show the difference.
  const measures = async () => {
    moves.length = 0;
    expect(await measureBoard(ext)).toBe(true);
    return moves.length > 0;
  };
  expect(await measures()).toBe(true);
  // The plate stays in the printer.
  expect(await ext.deviceCtrlStepMove({ axis: 'x', dir: 1 })).toEqual({ success: true });
  // The step along x moved the head and not the plate, so the height is still valid.
  expect(await measures()).toBe(false);
  // Each change is followed by a measurement, which makes the height known again for the next one.
  // The entries are worked through in this order, and the small plate stays in the printer from
  // its entry on.
  const changes = {
    // The inspection has only looked at one place of the plate.
    inspection: async () => {
      // An archive without entries is enough for the inspection to succeed.
      const pattern = async () => zipSync({}).buffer;
      vi.spyOn(ext.fileHelper, 'read2Buffer').mockImplementation(pattern as never);
      expect(await ext.nozzleInspection({ head: 1, plate: 'big' })).toEqual({ success: true });
      // The entries after this one have to read files in the usual way again.
      vi.mocked(ext.fileHelper.read2Buffer).mockRestore();
    },
    // The plate may have come out of its door.
    move: async () => {
      expect(await ext.deviceCtrlStepMove({ axis: 'y', dir: -1 })).toEqual({ success: true });
    },
    lid: async () => {
      turn({ lidOpen: true });
      // The app has to hear of the opening before the lid is closed, or there would be nothing for
      // it to react to.
      await vi.waitFor(() => expect(ext.deviceInfo.lid).toBe(true));
      turn({ lidOpen: false });
      await vi.waitFor(() => expect(ext.deviceInfo.lid).toBe(false));
    },
    plate: async () => {
      turn({ plate: SMALL });
      await vi.waitFor(() => expect(ext.deviceInfo.pallet).toBe(SMALL));
    },
    lan: async () => {
      // The cloud is there all the time.
      for (const isLocal of [true, false, true]) ext.onConnectStatusChange(isLocal, true);
    },
    cable: async () => {
      pullCable();
      await join();
    },
    // A phone that has slept may have lost its link long before it notices.
    sleep: async () => sleepPhone(20),
    // What another phone has printed there may be raised.
    print: async () => {
      // The phone has to see the other print both begin and end, and the queue must be empty
      // before the next measurement.
      turn({ otherPhonePrints: true });
      await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('WorkPlay'));
      turn({ otherPhonePrints: false });
      await emptyQueue();
      await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Idle'));
    },
  };
  for (const [name, change] of Object.entries(changes)) {
    await change();
    // The name is part of the compared value, so a failure shows which change was overlooked.
    expect({ [name]: await measures() }).toEqual({ [name]: true });
  }
});

// A flat print may use the height that the picture found, so nothing moves. A bottle does not lie
// where the picture was taken and is measured anew.
test.each([
  ['UV_PRINT', measureBoard, false],
  ['ROTATE_ATTACHMENT', measureHeight, true],
] as const)('after a picture ahead of the first project: %s', async (mode, measure, isAnew) => {
  const { ext } = await connect({ plate: LARGE, objectHeight: 3 });
  await ext.cisScanManager.getBigBoardBgImg();
  // The plate has come out, and a bottle may have taken the place of what lay there.
  turn({ objectHeight: OBJECT });
  ext.currentModeData = { mode };
  const moves = watchHead();
  expect(await measure(ext)).toBe(true);
  // In the flat case no door or lid was reported open, so the app keeps the height although the
  // object is now 40 mm high.
  expect(moves.length > 0).toBe(isAnew);
});

test.each([
  ['open', OBJECT],
  ['closed', 3],
  ['opened and closed since', OBJECT],
])('a door that is %s: a print after a picture is for what is %i mm high', async (door, height) => {
  const { ext } = await connect({ plate: LARGE, objectHeight: 3, frontDoorOpen: door === 'open' });
  Object.assign(ext, { isKwsService: true });
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
  // The picture measures the plate while the object is 3 mm high, and that height is what a later
  // print might use.
  expect(await ext.setBackgroundImg()).toMatchObject({ success: true });
  turn({ objectHeight: OBJECT });
  if (door === 'opened and closed since') {
    turn({ frontDoorOpen: true });
    // The door stays open long enough for the app to hear of it before it is closed again.
    await after(5000);
    turn({ frontDoorOpen: false });
  }
  const heightOf = () => ext.deviceControl.getLiftHeightData()?.z_coord;
  // The check returns what its last argument returns, which here is the height that the print
  // would use. With the door closed all the time that is 3 below the empty plate, and in the other
  // two cases a new measurement finds 40.
  expect(await prePrintingCheck(ext, heightOf)).toBe(EMPTY_PLATE_Z - height);
});

test('what comes in through a door during a picture is measured before the print', async () => {
  const { ext, next } = await connect({ plate: LARGE, objectHeight: 3 });
  Object.assign(ext, { isKwsService: true });
  ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
  // The step "scanning" comes after the measurement, so what enters from then on is missing from
  // the measured height.
  const measured = next('ext:cisScan:step', { step: 'scanning' });
  const picture = ext.setBackgroundImg();
  await measured;
  turn({ objectHeight: OBJECT, frontDoorOpen: true });
  await after(4000);
  turn({ frontDoorOpen: false });
  // The picture itself remains good. Only its height must not be used for the print.
  expect(await picture).toMatchObject({ success: true });
  const heightOf = () => ext.deviceControl.getLiftHeightData()?.z_coord;
  expect(await prePrintingCheck(ext, heightOf)).toBe(EMPTY_PLATE_Z - OBJECT);
});

test('a print that is not made leaves no measured height, but a picture does', async () => {
  const { ext } = await connectPrepared();
  ext.currentModeData = { mode: 'UV_PRINT' };
  let measured: unknown;
  // The height is noted at the moment of the refusal, to show that there was one which could have
  // been left behind.
  const refuse = () => {
    measured = ext.deviceControl.getLiftHeightData();
    return { code: -1, msg: 'refused' };
  };
  Object.assign(ext, { startPrintingCheck: () => prePrintingCheck(ext, refuse) });
  // In the first round no height is known, so the check measures for this print, and the refusal
  // throws the result away. In the second one the height was measured before the start, and the
  // refusal has to leave it.
  for (const isKnown of [false, true]) {
    if (isKnown) await measureBoard(ext);
    expect(await ext.processManager.startTask()).toMatchObject({ msg: 'refused' });
    expect(measured).toBeDefined();
    expect(ext.deviceControl.getLiftHeightData() !== undefined).toBe(isKnown);
  }
});

test('a print that is not made while a picture is taken leaves the picture its height', async () => {
  const { ext } = await connect();
  const refuse = async () => {
    // The refusal waits until the picture has found its height. Clearing up after the refused
    // print therefore falls into the time of the picture.
    await vi.waitFor(() => expect(ext.height.known).toBeDefined());
    return { code: -1, msg: 'refused' };
  };
  Object.assign(ext, { isKwsService: true, startPrintingCheck: refuse });
  const picture = ext.setBackgroundImg();
  expect(await ext.processManager.startTask()).toMatchObject({ msg: 'refused' });
  expect(await picture).toMatchObject({ success: true });
});

test('the picture of a plate says nothing about the bottle whose design was prepared before', async () => {
  const { ext } = await connect({ plate: LARGE, objectHeight: 3 });
  Object.assign(ext, { isKwsService: true });
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  // The request names the mode for which the picture is taken, and that differs from the mode of
  // the prepared project.
  expect(await ext.setBackgroundImg({ processingMode: 'UV_PRINT' })).toMatchObject({ success: true });
  turn({ objectHeight: OBJECT });
  expect(await measureHeight(ext)).toBe(true);
  // With the height of the picture, 3 mm, used for the bottle, this would be wrong by 37.
  expect(ext.deviceControl.getLiftHeightData()).toMatchObject({ z_coord: EMPTY_PLATE_Z - OBJECT });
});

test("a lid opened while the plate of a picture comes out: what was measured doesn't count", async () => {
  const { ext } = await connect({ plate: SMALL });
  const { finishMeasure } = ext.apis!;
  // The lid is opened after the measuring is done but before the printer is told to finish, and
  // the app knows of it before the real request goes out.
  vi.spyOn(ext.apis!, 'finishMeasure').mockImplementationOnce(async () => {
    turn({ lidOpen: true });
    await vi.waitFor(() => expect(ext.deviceInfo.lid).toBe(true));
    return finishMeasure() as never;
  });
  expect(await ext.setBackgroundImg()).toMatchObject({
    success: false,
    code: 'device.pv220.close_lid_before_scan',
  });
  // The height was found with a closed lid, but somebody may have reached in since, so it has to
  // be dropped.
  expect(ext.deviceControl.getLiftHeightData()).toBeUndefined();
});

test.each(['cancel', 'lid', 'cable'])(
  '%s: a measurement ends at each of its steps, and the head stands still',
  async (danger) => {
    const { ext, join, pullCable } = await connect({ plate: LARGE });
    ext.currentModeData = { mode: 'UV_PRINT', meshSize: LARGE };
    const moves = watchHead();
    // The times of homing, the way to the first place, the first measurement and the second one.
    for (const ms of [60, 3500, 6000, 10_500]) {
      const measured = measureBoard(ext);
      await after(ms);
      // This withdraws the running order as a cancel by the user would, without touching the
      // printer or its link.
      if (danger === 'cancel') ext.orders.withdraw('job');
      if (danger === 'lid') turn({ lidOpen: true });
      if (danger === 'cable') pullCable();
      expect(await measured).toBe(false);
      // Without a cable, nobody can stop what the printer is doing.
      if (danger === 'cable') await after(5000);
      // From here on nothing may be ordered any more. A step that goes on after the answer false
      // would show up in the list.
      moves.length = 0;
      await after(5000);
      expect(moves).toEqual([]);
      expect(ext.deviceControl.getLiftHeightData()).toBeUndefined();
      turn({ lidOpen: false });
      // The next round needs a link, a closed lid and an idle printer, or it would fail for the
      // reason of this one.
      if (danger === 'cable') await join();
      await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
    }
    // Four broken measurements must not leave anything behind that blocks a normal one.
    expect(await measureBoard(ext)).toBe(true);
  },
);

test('after a measurement whose end nobody waits for the printer is known to be idle', async () => {
  const { ext } = await connect({ plate: LARGE });
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  const hasScanned = new Promise<void>((resolve) => {
    const modes: unknown[] = [];
    machine.on('report', ({ info }) => {
      modes.push((info as { mode?: string } | undefined)?.mode);
      // Idle alone would not do, as the printer may report it before the scan. Once a scan was
      // seen, the next report of Idle is its end.
      if (modes.includes('Scan') && modes.at(-1) === 'Idle') resolve();
    });
  });
  const measured = measureHeight(ext);
  await hasScanned;
  // The app knows that the scan has ended, but not yet what was found.
  await after(100);
  // The order is withdrawn between the end of the scan and its result, so nobody is left who waits
  // for the rest.
  ext.orders.withdraw('job');
  expect(await measured).toBe(false);
  await after(3000);
  // The app must not go on believing that the printer scans, since that would make it refuse the
  // next order.
  expect(ext.deviceInfo).toMatchObject({ currentDeviceMode: 'Idle', currentStatus: 'IDLE' });
});

test('a printer that has measured is known to be idle, even when it refuses to report that again', async () => {
  const { ext } = await connect({ plate: LARGE });
  ext.currentModeData = { mode: 'ROTATE_ATTACHMENT' };
  // This refuses every call and not just the first, so the app cannot get its knowledge by asking
  // often enough.
  vi.spyOn(ext.apis!, 'syncDeviceState').mockRejectedValue(new Error('busy'));
  expect(await measureHeight(ext)).toBe(true);
  const idle = { currentDeviceMode: 'Idle', currentStatus: 'IDLE' };
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject(idle));
});

test('a print does not disturb another phone that has begun to measure the plate since the first checks', async () => {
  const { ext } = await connectPrepared();
  const other = await connect();
  ext.currentModeData = { mode: 'UV_PRINT' };
  Object.assign(ext, { startPrintingCheck: () => prePrintingCheck(ext, () => undefined) });
  const { getPrinterHeadInfo } = ext.apis!;
  // The other phone begins while this one is in the middle of its checks, so the first of them
  // have still found the printer free.
  vi.spyOn(ext.apis!, 'getPrinterHeadInfo').mockImplementationOnce(async (request) => {
    await other.ext.apis!.startMeasure();
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Measure'));
    return getPrinterHeadInfo(request) as never;
  });
  const moves = watchHead();
  expect(await ext.processManager.startTask()).toMatchObject({ msg: 'device.pv220.measuring' });
  // The printer has to be measuring still. Clearing up after the refusal must not finish a
  // measurement that belongs to the other phone.
  expect([moves, machine.ways.phase!()]).toEqual([[], 'measure']);
  await other.ext.apis!.finishMeasure();
});

// A row names the request at which something happens, the change and what is changed back. Where
// the lid is closed again, the printer looks as it did before, and only the remembered opening can
// stop the print.
test.each([
  ['the lid is open', 'processingUpload', { lidOpen: true }, {}],
  ['the lid was opened', 'processingUpload', { lidOpen: true }, { lidOpen: false }],
  ['it was as the printer made the task', 'createTask', { lidOpen: true }, { lidOpen: false }],
  ['the plate is another one', 'processingUpload', { plate: SMALL }, {}],
] as const)(
  'a print that is sent for another height does not begin: %s',
  async (_, at, change, changeBack) => {
    const { ext, state } = await connectPrepared();
    const { [at]: send } = ext.apis!;
    vi.spyOn(ext.apis!, at).mockImplementationOnce(async (request) => {
      turn(change);
      // The change lasts half a second, so that it can be reported before it is undone.
      await after(500);
      turn(changeBack);
      return send(request) as never;
    });
    expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
    // The start was already answered with code 0, so the reason can reach the user only as the
    // last error.
    await vi.waitFor(() => expect(state().lastError).toContain('device.pv220.start_dropped_opened'));
    expect(await states()).toEqual([]);
  },
);

test.each([
  ['UV_PRINT', []],
  ['ROLL_MATERIAL', ['PRINTING']],
])('a link is lost while a print is packed, and the lid opened meanwhile: %s', async (mode, left) => {
  const { ext, reconnect } = await connectPrepared();
  ext.currentModeData = { mode };
  // The link goes and comes back while the data is being packed. The app cannot know what was done
  // to the plate meanwhile, so a flat print is dropped, while one on a roll goes on.
  const prepareRipSourceZip = async () => {
    await reconnect();
    return { zipPath: '/input.zip' };
  };
  vi.stubGlobal('QoApi', { kwsProcessingService: { prepareRipSourceZip } });
  // The start is answered alike in both rows. Only the queue shows whether the print was made.
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
  await vi.waitFor(async () => expect(await states()).toEqual(left));
});

test.each([
  ['a lid opened', 'is still told of it', 0, { lidOpen: true }],
  ['a lid opened', 'cares for its heads', 60, { lidOpen: true }],
  ['a plate exchanged', 'cares for its heads', 60, { plate: SMALL }],
])('%s while the printer %s ends the print', async (_, __, headCare, change) => {
  turn({ headCare });
  const { ext } = await connectPrepared();
  const reachIn = async () => {
    turn(change);
    const told = 'plate' in change ? { pallet: SMALL } : { lid: true };
    // The app has to know of the change before the test goes on, since it is the app that ends the
    // print.
    await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject(told));
  };
  const { notifyTaskInfo: send } = ext.apis!;
  vi.spyOn(ext.apis!, 'notifyTaskInfo').mockImplementationOnce(async (request) => {
    const answer = await send(request);
    // Without care for the heads there is no long phase to wait for, so the change is tied to the
    // answer to the last request. With care of 60 s it comes further below, while the printer
    // reports that it cleans.
    if (!headCare) await reachIn();
    return answer as never;
  });
  expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
  if (headCare) {
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Clean'));
    await reachIn();
  }
  // The printer itself would only pause the print.
  await vi.waitFor(async () => expect(await states()).toEqual([]));
  // Otherwise the printer would go on caring for its heads.
  turn({ lidOpen: true });
});

test.each(['the LAN was lost', 'the app has started anew'])(
  'opening the lid while the printer still gets ready ends a flat print even when %s since',
  async (what) => {
    // The care lasts 600 s, so the printer is still getting ready when the lid is opened at the
    // end.
    const phone = await connect({ headCare: 600 });
    const { ext } = phone;
    ext.currentModeData = { mode: 'UV_PRINT' };
    giveJob(ext);
    expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Clean'));
    if (what === 'the LAN was lost')
      for (const isLocal of [true, false, true]) ext.onConnectStatusChange(isLocal, true);
    else {
      await phone.close();
      // The new app has only the stored values to know that this flat print is its own and must
      // end when the lid is opened.
      await connect({}, phone.stored);
    }
    await after(3000);
    // The print has to be there still after the loss or the restart. Otherwise the empty queue
    // below would prove nothing.
    expect(await states()).toEqual(['TRANSFERRING']);
    turn({ lidOpen: true });
    await vi.waitFor(async () => expect(await states()).toEqual([]));
  },
);

test.each(['the LAN was lost', 'the app was closed'])(
  'exchanging the plate while %s ends a flat print for which the printer still gets ready',
  async (what) => {
    const phone = await connect({ headCare: 600, plate: LARGE });
    const { ext } = phone;
    ext.currentModeData = { mode: 'UV_PRINT' };
    giveJob(ext);
    expect(await ext.processManager.startTask()).toMatchObject({ code: 0 });
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Clean'));
    if (what === 'the LAN was lost') {
      ext.onConnectStatusChange(false, true);
      turn({ plate: SMALL });
      // The simulated printer still reports the plate at this point, so the test waits for that
      // report and then makes the app forget it.
      await vi.waitFor(() => expect(ext.deviceInfo.pallet).toBe(SMALL));
      // Without the LAN the app isn't told of the new plate.
      ext.updateDeviceInfo({ pallet: undefined });
      ext.onConnectStatusChange(true, true);
    } else {
      await phone.close();
      // The new plate is in the printer before the app connects again, so no report of a change
      // will come. The app has to compare the plate with the stored one.
      await connect({ plate: SMALL }, phone.stored);
    }
    // The second argument is the time limit in milliseconds. The default of one second could be
    // too short here.
    await vi.waitFor(async () => expect(await states()).toEqual([]), 5000);
    // Otherwise the printer would go on caring for its heads.
    turn({ lidOpen: true });
  },
);

test('exchanging the plate ends a print for which the printer gets ready even when another one was cancelled before', async () => {
  const { ext } = await connect({ headCare: 600, plate: LARGE });
  ext.currentModeData = { mode: 'UV_PRINT' };
  giveJob(ext);
  const makeReady = async () => {
    const { taskId } = await ext.processManager.startTask();
    await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Clean'));
    return taskId!;
  };
  // The first print is cancelled while the printer gets ready for it. Whatever the app watches for
  // that print must not end the watch for the next one.
  await ext.processManager.cancel(await makeReady());
  await makeReady();
  // The app has finished bringing the print, so the exchange has to be noticed by something that
  // outlasts the start.
  await vi.waitFor(() => expect(ext.taskQueue.isBringingPrint).toBe(false));
  turn({ plate: SMALL });
  await vi.waitFor(async () => expect(await states()).toEqual([]), 5000);
  // Otherwise the printer would go on caring for its heads.
  turn({ lidOpen: true });
});

test('a print that was sent after another one stays when the lid is opened between them', async () => {
  const { ext, state } = await connectPrepared();
  const { taskId } = await ext.processManager.startTask();
  // The stage is polled every millisecond, so that the pause comes as early in the print as
  // possible.
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'), { interval: 1 });
  // A paused print keeps its place in the queue, so the second one waits until the test cancels
  // the first.
  await ext.processManager.pause();
  await ext.processManager.startTask();
  await vi.waitFor(async () => expect(await states()).toEqual(['PAUSED', 'WAIT_PRINT']));
  await vi.waitFor(() => expect(ext.taskQueue.isBringingPrint).toBe(false));
  // The care is switched on only now, so the first print began without it and the second one will
  // need it.
  turn({ headCare: 60 });
  // This gives the waiting print its turn, and the printer begins to care for its heads.
  await ext.processManager.cancel(taskId!);
  await vi.waitFor(() => expect(ext.deviceInfo.currentDeviceMode).toBe('Clean'));
  turn({ lidOpen: true });
  await after(5000);
  // The second print is only paused. It was completely sent before the lid was opened, and it must
  // not be dropped like a print that is still on its way.
  expect(await states()).toEqual(['PAUSED']);
});

test.each<[string, object, object]>([
  ['on another plate', { plate: GARMENT }, { plate: SMALL }],
  ['with the rotary attachment in its way', { rotary: true }, { rotary: false }],
])('a paused print does not go on %s', async (_, change, before) => {
  const { ext, state } = await connectPrepared();
  turn({ plate: SMALL });
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  turn({ lidOpen: true });
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  // The list of attachments is kept as it was before the change, to recognise below when the app
  // knows that all is as before.
  const { extPluginData } = ext.deviceInfo;
  turn(change);
  turn({ lidOpen: false });
  // Only the row with the rotary attachment changes this list, and the app has to know of it
  // before it is asked to go on.
  if ('rotary' in change) await vi.waitFor(() => expect(ext.deviceInfo.extPluginData).toHaveLength(1));
  const message = 'device.pv220.plate_validation_failed_tip';
  await expect(ext.processManager.continueProcess()).rejects.toMatchObject({ message });
  // The refusal is not final. With everything put back, the same print can go on.
  turn(before);
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ pallet: SMALL, extPluginData }));
  await ext.processManager.continueProcess();
  expect(await states()).toEqual(['PRINTING']);
});

test('a paused print does not go on with another plate after a restart of the app either', async () => {
  const phone = await connect({ plate: SMALL });
  giveJob(phone.ext);
  await phone.ext.processManager.startTask();
  await vi.waitFor(() => expect(phone.ext.deviceInfo.currentDeviceMode).toBe('WorkPlay'));
  await phone.ext.processManager.pause();
  await phone.close();
  // The garment plate is in the printer before the new app connects. The app can know only from
  // the stored values that the print began on the small one.
  const { ext } = await connect({ plate: GARMENT }, phone.stored);
  await vi.waitFor(() => expect(ext.processManager.getProcessingState().stage).toBe('PAUSE_PROCESS'));
  const message = 'device.pv220.plate_validation_failed_tip';
  await expect(ext.processManager.continueProcess()).rejects.toMatchObject({ message });
  // The refusal must leave the print paused, so that the user can still put the right plate back.
  expect(await states()).toEqual(['PAUSED']);
});

test('a print goes on with the rotary attachment that was unplugged while it ran', async () => {
  const { ext, state } = await connectPrepared();
  const plug = async (rotary: boolean) => {
    turn({ rotary });
    await vi.waitFor(() => expect(hasRotary(ext.deviceInfo)).toBe(rotary));
  };
  // The attachment is plugged in when the print begins, and that is the state with which it is
  // compared later.
  await plug(true);
  await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  await plug(false);
  await ext.processManager.pause();
  // The printer is now as it was at the start, though not as it was at the pause. A comparison
  // with the moment of the pause would refuse the print.
  await plug(true);
  await ext.processManager.continueProcess();
  expect(await states()).toEqual(['PRINTING']);
  turn({ rotary: false });
});

test.each([
  ['another plate', false],
  ['another plate, also when the LAN was lost since it was put in', true],
])('after a paused print was cancelled, the next one does not begin on %s', async (_, isLost) => {
  const { ext, state } = await connectPrepared();
  turn({ plate: LARGE });
  const { taskId } = await ext.processManager.startTask();
  await vi.waitFor(() => expect(state().stage).toBe('START_PROCESS'));
  // The second print is sent while the large plate is in the printer, so it is meant for that one.
  await ext.processManager.startTask();
  await vi.waitFor(async () => expect(await states()).toEqual(['PRINTING', 'WAIT_PRINT']));
  turn({ lidOpen: true });
  await vi.waitFor(() => expect(state().stage).toBe('PAUSE_PROCESS'));
  turn({ plate: SMALL, lidOpen: false });
  // The app has to know both of the new plate and of the closed lid before the cancel gives the
  // waiting print its turn.
  await vi.waitFor(() => expect(ext.deviceInfo).toMatchObject({ pallet: SMALL, lid: false }));
  // In the second row the LAN goes and comes back. In the first the list is empty and nothing
  // happens.
  for (const isLocal of isLost ? [false, true] : []) ext.onConnectStatusChange(isLocal, true);
  await after(1000);
  await ext.processManager.cancel(taskId!);
  // The cancel removes the first print, and the second one must not take its turn on the small
  // plate, so the queue ends up empty.
  expect(await states()).toEqual([]);
});

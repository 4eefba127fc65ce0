/*
 * Checks what happens to the calibration documents in the printer and on the phone when requests
 * fail, transfers are cut off or another phone writes. The tests reach the printer's files
 * directly through pathOf and read, while the extension under test goes through its requests, so
 * both sides can be compared. One printer serves the whole file and its documents carry over from
 * test to test. A test therefore writes its own starting document or reads the present one first.
 */
import { readFile, rm, writeFile } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { withCalibrationMode } from '@/exts/PV220/calibration/calibration-mode';
import { isGratingless } from '@/exts/PV220/model/nozzle-assets';
import { calibrationFile } from '@/exts/PV220/queue/task-folders';
import { ownFolderName } from '@/exts/printer-core/own-folder';
import { after, startTestPrinter } from './test-printer';

const { machine, turn, connect, watchHead } = await startTestPrinter();
const CALIBRATION_FILES = 3;
const pathOf = (name: string) => machine.files.path(CALIBRATION_FILES, name);
const read = async (name: string) => JSON.parse(await readFile(pathOf(name), 'utf8'));

/**
 * Stands in for a request and rejects with a plain object that carries the code, not with an
 * Error.
 */
const busy = async () => {
  throw { code: 503, message: 'busy' };
};
const openDoors = { plate: 1, frontDoorOpen: true, rearDoorOpen: true };

test('a printer that could not answer whether it has a grating as it connected is not aligned like one without', async () => {
  // While this is set, only the question about the extensions fails; other requests go through to
  // the printer.
  let isSilent = true;
  const { ext } = await connect(openDoors, undefined, ({ name }, _, send) =>
    isSilent && name === 'getDeviceExtensionsConfig' ? busy() : send(),
  );
  await vi.waitFor(() => expect(ext.deviceInfo.temp).toBeDefined());
  isSilent = false;
  // Without an answer the printer counts as one without a grating. Inside the calibration mode the
  // same question gives false, so the answer has to be fetched anew before the callback runs.
  expect(isGratingless(ext)).toBe(true);
  const { signal } = new AbortController();
  expect(await withCalibrationMode(ext, signal, async () => isGratingless(ext))).toBe(false);
});

test("the readings of a print calibration are added to the printer's own file, or to none", async () => {
  const { ext, next } = await connect(openDoors);
  const before = await read('printerCali.json');
  // The new offset is the stored one plus the reading. If the stored one cannot be read there is
  // nothing to add to, and the file must stay as it is.
  vi.spyOn(ext.apis!, 'getPrinterCaliFile').mockImplementation(busy as never);
  // The promise is made before the call, so that a result that comes quickly is not missed.
  const ended = next('ext:printCali:result');
  // Accepted means only that the work has begun. The failure to read the file arrives later, as
  // the result.
  expect(await ext.printCali.apply(3, -4)).toEqual({ accepted: true });
  expect(await ended).toMatchObject({ success: false, code: 'PRINT_FILE_READ_FAILED' });
  expect(await read('printerCali.json')).toEqual(before);
});

test('the readings are applied during a print of another phone, which keeps the head', async () => {
  const { ext, next } = await connect(openDoors);
  // The other phone's print must outlast the test. The former time is put back at the end, because
  // the machine is shared.
  const { job } = machine.times;
  machine.times.job = 600_000;
  turn({ otherPhonePrints: true });
  // The extension has to know of the print before it applies the readings, or it would not leave
  // the head alone for that reason.
  await vi.waitFor(() => expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS'));
  const move = vi.spyOn(ext.apis!, 'motionAbsoluteMove');
  const ended = next('ext:printCali:result');
  await ext.printCali.apply(1, 1);
  expect(await ended).toMatchObject({ success: true });
  expect(move).not.toHaveBeenCalled();
  await ext.cancelProcessing();
  machine.times.job = job;
});

test('readings that the printer has stored count as applied when it loses its power while the head goes home', async () => {
  const { ext, next, pullCable } = await connect(openDoors);
  const ended = next('ext:printCali:result');
  // The phase in which the head goes home comes after the readings have been stored, so a loss of
  // power from here on costs no data.
  const resetting = next('ext:printCali:state', { phase: 'resetting' });
  await ext.printCali.apply(1, 1);
  await resetting;
  pullCable();
  expect(await ended).toMatchObject({ success: true });
});

test('the phone stores the calibration that the readings have produced in place of the former one', async () => {
  const { ext, next } = await connect(openDoors);
  const kept = calibrationFile(ext, `${ownFolderName(ext.deviceInfo)}/printerCali.json`);
  // A copy of one byte stands for the former calibration; it cannot be mistaken for the new one in
  // the comparison below.
  await ext.fileHelper.writeData(kept, new ArrayBuffer(1));
  const ended = next('ext:printCali:result');
  await ext.printCali.apply(1, 1);
  expect(await ended).toMatchObject({ success: true });
  // Fetched from the printer after the result and compared byte by byte with the phone's copy.
  const own = await ext.apis!.getPrinterCaliFile<Blob>();
  expect(await ext.fileHelper.read2Buffer(kept)).toEqual(await own.arrayBuffer());
});

test('what another phone has written to the common calibration stays', async () => {
  const { ext } = await connect();
  const { calibDataManager: documents } = ext;
  const name = 'comCalibData.json';
  await writeFile(pathOf(name), JSON.stringify({ printheadYPos: 60 }));
  // This first change and sync leave the phone with a copy in which printheadYPos is 60, which the
  // other phone's 70 then makes stale.
  await documents.setInitHeightMeasureZ(4);
  await documents.syncComCalibDataToDevice();
  const theirs = { printheadYPos: 70, xyAxisCalibrationA: 1 };
  await writeFile(pathOf(name), JSON.stringify(theirs));

  // If the printer's document cannot be read, the sync has to reject. Writing the phone's copy
  // instead would turn the other phone's 70 back into 60.
  const download = vi.spyOn(ext.apis!, 'getComCaliFile').mockImplementation(busy as never);
  await documents.setInitHeightMeasureZ(5);
  await expect(documents.syncComCalibDataToDevice()).rejects.toThrow('COM_CALIB_DATA_UNAVAILABLE');
  expect(await read(name)).toEqual(theirs);
  download.mockRestore();
  // The change of the failed sync is still pending and now joins the other phone's values: 70 and
  // 1 stay, and initHeightMeasureZ becomes 5.
  await documents.syncComCalibDataToDevice();
  expect(await read(name)).toMatchObject({ ...theirs, initHeightMeasureZ: 5 });
});

// Both texts are valid JSON, so parsing alone does not reveal that the calibration is gone.
test.each(['null', '{}'])(
  'a common calibration that the printer has lost stays on the phone: %s',
  async (lost) => {
    const { ext } = await connect();
    const { calibDataManager: documents } = ext;
    const known = { printheadYPos: 60 };
    // The first round gives the phone the known document. In the second the printer holds only the
    // lost text, and the phone must still return what it knew.
    for (const text of [JSON.stringify(known), lost]) {
      await writeFile(pathOf('comCalibData.json'), text);
      expect(await documents.ensureComDoc()).toEqual(known);
    }
    // Whether this sync succeeds is left open; what counts is that the known values are there
    // afterwards.
    await documents.syncComCalibDataToDevice().catch(() => undefined);
    expect(await documents.ensureComDoc()).toMatchObject(known);
  },
);

test("one empty answer does not make the default calibration replace the printer's own, neither here nor in the printer", async () => {
  const { ext } = await connect();
  const { calibDataManager: documents, deviceControl } = ext;
  // A mark that shows where a document comes from: if it is missing after a fetch, the printer's
  // own document has been replaced.
  const note = 'by a technician';
  await writeFile(
    pathOf('cisCalibData.json'),
    JSON.stringify({ ...(await read('cisCalibData.json')), note }),
  );
  // Both ways of loading are tried, each after the phone's copy has been removed, so that no older
  // copy can hide a wrong result.
  for (const fetch of [() => documents.loadForChange(), () => deviceControl.fetchCisCalibFile()]) {
    await documents.remove();
    // Only the first answer is empty. Asking once more reaches the real document.
    vi.spyOn(ext.apis!, 'getCISCaliFile').mockResolvedValueOnce(new Blob([]) as never);
    await fetch();
    expect(documents.parsed).toMatchObject({ note });
  }
});

test('a phone without the calibration of a printer that does not answer scans nothing', async () => {
  const { ext } = await connect();
  await ext.calibDataManager.remove();
  // Each attempt fails here, and the fetch reports that with false instead of throwing.
  vi.spyOn(ext.apis!, 'getCISCaliFile').mockRejectedValue(new Error('timeout'));
  expect(await ext.deviceControl.fetchCisCalibFile()).toBe(false);
});

test("an alignment changes the printer's own document, and only where it has measured", async () => {
  const { ext, next } = await connect(openDoors);
  const name = 'cisCalibData.json';
  const before = { ...(await read(name)), note: 'by a technician' };
  await writeFile(pathOf(name), JSON.stringify(before));

  // The alignment changes only parts of the document, so it needs the whole of it first. Without
  // the download it fails and leaves the file untouched.
  const download = vi.spyOn(ext.apis!, 'getCISCaliFile').mockImplementation(busy as never);
  const failed = next('ext:scanAlign:result');
  await ext.scanAlign.startCalibration();
  expect(await failed).toMatchObject({ success: false, errorCode: 'device.pv220.onboarding.data_missing' });
  expect(await read(name)).toEqual(before);
  download.mockRestore();

  const ended = next('ext:scanAlign:result');
  // With the download restored, the same calibration is continued and may now write.
  await ext.scanAlign.retryCalibration();
  expect(await ended).toEqual({ success: true });
  const { publicPerspectiveMatrix } = ext.scanAlign.getCalibValue();
  // The measured matrix must differ from the former one, while getImgList and the note, which are
  // not measured, come through unchanged.
  expect(publicPerspectiveMatrix).not.toEqual(before.publicPerspectiveMatrix);
  const { getImgList, note } = before;
  expect(await read(name)).toMatchObject({ publicPerspectiveMatrix, getImgList, note });
});

test('calibrations replace files that a loss of power has cut short in the printer', async () => {
  const names = ['cisCalibData.json', 'comCalibData.json', 'printerCali.json'];
  // The text breaks off inside a string, so JSON.parse throws on it. A calibration that insisted
  // on reading the old file could never replace it.
  for (const name of names) await writeFile(pathOf(name), '{"updateTime": "2026-0');
  const { ext, next } = await connect(openDoors);
  const aligned = next('ext:scanAlign:result');
  await ext.scanAlign.startCalibration();
  expect(await aligned).toEqual({ success: true });
  const applied = next('ext:printCali:result');
  await ext.printCali.apply(1, 1);
  expect(await applied).toMatchObject({ success: true });
  // Reading parses the file, so a text that is still cut short would throw here.
  for (const name of names) expect(await read(name)).toBeTypeOf('object');
});

type Calibrate = (ext: Awaited<ReturnType<typeof connect>>['ext']) => Promise<unknown>;

// Each row holds the file, the request that writes it, the name in the messages, and the call that
// makes the extension write.
test.each<[string, string, string, Calibrate]>([
  ['printerCali.json', 'updatePrinterCaliFile', 'printCali', (ext) => ext.printCali.apply(3, -4)],
  ['cisCalibData.json', 'updateCISCaliFile', 'scanAlign', (ext) => ext.scanAlign.retryCalibration()],
])(
  'a link that is lost in the middle of %s costs the printer only that',
  async (name, request, messages, calibrate) => {
    // Known values from which the end of the test can be worked out, and a note that no
    // calibration measures.
    const known = { ...(await read(name)), headOffset: { X: 1, Y: 1 }, note: 'from the factory' };
    await writeFile(pathOf(name), JSON.stringify(known));
    let isCutOff = false;
    // Cuts off only the first request of the given name. The transfer is slowed to 4000 ms and the
    // cable pulled after 2000 ms, so the link goes in the middle of the file.
    const { ext, next, join, pullCable } = await connect(openDoors, undefined, async (entry, _, send) => {
      if (entry.name !== request || isCutOff) return send();
      isCutOff = true;
      turn({ transferDelay: 4000 });
      const sent = send();
      await after(2000);
      pullCable();
      // Back to no delay, so that the second try is not slowed as well.
      turn({ transferDelay: 0 });
      return sent;
    });
    const failed = next(`ext:${messages}:result`);
    await calibrate(ext);
    expect(await failed).toMatchObject({ success: false });
    // The part that has arrived is dropped, and the former file is gone too, so the printer now
    // has none.
    await vi.waitFor(() => expect(read(name)).rejects.toThrow('ENOENT'));
    await join();
    // Longer than the 5000 ms for which Transfers keeps the channel of an app that has gone
    // occupied; an earlier try could be refused for that.
    await after(6000);
    const ended = next(`ext:${messages}:result`);
    await calibrate(ext);
    expect(await ended).toMatchObject({ success: true });
    // The printer had no file left to read, so the note can only have come from what the phone
    // kept. For the print calibration the offset of 1, 1 plus the readings 3, -4 gives 4, -3,
    // counted once despite two tries. The alignment leaves the offset alone.
    const { note, headOffset } = await read(name);
    expect({ note, headOffset }).toEqual({
      note: known.note,
      headOffset: messages === 'printCali' ? { X: 4, Y: -3 } : known.headOffset,
    });
  },
);

test('charts can be printed again after an interrupted try has cost the printer its calibration', async () => {
  const { ext, next } = await connect(openDoors);
  const name = 'printerCali.json';
  const known = await read(name);
  // Once only, the write deletes the printer's file and then fails, as an interrupted upload would
  // leave it.
  vi.spyOn(ext.apis!, 'updatePrinterCaliFile').mockImplementationOnce(async () => {
    await rm(pathOf(name));
    return busy();
  });
  const failed = next('ext:printCali:result');
  await ext.printCali.apply(3, -4);
  expect(await failed).toMatchObject({ success: false });
  const printed = next('ext:printCali:result');
  // Printing charts brings the kept calibration back to the printer, without the readings 3, -4,
  // whose result was a failure.
  await ext.printCali.start();
  expect(await printed).toMatchObject({ success: true });
  expect(await read(name)).toEqual(known);
});

test('a calibration whose end the printer refuses is not reported as ended, and ends later', async () => {
  const { ext, next } = await connect({ newFromBox: true, plate: 2 });
  const told = vi.spyOn(ext, 'showMessage');
  const reached = next('ext:initCali:state', { phase: 'hdr' });
  await ext.initCalibration.startCalibration();
  await reached;
  await after(300);
  const ended = next('ext:initCali:result');
  // From here the printer refuses requests, so the reset cannot end the calibration in the
  // printer, and the user has to be told so.
  turn({ refuses: true });
  ext.initCalibration.reset();
  await ended;
  expect(told.mock.lastCall).toMatchObject([{ key: 'device.pv220.calibration_not_stopped' }]);
  turn({ refuses: false });
  // The test makes no further call, so the extension itself has to repeat the end until the
  // printer accepts it.
  await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
});

test("the sensor's lights get their former power back after a trial that the link has cut off", async () => {
  const former = JSON.stringify({ r: 18, g: 24, b: 30 });
  machine.configs.cisLinearExposureDpi300 = former;
  const { ext, join, pullCable, next } = await connect({ newFromBox: true, plate: 2 });
  // Both phases change the power of the lights, so each is cut off once.
  for (const phase of ['opticalPath', 'hdr']) {
    const reached = next('ext:initCali:state', { phase });
    expect(await ext.initCalibration.retryCalibration()).toEqual({ accepted: true });
    await reached;
    // Waits until a trial value has replaced the former one, polling at short intervals so that
    // the cable is pulled while it is in force.
    await vi.waitFor(() => expect(machine.configs.cisLinearExposureDpi300).not.toBe(former), { interval: 2 });
    const ended = next('ext:initCali:result');
    pullCable();
    await ended;
    // Without a link nothing could be put back, so the trial value is still there. Only after the
    // phone has joined again does the former one return.
    expect(machine.configs.cisLinearExposureDpi300).not.toBe(former);
    await join();
    await vi.waitFor(() => expect(machine.configs.cisLinearExposureDpi300).toBe(former));
    await vi.waitFor(() => expect(machine.ways.phase?.()).toBe('idle'));
  }
});

test('a move that the printer refuses has not begun', async () => {
  const { ext } = await connect();
  const moves = watchHead();
  // The refused move must not leave the extension believing that one is under way, or the second
  // call would fail too. Only that second move reaches the head.
  turn({ refuses: true });
  expect(await ext.deviceCtrlStartMove({ axis: 'x', dir: 1 })).toMatchObject({ success: false });
  turn({ refuses: false });
  expect(await ext.deviceCtrlStartMove({ axis: 'x', dir: 1 })).toEqual({ success: true });
  await vi.waitFor(() => expect(moves).toHaveLength(1));
});

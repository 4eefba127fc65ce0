/*
 * Checks the calibration documents against a fake printer and a phone whose storage is a map.
 * createPrinter sets the printer's common document and records what is uploaded. The map is shared
 * by the printers of one test, so a later printer finds the files that an earlier one has left,
 * and the serial number decides whether they count for it. The map and the flag for a full phone
 * are reset before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../fake-printer';
import { boardOriginOffset } from '../model/limits';
import { COM_CALIB_VERSION, defaultCisCalibration } from '../model/sensor-calibration';
import { resolveComScanConfig } from './com-scan-config';

/** A printer whose common document is `common`, and a phone with files. */
function createPrinter(common?: object, snCode = 'A') {
  const uploads: Record<string, Record<string, unknown>> = {};
  const take =
    (name: string) =>
    async ({ data }: { data: Blob }) => {
      // An upload without content is recorded as an empty object instead of failing here in
      // JSON.parse.
      uploads[name] = JSON.parse((await data.text()) || '{}');
    };
  const printer = createFakeUvPrinter({
    // Without `common`, the printer does answer, but with undefined. The tests for a printer that
    // can't be read replace this call with one that throws.
    getComCaliFile: () => common && new Blob([JSON.stringify(common)]),
    updateComCaliFile: take('common') as never,
    updateCISCaliFile: take('sensor') as never,
  });
  vi.spyOn(printer.ext, 'fileHelper', 'get').mockReturnValue({
    exists: async (path: string) => files.has(path),
    read2Buffer: async (path: string) => files.get(path),
    writeData: async (path: string, data: Uint8Array) => {
      // A full phone keeps the first 9 bytes and then throws, like a write that breaks off.
      // Writing straight over a good copy would therefore damage it.
      files.set(path, isFull ? data.slice(0, 9) : data);
      if (isFull) throw new Error('no space left on the phone');
    },
    removeSync: async (path: string) => files.delete(path),
    async rename(from: string, to: string) {
      files.set(to, files.get(from)!);
      files.delete(from);
    },
  } as never);
  printer.ext.updateDeviceInfo({ snCode });
  return { documents: printer.ext.calibDataManager, ext: printer.ext, uploads };
}
const files = new Map<string, Uint8Array>();
let isFull = false;
beforeEach(() => {
  files.clear();
  isFull = false;
  // Vitest runs the returned function after the test.
  return () => vi.unstubAllGlobals();
});

test('the offset of a plate counts only when both of its numbers are known', async () => {
  // smallBoard has no y, so its default stays. For largeBoard, the text '5' becomes 5 and null
  // becomes 0. The unknown plate `other` adds nothing to the result.
  const canvasOffset = { smallBoard: { x: '5' }, largeBoard: { x: '5', y: null }, other: { x: 1, y: 1 } };
  const { documents } = createPrinter({ canvasOffset });
  expect(await documents.getCanvasOffset(boardOriginOffset)).toEqual({
    ...boardOriginOffset,
    largeBoard: { x: 5, y: 0 },
  });
});

test('a printer that can’t be read once still prints at its calibrated place', async () => {
  const smallBoard = { x: 5, y: 7 };
  const { documents, ext } = createPrinter({ canvasOffset: { smallBoard } });
  await documents.getCanvasOffset(boardOriginOffset);
  // A full phone keeps the copy that it has.
  isFull = true;
  await documents.getCanvasOffset(boardOriginOffset);
  // From here on only the copy stored by the first call can supply smallBoard, and it must have
  // outlived the broken write of the second call.
  ext.apis!.getComCaliFile = async () => {
    throw new Error('busy');
  };
  expect(await documents.getCanvasOffset(boardOriginOffset)).toMatchObject({ smallBoard });
});

test('the first print of a phone is at the calibrated place, though one answer got lost', async () => {
  const canvasOffset = { smallBoard: { x: 5, y: 7 } };
  const { documents, ext } = createPrinter();
  // The first read is rejected and the second brings the document. The phone has no copy yet, so
  // the offset can only come from asking again within the same call.
  const answers = [Promise.reject(new Error('busy')), new Blob([JSON.stringify({ canvasOffset })])];
  ext.apis!.getComCaliFile = async () => answers.shift() as never;
  expect(await documents.getCanvasOffset(boardOriginOffset)).toMatchObject(canvasOffset);
});

test('the place of the heads is not stored without a correction that the printer may have', async () => {
  const correctionOf = (common?: object) => createPrinter(common).documents.getCisToPrintheadDistOffset();
  // An answer without a document means that there is no correction, hence 0. A failed read leaves
  // that open and must be rejected.
  expect(await correctionOf()).toBe(0);
  expect(await correctionOf({ cisToPrintheadDistOffset: 0.4 })).toBe(0.4);
  // Another serial number is needed, as the printers above share this phone and a copy left for
  // 'A' could answer in place of the failed read.
  const { documents, ext } = createPrinter({}, 'B');
  ext.apis!.getComCaliFile = async () => {
    throw new Error('busy');
  };
  await expect(documents.getCisToPrintheadDistOffset()).rejects.toThrow('UNAVAILABLE');
});

test('the scans of the first calibration use the printer’s settings, if their version is known', async () => {
  const defaults = {
    scanPara: { dpi: 1, length: 2, speed: 3 },
    scanPosition: { x: 4, y: 5, z: 6 },
    zAxisSpeed: 7,
  };
  const getImgList = [
    { scanPara: { mode: 'getLeveling', dpi: '300' }, movePos: { scanPosition: { x: 40, y: 'far' } } },
  ];
  const resolve = (version: string) =>
    resolveComScanConfig(createPrinter({ version, getImgList }).ext, 'getLeveling', defaults);
  // With another version the very same defaults object comes back. With the known one each value
  // is judged by itself: '300' becomes 300 and x becomes 40, while 'far' is no number, so y stays
  // 5, and the missing z stays 6.
  expect(await resolve('0.1')).toBe(defaults);
  expect(await resolve(COM_CALIB_VERSION)).toEqual({
    ...defaults,
    scanPara: { dpi: 300, length: 2, speed: 3 },
    scanPosition: { x: 40, y: 5, z: 6 },
  });
});

test('a new calibration is sent to the printer together with its other values', async () => {
  const { documents, ext, uploads } = createPrinter({ version: '1', printheadYPos: 1 });
  // This has to come first, as updateRoi fails without a sensor document on the phone.
  await documents.generateDefault();
  await documents.updateRoi('largeBoard', { perspectiveMatrix: [2] });
  await documents.setInitHeightMeasureZ(200);
  await documents.setPrintheadYPos(66);
  await documents.updateCisCalibData();
  expect(uploads.common).toMatchObject({ version: '1', initHeightMeasureZ: 200, printheadYPos: 66 });
  const { roi } = defaultCisCalibration();
  expect(uploads.sensor!.roi).toEqual([{ ...roi[0], perspectiveMatrix: [2] }, roi[1]]);

  const phone = ext.fileHelper as never as { read2Buffer(path: string): Promise<unknown> };
  const { read2Buffer } = phone;
  let reads = 0;
  // Only the second read of the sensor's file comes back empty, as if the file had been damaged
  // during the call.
  const read = vi.spyOn(phone, 'read2Buffer').mockImplementation(async (path) => {
    return path.endsWith('cisCalibData.json') && ++reads === 2 ? new Uint8Array() : read2Buffer(path);
  });
  // The record of the first upload is removed, so that undefined below proves that nothing was
  // sent this time.
  delete uploads.sensor;
  await expect(documents.updateCisCalibData()).rejects.toThrow('JSON');
  expect(uploads.sensor).toBeUndefined();
  read.mockRestore();

  // updateRoi accepts an empty array; only the sending refuses it.
  await documents.updateRoi('largeBoard', { perspectiveMatrix: [] });
  await expect(documents.updateCisCalibData()).rejects.toThrow('CIS_FINAL_MATRIX_EMPTY: largeBoard.len=0');
});

test('a calibration on the phone is not used for another printer', async () => {
  await createPrinter({}).documents.generateDefault();
  // This printer has the default serial number 'A' like the one before, so the stored file counts
  // as its own. For 'B' the same file doesn't.
  expect(await createPrinter().documents.exists()).toBe(true);
  const { documents } = createPrinter(undefined, 'B');
  expect(await documents.exists()).toBe(false);
  await expect(documents.setPrintheadYPos(1)).rejects.toThrow('COM_CALIB_DATA_UNAVAILABLE');
});

import { expect, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../../fake-printer';
import { applyReadings, seedCalibrationBase } from './apply-readings';
import { PrintCaliErrorCode } from './print-errors';

test.each([
  ['can not be deleted', true],
  ['may be there', null],
])('the calibration of another printer that %s does not become the base', async (_, isThere) => {
  const { ext } = createFakeUvPrinter({ getPrinterCaliFile: () => undefined });
  const remove = async () => {
    throw new Error('locked');
  };
  vi.spyOn(ext, 'fileHelper', 'get').mockReturnValue({ exists: async () => isThere, remove } as never);
  await expect(seedCalibrationBase(ext, `${ext.cisScanResPath}/printerCali.json`)).rejects.toMatchObject({
    code: PrintCaliErrorCode.FILE_GENERATE_FAILED,
  });
});

test('half a calibration, as a full phone writes it, never gets to the printer', async () => {
  const updatePrinterCaliFile = vi.fn();
  const { ext } = createFakeUvPrinter({ getPrinterCaliFile: () => undefined, updatePrinterCaliFile });
  const read2Buffer = async () => new TextEncoder().encode('{"headOffset":{"X":1');
  const files = { exists: async () => false, writeJson: async () => true, read2Buffer, writeData: vi.fn() };
  vi.spyOn(ext, 'fileHelper', 'get').mockReturnValue(files as never);
  const kit = { genCalibrationFileSync: async () => ({ code: 0 }) };
  vi.spyOn(ext, 'zqm', 'get').mockReturnValue(kit as never);
  const applied = applyReadings(ext, new AbortController().signal, { x: 1, y: 0 });
  await expect(applied).rejects.toMatchObject({ code: PrintCaliErrorCode.FILE_READ_FAILED });
  expect([files.writeData, updatePrinterCaliFile].map(({ mock }) => mock.calls)).toEqual([[], []]);
});

import { expect, test, vi } from 'vitest';
import { createFakeUvPrinter } from '../../fake-printer';
import { seedCalibrationBase } from './apply-readings';
import { PrintCaliErrorCode } from './print-errors';

test('the calibration of another printer that can not be deleted does not become the base', async () => {
  const { ext } = createFakeUvPrinter({ getPrinterCaliFile: () => undefined });
  const remove = async () => {
    throw new Error('locked');
  };
  vi.spyOn(ext, 'fileHelper', 'get').mockReturnValue({ exists: async () => true, remove } as never);
  await expect(seedCalibrationBase(ext, `${ext.cisScanResPath}/printerCali.json`)).rejects.toMatchObject({
    code: PrintCaliErrorCode.FILE_GENERATE_FAILED,
  });
});

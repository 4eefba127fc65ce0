import { isFilled, type PlainRecord } from '@/common/records';
import { readForChange } from '@/ext-framework/core/files/machine-document';
import { filesOf, printKitOf } from '../../../printer-core/phone';
import { uvFiles } from '../../model/files';
import { UvSku } from '../../model/hardware';
import { keepPrinterCali, readKeptPrinterCali } from '../../queue/calibration-files';
import { FileStorage } from '../../scan/file-storage';
import type { UvPrinter } from '../../uv-printer';
import { failAs } from '../failures';
import { PrintCaliError, PrintCaliErrorCode, printFailure } from './print-errors';

export const PRINT_CALI_TAG = '[pv220][print-cali]';

/** What the user has read off the charts. */
export interface Readings {
  x: number;
  y: number;
}

/**
 * The calibrations that the printer was sent since the charts were printed. When an answer was lost, the printer may have
 * any of them.
 */
export interface Tries {
  /** The calibration with which the charts were printed. */
  base?: PlainRecord;
  sent: string[];
  /** The phone's own copy may be one of them, even if the printer has never got it. */
  hasSent?: boolean;
  /** To be called before each order, as the page may end before the answer. */
  keep?(): void;
}

const READINGS_FILE = 'printCaliValue.json';
/** How kits say that they are too old for this. */
const MISSING = /nomatch|未实现|not implemented/i;

const readPrinterCali = (ext: UvPrinter) =>
  readForChange(() => ext.apis!.getPrinterCaliFile<Blob | undefined>());

/**
 * The kit changes the file that it finds, which must be the printer's own, or none. Its other values were measured at the
 * factory.
 */
export async function seedCalibrationBase(
  ext: UvPrinter,
  path: string,
  tries: Tries = { sent: [] },
): Promise<PlainRecord | undefined> {
  const storage = new FileStorage(ext);
  const { FILE_READ_FAILED, FILE_GENERATE_FAILED } = PrintCaliErrorCode;
  const told = await failAs(printFailure(FILE_READ_FAILED), () => readPrinterCali(ext));
  const found = await failAs(printFailure(FILE_GENERATE_FAILED), async () => {
    if (isFilled(told)) return told;
    return tries.hasSent ? tries.base : readKeptPrinterCali(ext);
  });
  const own = tries.sent.includes(JSON.stringify(found)) ? tries.base : found;
  ext.logInfo(
    PRINT_CALI_TAG,
    own ? "the printer's own file is the base" : 'the printer has no file yet',
    path,
  );
  // The file of another printer must not become the base.
  await failAs(printFailure(FILE_GENERATE_FAILED), () =>
    own ? storage.writeJSON(path, own) : storage.delete(path),
  );
  return own;
}

/** Sends a printer that has lost its calibration the former one. */
export async function giveBackCalibration(ext: UvPrinter, base: PlainRecord): Promise<void> {
  const { FILE_READ_FAILED, FIRMWARE_SAVE_FAILED } = PrintCaliErrorCode;
  const told = await failAs(printFailure(FILE_READ_FAILED), () => readPrinterCali(ext));
  if (isFilled(told)) return;
  const data = new Blob([JSON.stringify(base)], { type: 'text/plain' });
  await failAs(printFailure(FIRMWARE_SAVE_FAILED), () => ext.apis!.updatePrinterCaliFile({ data }));
}

async function generate(ext: UvPrinter, inputPath: string, outputPath: string): Promise<void> {
  const kit = printKitOf(ext);
  const { ALGO_UNAVAILABLE, FILE_GENERATE_FAILED } = PrintCaliErrorCode;
  if (!kit.genCalibrationFileSync) {
    throw new PrintCaliError(ALGO_UNAVAILABLE, 'zqm.genCalibrationFileSync is missing');
  }
  const answer = await failAs(
    (detail) =>
      MISSING.test(detail)
        ? new PrintCaliError(
            ALGO_UNAVAILABLE,
            `native wasm dispatch missing GenCalibrationFileSync: ${detail}`,
          )
        : new PrintCaliError(FILE_GENERATE_FAILED, detail),
    async () => kit.genCalibrationFileSync!({ inputPath, outputPath }),
  );
  const { code, message = '' } = (answer ?? {}) as { code?: number; message?: string };
  if (code !== 0) throw new PrintCaliError(FILE_GENERATE_FAILED, `algo code=${code} message=${message}`);
}

/** Gives the printer a calibration that brings the prints of its heads together. */
export async function applyReadings(
  ext: UvPrinter,
  signal: AbortSignal,
  { x, y }: Readings,
  tries: Tries = { sent: [] },
): Promise<void> {
  const { sku = UvSku.DOUBLE_UV } = ext.deviceInfo;
  const readings = `${ext.cisScanResPath}/${READINGS_FILE}`;
  const output = `${ext.cisScanResPath}/${uvFiles.printerCali}`;
  await new FileStorage(ext).writeJSON(readings, { x, y, sku, time: new Date().toISOString() });
  signal.throwIfAborted();
  tries.base = await seedCalibrationBase(ext, output, tries);
  signal.throwIfAborted();
  await generate(ext, readings, output);
  signal.throwIfAborted();
  const { bytes, text } = await failAs(printFailure(PrintCaliErrorCode.FILE_READ_FAILED), async () => {
    const written = await filesOf(ext).read2Buffer(output);
    // A printer with half a file could never be calibrated again, as the next calibration is based on it.
    return { bytes: written, text: JSON.stringify(JSON.parse(new TextDecoder().decode(written))) };
  });
  // The kit may fail silently. The printer would then count as calibrated, and print as before.
  if ((x || y) && text === JSON.stringify(tries.base)) {
    throw new PrintCaliError(PrintCaliErrorCode.FILE_GENERATE_FAILED, 'the kit has changed nothing');
  }
  await failAs(printFailure(PrintCaliErrorCode.FIRMWARE_SAVE_FAILED), async () => {
    await keepPrinterCali(ext, bytes);
    const data = new Blob([bytes], { type: 'text/plain' });
    tries.sent.push(text);
    tries.keep?.();
    await ext.apis!.updatePrinterCaliFile({ data });
  });
  signal.throwIfAborted();
  await ext.setDeviceConfig({ printCaliComplete: true });
}

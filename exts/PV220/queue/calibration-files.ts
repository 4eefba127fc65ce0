import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { isSameData } from '@/common/plain-data';
import type { PlainRecord } from '@/common/records';
import { askTwice, askUntilTold } from '@/common/timing';
import { hasWholeJson, replaceWhole, writeWhole } from '@/common/whole-file';
import { readCopy } from '@/ext-framework/core/files/machine-document';
import { writePrinterCalibration } from '../../printer-core/calibration-file';
import { writeAnew } from '../../printer-core/folders';
import { ownFolderName } from '../../printer-core/own-folder';
import { filesOf } from '../../printer-core/phone';
import { uvFiles } from '../model/files';
import { UvSku } from '../model/hardware';
import { defaultPrinterCali, loadPrinterCaliValue } from '../model/printer-calibration';
import type { UvPrinter } from '../uv-printer';
import { calibrationFile } from './task-folders';

/** The local time as "YYYY-MM-DD HH:mm:ss.SSS". */
function localTime(now = new Date()): string {
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000);
  return local.toISOString().slice(0, -1).replace('T', ' ');
}

/** A file from the printer; undefined when it is empty. */
async function download(
  ext: UvPrinter,
  request: 'getPrinterCaliFile' | 'getWaveFile',
  filename: string,
  signal: AbortSignal,
) {
  const file = await ext.apis![request]<Blob | undefined>({ params: { filename, filetype: 3 }, signal });
  return file?.size ? file : undefined;
}

const ownPrinterCali = (ext: UvPrinter) =>
  calibrationFile(ext, `${ownFolderName(ext.deviceInfo)}/${uvFiles.printerCali}`);

/** To be called with each new calibration: the next job uses this copy when the printer doesn't answer. */
export function keepPrinterCali(ext: UvPrinter, content: ArrayBuffer): Promise<unknown> {
  const files = filesOf(ext);
  const path = ownPrinterCali(ext);
  return writeWhole(files, path, () => files.writeData(path, content));
}

/**
 * For a printer that has lost its calibration. The default one doesn't count, which is kept for a printer that never had
 * any.
 */
export async function readKeptPrinterCali(ext: UvPrinter): Promise<PlainRecord | undefined> {
  const kept = await readCopy(filesOf(ext), ownPrinterCali(ext));
  const { updateTime, sku } = kept ?? {};
  return isSameData(kept, { ...defaultPrinterCali(), updateTime, sku }) ? undefined : kept;
}

/**
 * With another printer's calibration, or without any, a print comes out shifted. So the last one of each printer is kept.
 */
export async function ensurePrinterCali(ext: UvPrinter, logger: Logger, signal: AbortSignal): Promise<void> {
  const { sku = UvSku.DOUBLE_UV } = ext.deviceInfo;
  await writePrinterCalibration({
    ext,
    logger,
    read: async () => {
      const file = await download(ext, 'getPrinterCaliFile', uvFiles.printerCali, signal);
      return file && JSON.parse(await file.text());
    },
    target: calibrationFile(ext, uvFiles.printerCali),
    cache: ownPrinterCali(ext),
    fallback: { ...defaultPrinterCali(), updateTime: localTime(), sku },
  });
}

/** Written only once, as developers change this file on the phone. */
export async function ensurePrinterCaliValue(ext: UvPrinter): Promise<void> {
  const path = calibrationFile(ext, uvFiles.printerCaliValue);
  const files = filesOf(ext);
  if (await hasWholeJson(files, path)) return;
  await writeWhole(files, path, () => files.writeJSON(path, loadPrinterCaliValue()));
}

/**
 * The file by which the printer's heads are driven. When the printer doesn't answer, its own last copy is used, as the file
 * of another printer may lie there.
 */
export async function ensureWaveFile(ext: UvPrinter, logger: Logger, signal: AbortSignal): Promise<void> {
  const files = filesOf(ext);
  const path = calibrationFile(ext, uvFiles.wave);
  const own = calibrationFile(ext, `${ownFolderName(ext.deviceInfo)}/${uvFiles.wave}`);
  const read = () => download(ext, 'getWaveFile', uvFiles.wave, signal);
  const file = await askUntilTold(read).catch((error) => {
    logger.warn('phase:ensureWaveFile', 'step:fetch.apiError', failureRecord(error));
    return undefined;
  });
  if (file) {
    await askTwice(() => writeAnew(ext, path, () => files.write(path, file)));
    // Nothing would tell a half-written copy, as an app that ends may leave it, from a whole one.
    await askTwice(() => replaceWhole(files, own, (part) => files.write(part, file)));
  } else if (await files.exists(own).catch(() => false))
    await askTwice(() => writeAnew(ext, path, () => files.copy(own, path)));
  else await files.removeSync(path);
}

/** Never fails, as the printer has its own copy of each file. The next print waits for this, also after a cancel. */
export async function ensureCalibrationFiles(
  ext: UvPrinter,
  logger: Logger,
  signal: AbortSignal,
): Promise<void> {
  const files = { ensurePrinterCali, ensurePrinterCaliValue, ensureWaveFile };
  for (const [name, ensure] of Object.entries(files)) {
    await ensure(ext, logger, signal).catch((error) =>
      logger.error(`phase:${name}`, 'step:failed', failureRecord(error)),
    );
  }
}

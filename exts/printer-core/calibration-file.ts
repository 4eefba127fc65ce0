import type { Logger } from '@/common/log';
import { isFilled } from '@/common/records';
import { askTwice } from '@/common/timing';
import { hasWholeJson } from '@/common/whole-file';
import type { FileHelper } from '@/ext-framework/contract/file-service';
import { writeAnew } from './folders';
import { filesOf } from './phone';

interface CalibrationSource {
  ext: { readonly fileHelper: FileHelper };
  logger: Logger;
  /** Reads the calibration from the printer; empty when it has none. Fails when the printer doesn't answer. */
  read(): Promise<unknown>;
  /** Where the job expects the file. */
  target: string;
  /** The phone's copy of this printer's last calibration. */
  cache: string;
  /** Used for a printer that has no calibration. */
  fallback: object;
}

/**
 * Puts the printer's calibration beside a job, which would be printed uncorrected without it. So this fails when the phone
 * can't write the file, or when the printer doesn't answer and the phone has no earlier copy.
 */
export async function writePrinterCalibration(source: CalibrationSource): Promise<void> {
  const { ext, logger, target, cache, fallback } = source;
  const files = filesOf(ext);
  const put = (path: string, write: () => Promise<unknown>) =>
    askTwice(() => writeAnew(ext, path, write)).catch((error) => {
      logger.error('写入失败', path, error);
      if (path === target) throw error;
    });
  const writeBoth = async (value: unknown) => {
    for (const path of [target, cache]) await put(path, () => files.writeJSON(path, value));
  };
  let refusal: unknown;
  // Asks each time, as another phone may have calibrated the printer since.
  const readTwice = async () => {
    const told = await askTwice(() => source.read());
    // A single empty answer doesn't prove that the printer has no calibration.
    return isFilled(told) ? told : askTwice(() => source.read());
  };
  const value = await readTwice().catch((error) => {
    logger.error('getDeviceConfig 异常', error);
    refusal = error;
  });
  if (isFilled(value)) {
    await writeBoth(value);
    const start = (typeof value === 'string' ? value : JSON.stringify(value)).slice(0, 300);
    logger.log('取到 printerCali，已写 RIP 目标 + 更新缓存', target, start);
    return;
  }
  const isKept = await hasWholeJson(files, cache).catch((error) => {
    refusal = error;
  });
  if (isKept) {
    // For a print that is made on the page, the cached file itself is the target.
    if (target !== cache) await put(target, () => files.copy(cache, target));
    logger.warn('本次取 printerCali 失败，使用上次缓存');
    return;
  }
  if (refusal) {
    // The calibration of another printer may lie there.
    await files.removeSync(target);
    throw refusal;
  }
  await writeBoth(fallback);
  logger.warn('printerCali 取失败且无缓存，已写入默认文件');
}

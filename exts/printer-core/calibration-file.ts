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
  /** As the printer keeps it; nothing when it has none. Fails when it doesn't tell. */
  read(): Promise<unknown>;
  /** Where the job expects it. */
  target: string;
  /** The last one of this printer. */
  cache: string;
  /** For a printer that has none. */
  fallback: object;
}

/**
 * Puts the printer's calibration beside a job. Without it the job is printed uncorrected, so it fails when the phone
 * can't write it, and when the printer doesn't tell it and the phone has none of before.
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
  // Another phone may have calibrated it since.
  const readTwice = async () => {
    const told = await askTwice(() => source.read());
    // One empty answer doesn't say that it has none.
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
    // A print of the page takes the kept one itself.
    if (target !== cache) await put(target, () => files.copy(cache, target));
    logger.warn('本次取 printerCali 失败，使用上次缓存');
    return;
  }
  if (refusal) {
    // That of another printer may lie there.
    await files.removeSync(target);
    throw refusal;
  }
  await writeBoth(fallback);
  logger.warn('printerCali 取失败且无缓存，已写入默认文件');
}

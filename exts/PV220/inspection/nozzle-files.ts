/*
 * Turns a pattern's file name into a Blob: chart names are drawn in code, other names are read
 * from the asset folder below `basePath`, and failures are logged before an error code is thrown.
 */
import { filesOf } from '../../printer-core/phone';
import { drawChart, isChart } from '../charts/charts';
import { isGratingless, nozzleAssetFolder } from '../model/nozzle-assets';
import type { UvPrinter } from '../uv-printer';

const TAG = '[pv220][nozzle]';

/** A pattern that the app draws, or one that lies in its folder. */
export async function readNozzleFile(ext: UvPrinter, fileName: string): Promise<Blob> {
  if (isChart(fileName)) return drawChart(fileName, { isGratingless: isGratingless(ext) });
  if (!ext.basePath) {
    ext.logError(`${TAG} readNozzleFile: ext.basePath empty`, fileName);
    throw new Error('NOZZLE_ASSET_NOT_FOUND');
  }
  const path = `${ext.basePath}/${nozzleAssetFolder(ext)}/${fileName}`;
  try {
    // The 'empty file' error is thrown inside this `try`, so it too reaches callers as
    // NOZZLE_ASSET_READ_FAILED.
    const bytes = await filesOf(ext).read2Buffer(path);
    if (!bytes?.byteLength) {
      ext.logError(`${TAG} read2Buffer returned empty buffer`, path);
      throw new Error('empty file');
    }
    return new Blob([bytes], { type: 'application/octet-stream' });
  } catch (error) {
    ext.logError(`${TAG} read2Buffer failed`, path, error);
    throw new Error('NOZZLE_ASSET_READ_FAILED');
  }
}

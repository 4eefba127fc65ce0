import { listFolder } from '../../printer-core/folders';
import { filesOf } from '../../printer-core/phone';
import type { CalibratedPrinter } from './calibrated-printer';

/** In the app's folder. */
const FOLDER = 'logs/calibrate';
const KEPT = 5;

const timeOf = (path: string) => Number(/_(\d+)\.zip$/.exec(path)?.[1] ?? 0);

/** Packs pictures that could not be evaluated, for the maker's support, and keeps the last few archives. */
export async function keepFailedPictures(
  ext: Pick<CalibratedPrinter, 'fileHelper' | 'basePath'>,
  step: string,
  folder: string,
): Promise<void> {
  await ext.fileHelper.zipDir(folder, `${FOLDER}/${step}_${Date.now()}.zip`);
  const archives = await listFolder(ext, `${ext.basePath}/${FOLDER}`);
  archives.sort((one, other) => timeOf(other) - timeOf(one));
  for (const path of archives.slice(KEPT)) await filesOf(ext).removeSync(path);
}

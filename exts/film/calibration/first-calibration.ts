import { askAgainIfEmpty } from '@/common/timing';
import type { KeyValueStorage } from '@/ext-framework/contract/app-context';
import type { CalibratedPrinter } from './calibrated-printer';
import { STORAGE_KEYS } from './calibration-terms';
import type { FilmCalibrationController } from './film-calibration-controller';

const MARK_DELAY = 1000;

type Printer = Pick<CalibratedPrinter, 'storage' | 'deviceInfo'>;

/** Serial numbers of the printers whose user has been asked to calibrate them. */
function readMarks(storage: KeyValueStorage): Record<string, string> {
  const stored = storage.get<unknown>(STORAGE_KEYS.FIRST_CALIBRATION, {});
  try {
    const marks = typeof stored === 'string' ? JSON.parse(stored) : stored;
    return marks && typeof marks === 'object' && !Array.isArray(marks) ? marks : {};
  } catch (error) {
    console.error('==> getFirstCalibrationInfo error', error);
    return {};
  }
}

const serialOf = ({ deviceInfo }: Printer) => String(deviceInfo.snCode ?? '');

export const isMarked = (ext: Printer) => Object.hasOwn(readMarks(ext.storage), serialOf(ext));

export function markCalibrated(ext: Printer): void {
  const marks = { ...readMarks(ext.storage), [serialOf(ext)]: '1' };
  ext.storage.set(STORAGE_KEYS.FIRST_CALIBRATION, marks);
}

/** Whether the user should be asked for the first calibration of this printer. Native screens get a yes only once. */
export async function checkFirstCalibration(calibration: FilmCalibrationController): Promise<boolean> {
  const { ext } = calibration;
  if (!ext.connected) return false;
  const ask = async () => {
    const configs = await ext.getDeviceConfig({ kv: 'firstCalibrationCompleted' });
    return configs?.firstCalibrationCompleted;
  };
  // Asked again if the answer is empty: a printer whose answer got lost must not count as new.
  const isDone = Boolean(await askAgainIfEmpty(ask));
  if (ext.isKwsService) {
    const isDue = !isDone && !isMarked(ext);
    if (isDone || isDue) markCalibrated(ext);
    return isDue;
  }
  const isDue = !isDone && (!isMarked(ext) || Boolean(ext.reactiveData.calibrationModalVisible));
  calibration.toggleCalibrationModal(isDue);
  if (isDone) setTimeout(() => markCalibrated(ext), MARK_DELAY);
  return isDue;
}

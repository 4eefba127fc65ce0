import { nameSet, type ValueOf } from '@/common/value-set';

/** What can be asked of the printer, and refused while it is busy. */
export const FilmOperation = nameSet(
  'print',
  'batchPrint',
  'calibration',
  'nozzleCompensate',
  'clean',
  'upgrade',
  'resetPrintHead',
  'cutting',
  'inkExtraction',
  'deviceSelfCheck',
  'standby',
  'film_control',
  'movePrintHead',
  'heaterFilmControl',
  'heaterPowderControl',
  'BUSY_ALIGN_CALIBRATION',
  'inkStackCalibration',
);
export type FilmOperation = ValueOf<typeof FilmOperation>;

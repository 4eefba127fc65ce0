/*
 * Turns the printer's pictures into the next move of a calibration: the camera is corrected, the
 * nozzles are checked, then the heads are aligned in four passes. Every step reads its pictures
 * first and stops silently if the run has ended meanwhile. Measured values are stored before the
 * state moves on, and the state names the next step before its chart is ordered. A failure goes to
 * `calibration.fail`, which ends the run. The steps share the cleaning counter and the reactive
 * data, which carries `paramWhiteY` from the nozzle check to a later alignment.
 */
import type { CalibrationPrint } from './calibration-requests';
import { CalibAction, CalibSubStatus } from './calibration-terms';
import type { FilmCalibrationController } from './film-calibration-controller';
import { type CalibrationFindings, readFindings } from './picture-analysis';

const DETECT_STATUS_TWO_HEAD_CLEAN = 27;

/** The pictures of the running step; nothing when the run has ended meanwhile. */
export async function readPictures(calibration: FilmCalibrationController, name: string, folder?: string) {
  // Taken before the await, because a new run replaces the controller. Read afterwards, the signal
  // could belong to that run, and old pictures would count for it.
  const { signal } = calibration.calibAbortController!;
  const analysis = await calibration.getCalibResultByPictiue(name, folder);
  return signal.aborted ? undefined : { ...analysis, findings: readFindings(analysis) };
}

export async function correctCamera(calibration: FilmCalibrationController): Promise<void> {
  const { ext } = calibration;
  const analysis = await readPictures(calibration, CalibAction.CAMERA);
  if (!analysis) return;
  const { code, findings } = analysis;
  if (code !== 0 || findings.result === 'failed') {
    ext.logError('Camera correct failed');
    // A code other than 0 wins. With code 0 and a failed result, the detect status becomes the
    // error.
    return calibration.fail(code || findings.detectStatus);
  }
  const { X, Y } = findings.value ?? {};
  if (!(await calibration.storeValues(CalibAction.CAMERA, { X, Y }))) return;
  // A run that starts with a cleaning has the counter at 1. Without this reset, blocked nozzles
  // would fail at once instead of getting their own cleaning.
  calibration.calibCleanNum = 0;
  ext.updateReactiveData([
    ['calibAction', CalibAction.NOZZLE],
    ['camSubStatus', CalibSubStatus.FINISHED],
    ['nozzSubStatus', CalibSubStatus.DETECTING],
  ]);
  calibration.order({ calibAction: CalibAction.NOZZLE, step: 1 });
}

export async function detectNozzles(calibration: FilmCalibrationController): Promise<void> {
  const { ext } = calibration;
  const analysis = await readPictures(calibration, CalibAction.NOZZLE);
  if (!analysis) return;
  const { code, findings } = analysis;
  if (code !== 0) {
    // The pictures can't be read, so the failure is shown for the camera, not for the nozzles.
    ext.updateReactiveData('calibAction', CalibAction.CAMERA);
    ext.logError('First hole detect failed');
    return calibration.fail(code);
  }
  // Status 27 leads to a cleaning even when the result isn't marked as failed.
  if (findings.result === 'failed' || findings.detectStatus === DETECT_STATUS_TWO_HEAD_CLEAN) {
    return cleanOnce(calibration, findings);
  }
  calibration.calibCleanNum = 0;
  ext.updateReactiveData([
    ['calibAction', CalibAction.STEP],
    ['nozzSubStatus', CalibSubStatus.FINISHED],
    ['headSubStatus', CalibSubStatus.CALIBRATING],
    ['paramWhiteY', findings.paramWhiteY],
  ]);
  calibration.order({ calibAction: CalibAction.STEP, step: 2, count: 1, param: findings.paramStep });
}

/**
 * The first bad check orders a cleaning, and the second ends the run with its detect status. With
 * IGNORE_HOLE set, even the first one fails.
 */
function cleanOnce(calibration: FilmCalibrationController, { detectStatus }: CalibrationFindings): void {
  const { ext } = calibration;
  if (calibration.calibCleanNum >= 1 || calibration.isSkipped('IGNORE_HOLE')) {
    ext.logError('times ', calibration.calibCleanNum + 1, ' hole of detection failed');
    calibration.fail(detectStatus);
    return;
  }
  calibration.calibCleanNum++;
  ext.updateReactiveData('nozzSubStatus', CalibSubStatus.CLEANING);
  calibration.orderCleaning();
}

interface Alignment {
  /** The measured values that the printer keeps. */
  stored: readonly string[];
  /** If it is missing, the calibration is complete after this step. */
  next?: CalibrationPrint;
}

export const alignments: Readonly<Partial<Record<string, Alignment>>> = {
  [CalibAction.STEP]: {
    stored: ['stepper'],
    next: { calibAction: CalibAction.WHITE_Y, step: 3, count: 1 },
  },
  [CalibAction.WHITE_Y]: {
    stored: ['dirY'],
    next: { calibAction: CalibAction.PHYSICAL, step: 3, count: 1 },
  },
  [CalibAction.PHYSICAL]: {
    stored: ['phyLeft', 'phyRight'],
    next: { calibAction: CalibAction.X_DIRECTION, step: 4, count: 1 },
  },
  [CalibAction.X_DIRECTION]: { stored: ['colorC', 'colorW'] },
};

export async function alignHeads(calibration: FilmCalibrationController): Promise<void> {
  const { ext } = calibration;
  const action = calibration.action!;
  const { stored, next } = alignments[action]!;
  const analysis = await readPictures(calibration, action);
  if (!analysis) return;
  const { code, findings } = analysis;
  if (code !== 0 || findings.result === 'failed') return calibration.fail(code || findings.detectStatus);
  // A value that wasn't found stays in the object as undefined, so `storeValues` gets every
  // expected key.
  const values = Object.fromEntries(stored.map((key) => [key, findings.value?.[key]]));
  if (!(await calibration.storeValues(action, values))) return;
  const { calibValue, paramWhiteY } = ext.reactiveData;
  // Adds to the earlier steps' values: `{stepper: 3}` becomes `{stepper: 3, dirY: 4}`.
  ext.updateReactiveData('calibValue', { ...(calibValue as object | undefined), ...values });
  if (!next) return complete(calibration);
  ext.updateReactiveData('calibAction', next.calibAction);
  // Only this pass needs a value from the nozzle check. The copy leaves the shared table
  // unchanged.
  calibration.order(next.calibAction === CalibAction.WHITE_Y ? { ...next, param: paramWhiteY } : next);
}

function complete(calibration: FilmCalibrationController): void {
  const { ext } = calibration;
  ext.logInfo('Calibration success');
  ext.updateReactiveData('headSubStatus', CalibSubStatus.FINISHED);
  // Needs `calibAction` to be still set, as no result is told without it. This call then clears
  // it.
  calibration.calibResCard('success', 'success');
  ext
    .setDeviceConfig({ firstCalibrationCompleted: true })
    .catch((error) => ext.logError('firstCalibrationCompleted', error));
}

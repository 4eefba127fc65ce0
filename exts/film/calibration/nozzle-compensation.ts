/*
 * Measures the nozzles in two printed passes and has the printer store values worked out from
 * both. The start orders the first print, and its finish notice leads to `finishCompensationPass`,
 * which orders a cleaning or, if that is skipped, the second print at once. After a cleaning,
 * `printCompensationPass` orders that print, and the second finish notice leads to `compensate`.
 * The passes share `calibCleanNum` on the controller, which must be 0 in the first pass and 1 in
 * the second.
 */
import { attempt } from '../device/attempt';
import type { CalibResultCallback } from './calibration-run';
import { readPictures } from './calibration-steps';
import { CalibAction, CalibFailure, CalibrationType, CalibSubStatus } from './calibration-terms';
import type { FilmCalibrationController } from './film-calibration-controller';
import { readFindings } from './picture-analysis';

const DETECT_STATUS_UNCOMPENSATABLE = 29;

const passStatus = ({ calibCleanNum }: FilmCalibrationController) =>
  calibCleanNum < 1 ? 'firstCompStatus' : 'secondCompStatus';

/** Lets the neighbours of blocked nozzles print in their place. The nozzles are measured before and after a cleaning. */
export async function startNozzleCompensation(
  calibration: FilmCalibrationController,
  onResult: CalibResultCallback,
): Promise<void> {
  // A start during another run is ignored, and its callback is not kept.
  if (!calibration.calibrationAbort) return;
  calibration.calibResultCallback = onResult;
  calibration.calibCleanNum = 0;
  const signal = calibration.begin();
  calibration.ext.updateReactiveData([
    ['isCompensation', true],
    ['calibAction', CalibAction.NOZZLE],
    ['firstCompStatus', CalibSubStatus.DETECTING],
    ['secondCompStatus', CalibSubStatus.NONE],
    ['calibErrorCode', 0],
  ]);
  await calibration.requests.announce(CalibrationType.NozzleCompensation);
  // The run may have been cancelled while it was being announced; nothing must be printed then.
  if (!signal.aborted) calibration.order({ calibAction: CalibAction.NOZZLE, count: 1 });
}

/** After a cleaning. */
export function printCompensationPass(calibration: FilmCalibrationController): void {
  const { action, calibCleanNum, ext } = calibration;
  if (!action) return;
  ext.updateReactiveData(passStatus(calibration), CalibSubStatus.DETECTING);
  // After the cleaning the count is 1, so this orders count 2, just as the path without a cleaning
  // does.
  calibration.order({ calibAction: action, count: calibCleanNum + 1 });
}

export async function finishCompensationPass(calibration: FilmCalibrationController): Promise<void> {
  const { ext, calibCleanNum } = calibration;
  // Both passes put their pictures in subfolders of this one, so that `compensate` can have them
  // measured together.
  const folder = `${calibration.calibCommonPath}/${CalibAction.COMPENSATION}`;
  const pass = calibCleanNum < 1 ? 'first' : 'second';
  const analysis = await readPictures(calibration, CalibAction.COMPENSATION, `${folder}/${pass}`);
  if (!analysis) return;
  const { code, findings } = analysis;
  if (code !== 0) {
    ext.updateReactiveData('calibAction', CalibAction.ALL);
    ext.logError('Compensation code failed: ', pass);
    return calibration.fail(code);
  }
  // Code 0 only means that the kit ran; its findings can still say failed, and then `detectStatus`
  // serves as the error code.
  if (findings.result === 'failed') return calibration.fail(findings.detectStatus);
  if (pass === 'second') return compensate(calibration, folder);
  // Raised before the cleaning is ordered, as the notice at its end relies on the new count.
  // `pass` keeps its earlier value.
  calibration.calibCleanNum++;
  // True when the cleaning is left out: the second pass then starts as DETECTING instead of
  // CLEANING.
  const isCleaned = calibration.isSkipped('IGNORE_NOZZLE_CLEAN');
  ext.updateReactiveData([
    ['firstCompStatus', CalibSubStatus.FINISHED],
    ['secondCompStatus', isCleaned ? CalibSubStatus.DETECTING : CalibSubStatus.CLEANING],
  ]);
  if (isCleaned) calibration.order({ calibAction: CalibAction.NOZZLE, count: 2 });
  else calibration.orderCleaning();
}

/** From the pictures of both passes. */
async function compensate(calibration: FilmCalibrationController, folder: string): Promise<void> {
  const { ext } = calibration;
  const { signal } = calibration.calibAbortController!;
  const analysis = await calibration.getCalibData(folder, CalibAction.COMPENSATION);
  if (signal.aborted) return;
  const { detectStatus, nozzle } = readFindings(analysis);
  if (analysis.code !== 0 || detectStatus === DETECT_STATUS_UNCOMPENSATABLE) {
    ext.logError('Compensation failed: ', analysis);
    // A code other than 0 goes first. With code 0 and `detectStatus` 29, the run fails with 29.
    return calibration.fail(analysis.code || detectStatus);
  }
  // Missing `nozzle` findings also end here, as `storeValues` refuses null and undefined and fails
  // the run itself.
  if (!(await calibration.storeValues(CalibAction.NOZZLE, { nozzle }))) return;
  // Later prints are only compensated if the printer has this setting.
  const isOn = await attempt(ext, 'isNozzleCompensate', () =>
    ext.setDeviceConfig({ isNozzleCompensate: true }),
  );
  if (signal.aborted) return;
  if (!isOn) return calibration.fail(CalibFailure.NOT_STORED);
  ext.updateGtmDeviceInfo();
  ext.updateReactiveData('secondCompStatus', CalibSubStatus.FINISHED);
  calibration.calibResCard('success', 'success');
}

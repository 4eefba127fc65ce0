/*
 * Passes pictures and parameters to the scan algorithm through files below cisScanResPath. A phase
 * first empties the input folder, then saves a picture after each scan and calls the algorithm,
 * which finds its mode and folders in the parameter file. Pictures saved since the last clearing
 * stay there for the following calls.
 */
import { filesOf } from '../../../printer-core/phone';
import { CIS_PARAMETER_FILE, DEFAULT_INPUT_PATH, DEFAULT_OUTPUT_PATH } from '../../scan/config-manager';
import { FileStorage } from '../../scan/file-storage';
import { runScanAlgorithm } from '../../scan/scan-algorithm';
import { type CisProcessMode, CisScanMode } from '../../scan/scan-modes';
import { failAs } from '../failures';
import { InitCaliError, InitCaliErrorCode } from './init-errors';
import type { InitPrinter } from './init-printer';

const TAG = '[pv220][init-calibration]';

/**
 * Must name the same folder as inputPath in the parameter file, which is given there without
 * cisScanResPath.
 */
const inputFolder = (ext: InitPrinter) => `${ext.cisScanResPath}/${DEFAULT_INPUT_PATH}`;

/** The algorithm reads all pictures in the folder, so those of other phases must be removed. */
export const clearScans = (ext: InitPrinter): Promise<void> => new FileStorage(ext).delete(inputFolder(ext));

/** Stores the sensor's last picture, and answers its path. */
export async function saveInitCalibrationImage(ext: InitPrinter, fileName: string): Promise<string> {
  const code = InitCaliErrorCode.SAVE_IMAGE_FAILED;
  const image = await ext.deviceControl.getScanImage();
  if (!image) throw new InitCaliError(code, `${TAG} getScanImage returned null (${fileName})`);
  const files = filesOf(ext);
  if (!files.writeData) throw new InitCaliError(code, `${TAG} fileHelper.writeData unavailable`);
  const path = `${inputFolder(ext)}/${fileName}`;
  await files.writeData(path, await image.arrayBuffer());
  return path;
}

/** Has the phone's kit evaluate the saved pictures. `extra` are the parameters of its mode. */
export async function invokeInitCalibrationAlgo<T extends object>(
  ext: InitPrinter,
  processMode: CisProcessMode,
  extra: object = {},
  { errorCode = InitCaliErrorCode.ALGO_FAILED }: { errorCode?: InitCaliErrorCode } = {},
): Promise<T> {
  // Written anew before each run, as mode and parameters change between calls. `extra` comes last,
  // so a key of the same name in it would win.
  await new FileStorage(ext).writeJSON(`${ext.cisScanResPath}/${CIS_PARAMETER_FILE}`, {
    processMode,
    scanMode: CisScanMode.SMALL_BOARD,
    inputPath: DEFAULT_INPUT_PATH,
    outputPath: DEFAULT_OUTPUT_PATH,
    cisCalibDataPath: ext.calibDataManager.getRelativePath(),
    ...extra,
  });
  // Used for both the algorithm's own failures and thrown errors, so that either carries the
  // caller's code.
  const failureOf = (text: string) => new InitCaliError(errorCode, `${TAG}[algo] ${processMode} ${text}`);
  // The cast checks nothing at run time, so callers have to test the fields they rely on.
  return failAs(failureOf, async () => (await runScanAlgorithm(ext, failureOf)) as T);
}

/*
 * Carries out the scan alignment in four steps: find where the head prints, align the small board,
 * align the large board, and store the results. The first three each print a chart, scan it and
 * have the algorithm evaluate the picture. They pass their findings on through one shared
 * `AlignValues`, which lets a retry begin in the middle. The order matters, as the large board
 * uses the public matrix found with the small one, and `finalize` needs both boards.
 */
import { askTwice, pause } from '@/common/timing';
import { INK_SETTLE_MS, PRINTHEAD_CHART_PASSES, PRINTHEAD_SCAN } from '../../model/calibration-constants';
import { absoluteMoveAndWait } from '../../motion/absolute-move';
import type { DeviceControl } from '../../motion/device-control';
import { getLiftHeightData, printZAxisLiftHeight, scanZAxisLiftHeight } from '../../motion/lift-height';
import type { CalibratedPrinter } from '../../scan/calib-data-manager';
import type { CisScanManager } from '../../scan/cis-scan-manager';
import { CisProcessMode, CisScanMode } from '../../scan/scan-modes';
import type { ScanEntry } from '../../scan/scan-positions';
import { failAs } from '../failures';
import { parkHeadIfPossible } from '../head-moves';
import { printCalibrationImage } from '../print-calibration-image';
import { ScanAlignError, ScanAlignErrorCode } from './align-errors';

export const ALIGN_TAG = '[pv220][scan-align]';

/** The printer as its scan alignment needs it. */
export type AlignPrinter = CalibratedPrinter & {
  readonly deviceControl: DeviceControl;
  readonly cisScanManager: CisScanManager;
};

/** What has been found so far. */
export interface AlignValues {
  /** In mm. */
  printheadYPos?: number;
  /**
   * An empty list means that this result hasn't been found; `finalize` relies on that for both
   * boards.
   */
  smallBoard: number[];
  largeBoard: number[];
  publicPerspectiveMatrix: number[];
}

export type AlignStep = 'printheadY' | 'smallBoard' | 'largeBoard' | 'finalize';
/**
 * A step returns nothing. It must write its findings into the `values` it is given, as the caller
 * hands the same object to the next step.
 */
type RunStep = (ext: AlignPrinter, signal: AbortSignal, values: AlignValues) => Promise<void>;

/**
 * Anything that isn't a list counts as no result. The numbers in it aren't checked.
 */
const listOf = (value: unknown): number[] => (Array.isArray(value) ? value : []);

async function print(ext: AlignPrinter, signal: AbortSignal, chart: string, printNum?: number) {
  // A retry may begin with this step, so the height may not be measured yet.
  if (!getLiftHeightData(ext)) await measure(ext, signal);
  await printZAxisLiftHeight(ext, { signal });
  // Gives a failed print its own code; `mapUnknownError` would otherwise report an unreadable
  // chart.
  const failureOf = (detail: string) => new ScanAlignError(ScanAlignErrorCode.PRINT_FAILED, detail);
  await printCalibrationImage(ext, chart, { signal, printNum, failureOf });
  // The steps scan the chart right after this returns, so the wait belongs here.
  await pause(INK_SETTLE_MS);
}

/** Finds where along the plate's way the head prints. */
const findPrinthead: RunStep = async (ext, signal, values) => {
  const { cisScanManager, calibDataManager } = ext;
  // Measures anew even if a height is known, unlike `print`, which then reuses this one.
  await measure(ext, signal);
  // Fails now if the printer's document can't be read, as the alignment changes it at its end.
  await calibDataManager.loadForChange();
  // The document's entry goes before the built-in one, and a missing speed is filled in by itself.
  // An entry with `scanPosition` `{ y: 120 }` and no speed moves to 120 at the built-in speed, but
  // an entry without a position isn't completed and ends the step.
  const entry: ScanEntry = calibDataManager.getImgListByMode(CisScanMode.PRINT_HEAD_Y) ?? PRINTHEAD_SCAN;
  const { scanPosition, yMoveSpeed = PRINTHEAD_SCAN.movePos.yMoveSpeed } = entry.movePos ?? {};
  const y = typeof scanPosition === 'object' ? scanPosition.y : undefined;
  if (typeof y !== 'number') {
    throw new ScanAlignError(ScanAlignErrorCode.CIS_PARAM_ERROR, 'printheadY scanPosition missing');
  }
  await absoluteMoveAndWait(ext, { y, f: Number(yMoveSpeed) }, signal);
  await print(ext, signal, 'printhead-y-axis-cis', PRINTHEAD_CHART_PASSES);
  const unreadable = ScanAlignErrorCode.CIS_RECOGNITION_FAILED;
  if (!(await cisScanManager.scanPrintheadY(PRINTHEAD_SCAN, signal))) {
    throw new ScanAlignError(unreadable, 'printheadY scan failed');
  }
  const { printheadYPos } = await cisScanManager.runScanAlignAlgo(
    CisScanMode.PRINT_HEAD_Y,
    CisProcessMode.GET_PRINT_HEAD_Y,
  );
  if (typeof printheadYPos !== 'number') throw new ScanAlignError(unreadable, 'printheadYPos missing');
  // Set only after the check, so a failed step leaves the former value as it was.
  values.printheadYPos = printheadYPos;
  ext.logInfo(ALIGN_TAG, 'printheadYPos cached', printheadYPos);
};

/**
 * Reports a failed height measurement as axes that couldn't be reset, whichever step has asked for
 * it.
 */
async function measure(ext: AlignPrinter, signal: AbortSignal): Promise<void> {
  await failAs(
    (detail) => new ScanAlignError(ScanAlignErrorCode.CIS_DEVICE_RESET_FAILED, detail),
    () => scanZAxisLiftHeight(ext, { signal }),
  );
}

/** The next evaluation uses this matrix. */
async function usePublicMatrix(ext: AlignPrinter, { publicPerspectiveMatrix }: AlignValues): Promise<void> {
  // Without a matrix the document keeps the one it has, and the step goes on.
  if (!publicPerspectiveMatrix.length) return;
  await ext.calibDataManager.updatePublicPerspectiveMatrix(publicPerspectiveMatrix);
  ext.logInfo(ALIGN_TAG, 'public matrix applied');
}

const alignSmallBoard: RunStep = async (ext, signal, values) => {
  const { cisScanManager } = ext;
  await print(ext, signal, 'small-board-cis');
  if (!(await cisScanManager.getSmallBoardBgImg({ signal }))) {
    throw new ScanAlignError(ScanAlignErrorCode.CIS_SMALL_BG_SCAN_FAILED, 'no picture of the small board');
  }
  const read = (mode: CisProcessMode) => cisScanManager.runScanAlignAlgo(CisScanMode.SMALL_BOARD, mode);
  // The same picture is evaluated twice. The first pass yields the public matrix, which must be
  // applied before the second pass computes the board's own matrix with it.
  const shared = await read(CisProcessMode.GET_PUBLIC_MATRIX);
  values.publicPerspectiveMatrix = listOf(shared.publicPerspectiveMatrix);
  await usePublicMatrix(ext, values);
  // An empty result doesn't fail here but in `finalize`, and a retry then begins with this step
  // again.
  values.smallBoard = listOf((await read(CisProcessMode.GET_BOARD_MATRIX)).perspectiveMatrix);
  ext.logInfo(ALIGN_TAG, 'small board matrix cached');
};

/**
 * Relies on the public matrix in `values`, which a retry that begins here still has from the small
 * board.
 */
const alignLargeBoard: RunStep = async (ext, signal, values) => {
  const { cisScanManager } = ext;
  await print(ext, signal, 'large-board-cis');
  if (!(await cisScanManager.getBigBoardBgImg({ signal }))) {
    throw new ScanAlignError(ScanAlignErrorCode.CIS_LARGE_BG_SCAN_FAILED, 'no picture of the large board');
  }
  // The scan has copied the printer's old document to the phone again.
  await usePublicMatrix(ext, values);
  const { perspectiveMatrix } = await cisScanManager.runScanAlignAlgo(
    CisScanMode.LARGE_BOARD,
    CisProcessMode.GET_BOARD_MATRIX,
  );
  values.largeBoard = listOf(perspectiveMatrix);
  ext.logInfo(ALIGN_TAG, 'large board matrix cached');
};

/** Sends the results to the printer. */
const finalize: RunStep = async (ext, signal, values) => {
  const { printheadYPos, smallBoard, largeBoard } = values;
  const { calibDataManager } = ext;
  // Checked before anything is sent, so an incomplete run changes nothing in the printer's
  // calibration. With 9 numbers for the large board and none for the small one, the text reads
  // `largeBoard.len=9, smallBoard.len=0`.
  if (!largeBoard.length || !smallBoard.length) {
    const text = `largeBoard.len=${largeBoard.length}, smallBoard.len=${smallBoard.length}`;
    throw new ScanAlignError(ScanAlignErrorCode.CIS_FINAL_MATRIX_EMPTY, text);
  }
  await parkHeadIfPossible(ext, signal, `${ALIGN_TAG} finalize soft axes reset failed`);
  if (printheadYPos) await calibDataManager.setPrintheadYPos(printheadYPos);
  // The matrix and both boards are changes to the document loaded here, so they have to come after
  // this line and before `updateCisCalibData`.
  await calibDataManager.loadForChange();
  await usePublicMatrix(ext, values);
  await calibDataManager.updateRoi('largeBoard', { perspectiveMatrix: largeBoard });
  await calibDataManager.updateRoi('smallBoard', { perspectiveMatrix: smallBoard });
  // The calls above don't get the signal, so an abort during them is noticed only here, just
  // before the document is sent.
  signal.throwIfAborted();
  await calibDataManager.updateCisCalibData();
  signal.throwIfAborted();
  // Comes last, so the printer is marked as aligned only once its document has been written. An
  // abort before this leaves the mark unset.
  await askTwice(() => ext.setDeviceConfig({ cisAlignCaliComplete: true }));
  ext.logInfo(ALIGN_TAG, 'cisAlignCaliComplete=true written');
};

/** In their order. */
export const alignSteps: Readonly<Record<AlignStep, RunStep>> = {
  printheadY: findPrinthead,
  smallBoard: alignSmallBoard,
  largeBoard: alignLargeBoard,
  finalize,
};

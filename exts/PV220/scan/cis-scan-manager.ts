/*
 * Scans the plate and has the algorithm turn the captures into a picture, a payload or a height
 * correction, on top of the inherited height measuring. The parts share the parameter document and
 * the folder for scans, so parameters are written with updateConfigs before the algorithm is
 * invoked. A board picture goes from getBoardBgImg through processBoardScanByMode, which drives
 * the engine, to composePicture, which stitches and enhances. Board and print head scans run
 * inside scanTask, which turns a cancel into null. runScanAlignAlgo and runXyAxisAdjustHeight
 * capture nothing themselves, and their errors reach the caller.
 */
import { askTwice } from '@/common/timing';
import { filesOf } from '../../printer-core/phone';
import { OBSERVATION_MARGIN, SCAN_MOVE_SPEED } from '../model/open-constants';
import { isCancellation } from '../motion/cancellation';
import { enhancePicture, toJpeg } from './acbs-enhancement';
import { DEFAULT_INPUT_PATH, DEFAULT_OUTPUT_PATH } from './config-manager';
import { describeMargin } from './picture-margin';
import { PlateHeights } from './plate-heights';
import { type AlgorithmPayload, rasterParameters, SCAN_TAG as TAG } from './scan-algorithm';
import type { MultiPositionScan } from './scan-engine';
import { SCAN_FAILED_KEY } from './scan-failures';
import { inScanFolder } from './scan-folder';
import { CisProcessMode, CisScanMode, CisScanStep } from './scan-modes';
import type { ScanPositions } from './scan-session';

export interface PictureOptions {
  /** Also shows what lies around the plate. */
  expandForObservation?: boolean;
  /** Ends the scan. Without it, the signal of the running capture does. */
  signal?: AbortSignal;
}

/**
 * Except for yPosition, which is passed on as y_position, the fields reach the algorithm's
 * parameters under these very names, so renaming one here changes what the algorithm receives.
 */
export interface XyAxisRequest {
  xyAxisCalibrationA: number;
  xyAxisCalibrationB: number;
  xyAxisCalibrationC: number;
  /** On the plate, in mm. */
  elements: { x: number; y: number; width: number; height: number }[];
  yPosition: number;
  heightMeasureChoice?: unknown;
  meshSize: number;
}

/**
 * Also decides which modes getBoardBgImg accepts: one without an entry is refused before anything
 * is cleared or moved.
 */
const boardNames: Readonly<Partial<Record<CisScanMode, string>>> = {
  [CisScanMode.LARGE_BOARD]: 'large board',
  [CisScanMode.SMALL_BOARD]: 'small board',
};
/** Between two places, in ms. */
const POSITION_DELAY = 500;
/** How the plate is moved before a scan when the correction of its axes is on. In mm; below 0 is down. */
const CORRECTED_SCAN_DROP = -1;

/** Scans the plate of a printer: its height, its picture and the charts of calibrations. */
export class CisScanManager extends PlateHeights {
  getBigBoardBgImg(options?: PictureOptions): Promise<Blob | null> {
    return this.getBoardBgImg(CisScanMode.LARGE_BOARD, options);
  }
  getSmallBoardBgImg(options?: PictureOptions): Promise<Blob | null> {
    return this.getBoardBgImg(CisScanMode.SMALL_BOARD, options);
  }

  /** Null after a cancel or a failure. `consumeLastScanFailureI18n` tells what the user was told about it. */
  async getBoardBgImg(
    scanMode: CisScanMode,
    { expandForObservation = false, signal }: PictureOptions = {},
  ): Promise<Blob | null> {
    const { ext } = this;
    const start = Date.now();
    ext.logInfo(`${TAG} getBoardBgImg start`, { scanMode, expandForObservation });
    const name = boardNames[scanMode];
    if (!name) {
      ext.logError(`${TAG} unsupported scan mode`, scanMode);
      return null;
    }
    // Both paths go back to their defaults before the clearing, so that the scan doesn't begin
    // with paths that an earlier job has set.
    const scan = async () => {
      await this.updateConfigs({ scanMode, inputPath: DEFAULT_INPUT_PATH, outputPath: DEFAULT_OUTPUT_PATH });
      await this.clearScans();
      return this.processBoardScanByMode(scanMode, name, POSITION_DELAY, expandForObservation);
    };
    const picture = await this.scanTask('getBoardBgImg', signal, () =>
      this.scanEngine.executeScanWithWrapper(`Get ${name} background image`, scan),
    );
    // Also reached when the picture is null, and blobSize is then undefined. An error other than a
    // cancel skips this entry.
    const details = { scanMode, blobSize: picture?.size, totalCostMs: Date.now() - start };
    ext.logInfo(`${TAG} getBoardBgImg done`, details);
    return picture;
  }

  /** Answers null when the scan is cancelled. Without the printer's calibration no scan begins. */
  private async scanTask<T>(
    name: string,
    signal: AbortSignal | undefined,
    scan: () => Promise<T>,
  ): Promise<T | null> {
    const { ext } = this;
    try {
      return await this.runTask(async (task) => {
        task.throwIfCancelled();
        if (!(await this.ensureCisCalibFile())) {
          ext.logError(`${TAG} ${name} aborted: cisCalibFile missing`);
          ext.showMessage({ key: SCAN_FAILED_KEY, contentI18nKey: SCAN_FAILED_KEY, type: 'error' });
          return null;
        }
        // Getting the calibration file takes time, so a cancel that came meanwhile is noticed
        // here, before the scan starts.
        task.throwIfCancelled();
        this.stopScanAtEnd(task, name);
        return scan();
      }, signal);
    } catch (error) {
      // Only a cancel becomes null, and other errors go on to the caller. Null can therefore mean
      // a cancel, a missing calibration file or a scan that answered null itself.
      if (!isCancellation(error)) throw error;
      ext.logInfo(`${TAG} ${name} cancelled`);
      return null;
    }
  }

  private async clearScans(): Promise<void> {
    await this.clearInputPath();
    await this.clearOutputPath();
  }

  // The picture of a plate.

  async processBoardScanByMode(
    scanMode: CisScanMode,
    modeDisplayName: string,
    positionDelay = POSITION_DELAY,
    expand = false,
  ): Promise<Blob | null> {
    const { ext } = this;
    // Looked up before the device is asked for anything, so a mode without positions ends without
    // a movement.
    const found = this.getScanPositions(scanMode);
    if (!found) {
      ext.logError(`${TAG} processBoardScanByMode no scan positions`, { scanMode });
      return null;
    }
    await this.cancellable.guard(() => this.deviceControl.checkBoardZeroDetection());
    this.emitCisStep(CisScanStep.MEASURING_HEIGHT, scanMode);
    const isLarge = scanMode === CisScanMode.LARGE_BOARD;
    // Only the large plate is measured at both places in advance. The height of the second place,
    // index 1, then becomes maxLiftHeight and the first point isn't forced to measure. For the
    // small plate heights stays undefined, so there is no maxLiftHeight and firstPointForceMeasure
    // is true.
    const heights = isLarge ? await this.measureBothPlaces(found.movePos) : undefined;
    const onAfterFirstMeasure = await this.resolveScanDrop();
    this.emitCisStep(CisScanStep.SCANNING, scanMode);
    // The fields after the spread win: the positionDelay of the caller replaces the one from
    // planScan.
    const answer = await this.scanEngine.performMultiPositionScan({
      ...this.planScan(scanMode, found),
      positionDelay,
      maxLiftHeight: heights?.[1].z_coord,
      firstPointForceMeasure: !heights,
      onAfterFirstMeasure,
    });
    if (!answer.success) {
      const { error } = answer;
      ext.logError(`${TAG} processBoardScanByMode performMultiPositionScan failed`, {
        modeDisplayName,
        error,
      });
      return null;
    }
    // Without expand, 0 is handed on rather than left out, so that it overwrites the margin of an
    // earlier observation scan.
    return this.composePicture(scanMode, expand ? OBSERVATION_MARGIN : 0);
  }

  /**
   * The part that plate and print head scans have in common. Callers spread it first and put their
   * own fields after it, as the later ones count.
   */
  private planScan(scanMode: CisScanMode, { scanPara, movePos }: ScanPositions): MultiPositionScan {
    return {
      positions: movePos,
      scanMode,
      scanParams: this.scanEngine.buildScanParams(scanPara),
      imagePathPrefix: this.scanEngine.getImagePathPrefix(),
      positionDelay: POSITION_DELAY,
      moveSpeed: SCAN_MOVE_SPEED,
    };
  }

  /**
   * Decides now whether a drop is needed, but leaves the move to the engine, which gets it as
   * onAfterFirstMeasure. If the setting can't be read, the scan goes on without the drop instead
   * of failing.
   */
  private async resolveScanDrop(): Promise<(() => Promise<void>) | undefined> {
    const { ext } = this;
    const isCorrected = await ext.calibDataManager.getXyAxisCalibration().catch((error) => {
      ext.logWarn(`${TAG} getXyAxisCalibration failed, treat as false`, error);
      return false;
    });
    if (!isCorrected) return undefined;
    // The engine's signal is read when the function runs, not when it is made, so the move follows
    // the signal that is current at that moment.
    return () => {
      ext.logInfo(`${TAG} xy-axis calibration detected, lowering Z by 1mm before surface scan`);
      return this.deviceControl.relativeMoveZ(CORRECTED_SCAN_DROP, this.scanEngine.signal);
    };
  }

  /**
   * The two steps fail differently: without a stitched picture the answer is null, but without an
   * enhanced one the stitched picture is used. The parameters must be written first, because
   * processAlgorithmResult reads the output path back from them.
   */
  private async composePicture(scanMode: CisScanMode, cropExpandMm: number): Promise<Blob | null> {
    const processMode = CisProcessMode.IMG_STITCHING;
    await this.updateConfigs({ processMode, scanMode, outputPath: DEFAULT_OUTPUT_PATH, cropExpandMm });
    this.emitCisStep(CisScanStep.COMPUTING, scanMode);
    const stitched = await this.processAlgorithmResult();
    if (!stitched) return null;
    const picture = (await this.enhanceStitchedImageWithAcbs(scanMode)) ?? stitched;
    await this.logObservationExpandCheck(picture, scanMode, cropExpandMm);
    return picture;
  }

  /** Null when the kit's output is no picture. */
  async processAlgorithmResult(): Promise<Blob | null> {
    const { ext, cancellable, configManager } = this;
    try {
      await cancellable.guard(() => this.invokeCisAlgo());
      const outputPath = configManager.get('outputPath');
      const path = `${ext.cisScanResPath}/${outputPath}`;
      // A folder at this path can't be read as a picture. The null goes through composePicture to
      // the caller as a missing picture, not as an error.
      if (await this.fileStorage.isDirectory(path)) {
        ext.logInfo(`${TAG} output is directory (skip read)`, path);
        return null;
      }
      const bytes = await cancellable.guard(() => filesOf(ext).read2Buffer(path));
      ext.logInfo(`${TAG} processAlgorithmResult done`, { outputPath, bufferSize: bytes.byteLength });
      return toJpeg(bytes);
    } catch (error) {
      ext.logError(`${TAG} processAlgorithmResult failed`, error);
      // Thrown again so that a cancel during the algorithm or the reading still reaches scanTask,
      // which makes null of it.
      throw error;
    }
  }

  enhanceStitchedImageWithAcbs(scanMode: CisScanMode): Promise<Blob | null> {
    return enhancePicture(this.ext, this, scanMode);
  }

  /**
   * Only writes to the log. Its errors are caught here, so a failed check can't cost the caller a
   * finished picture. Nothing is logged when describeMargin finds nothing to compare.
   */
  private async logObservationExpandCheck(picture: Blob, scanMode: CisScanMode, requested: number) {
    const { ext } = this;
    try {
      const found = await describeMargin(picture, scanMode, requested);
      if (found?.isAsRequested) ext.logInfo(`${TAG} observation-expand ok ${found.text}`);
      else if (found) {
        // Says that the algorithm had no effect or is too old, and that the native side should
        // place the picture by its measured size instead of the requested one.
        const advice = '算法未生效或版本过低，原生应按实测尺寸贴图、不要按请求值';
        ext.logWarn(`${TAG} observation-expand mismatch（${advice}）${found.text}`);
      }
    } catch (error) {
      ext.logWarn(`${TAG} observation-expand check failed`, error);
    }
  }

  // For calibrations and jobs.

  /**
   * Scans the strip that the head has printed. `fallback` gives the places for a printer whose calibration doesn't tell
   * them.
   */
  async scanPrintheadY(fallback?: ScanPositions | null, signal?: AbortSignal): Promise<boolean> {
    const { ext } = this;
    const scanMode = CisScanMode.PRINT_HEAD_Y;
    const answer = await this.scanTask('scanPrintheadY', signal, async () => {
      await this.updateScanMode(scanMode);
      await this.clearScans();
      // The places from the calibration win, and the fallback counts only when there are none. The
      // earlier captures are already cleared at this point, so they are gone even if no places are
      // found.
      const found = this.resolveScanPositionsFromCalib(scanMode) ?? fallback;
      if (!found) {
        ext.logError(`${TAG} scanPrintheadY: no scan positions (calib + fallback both missing)`);
        return null;
      }
      return this.scanEngine.executeScanWithWrapper('Printhead Y plane scan', async () => {
        await this.cancellable.guard(() => this.deviceControl.checkBoardZeroDetection());
        const plan = this.planScan(scanMode, found);
        return this.scanEngine.performMultiPositionScan({ ...plan, firstPointForceMeasure: false });
      });
    });
    ext.logInfo(`${TAG} scanPrintheadY done`, answer);
    // A cancel, a missing calibration file, missing places and an unsuccessful capture all become
    // false. Other errors are thrown.
    return answer?.success === true;
  }

  /** Has the kit evaluate the pictures of the last scan. */
  async runScanAlignAlgo(scanMode: CisScanMode, processMode: CisProcessMode): Promise<AlgorithmPayload> {
    const isPrinthead = processMode === CisProcessMode.GET_PRINT_HEAD_Y;
    const parameters = { processMode, scanMode, outputPath: DEFAULT_OUTPUT_PATH };
    // For other modes isPrinthead is false, and spreading false adds no fields.
    await this.updateConfigs({ ...parameters, ...(isPrinthead && rasterParameters(this.ext)) });
    this.ext.logInfo(`${TAG} runScanAlignAlgo`, parameters);
    return this.invokeCisAlgo();
  }

  /** What has to be added to a measured height because the plate may be tilted. In mm. */
  async runXyAxisAdjustHeight({ yPosition, ...request }: XyAxisRequest): Promise<number> {
    // The request is spread after heightMeasureChoice, so a choice in the request wins, while a
    // request without one resets the stored value.
    const parameters = {
      processMode: CisProcessMode.XY_AXIS_CALIBRATE,
      outputPath: DEFAULT_OUTPUT_PATH,
      // The value from an earlier job must not stay.
      heightMeasureChoice: undefined,
      ...request,
      y_position: yPosition,
    };
    // Writes the parameters as part of the attempt, so a repeated attempt doesn't depend on what
    // was stored in between.
    const ask = async () => {
      await this.updateConfigs(parameters);
      this.ext.logInfo(`${TAG} runXyAxisAdjustHeight invoke`, parameters);
      return this.invokeCisAlgo();
    };
    const found = await inScanFolder(this.ext, () => askTwice(ask));
    // Text is accepted too: "0.25" gives 0.25. A missing value becomes NaN and is answered as 0,
    // which leaves the measured height as it is.
    const adjustHeight = Number(found.adjustHeight);
    this.ext.logInfo(`${TAG} runXyAxisAdjustHeight result`, adjustHeight);
    return Number.isFinite(adjustHeight) ? adjustHeight : 0;
  }
}

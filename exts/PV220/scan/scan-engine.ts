/*
 * Drives the printer through the scan of one or several places and stores a picture for each.
 * Small steps send their orders to the device control through a common guard; performSingleScan
 * strings them together for one place, and performMultiPositionScan repeats that for a list. The
 * measured height isn't handed from step to step: the device control holds it, so measuring has to
 * come before lifting. Steps report failure by throwing, apart from a few that answer with a code
 * or false, which performSingleScan turns into errors. executeScanWithWrapper can enclose such
 * work to show the loading state and tell the user about failures.
 */
import { failureText } from '@/common/failure-text';
import { pause } from '@/common/timing';
import { filesOf } from '../../printer-core/phone';
import { DeviceResultCode } from '../model/hardware';
import { motionSpeedLimits, motionWaits, Z_ZERO } from '../model/limits';
import { DEFAULT_SCAN_DPI } from '../model/open-constants';
import { isThere, type MoveTarget } from '../motion/absolute-move';
import { isCancellation } from '../motion/cancellation';
import type { DeviceControl } from '../motion/device-control';
import { ScanError } from '../motion/motion-error';
import type { PlaneScan, PlaneScanOptions } from '../motion/scan-control';
import type { UvPrinter } from '../uv-printer';
import { MessageKeyError, type UserMessage } from './message-key-error';
import { scanFailureMessage } from './scan-failures';
import type { CisScanMode } from './scan-modes';
import { type MovePositions, positionsOf, type ScanParameters, type ScanPosition } from './scan-positions';

/**
 * Takes the step as a function, not as a promise, so that the guard gets its say before the step
 * has begun.
 */
type Guard = <T>(step: () => Promise<T>) => Promise<T>;

type ScannedPrinter = Pick<
  UvPrinter,
  | 'apis'
  | 'cisScanResPath'
  | 'fileHelper'
  | 'isDeviceAvailable'
  | 'updateReactiveData'
  | 'showMessage'
  | 'logInfo'
  | 'logError'
>;

export interface ScanEngineParts {
  ext: ScannedPrinter;
  deviceControl: DeviceControl;
  /** The folder for pictures, relative to that for scans. */
  getInputPath(): string;
  /** Keeps the steps of a cancelled scan from being sent. */
  guard?: Guard;
  getSignal?(): AbortSignal | undefined;
}

/** How a position is measured. Lengths in mm. */
export interface HeightRequest {
  position: ScanPosition;
  /** The plate's carriage may already stand at 0. */
  isFirstMove?: boolean;
  waitTime?: number;
  /** Measures even if a height is known. */
  force?: boolean;
  maxLiftHeight?: number;
  speed?: number;
  /** The known height stays valid when nothing is found. */
  keepsKnown?: boolean;
}

export interface SingleScan extends HeightRequest {
  /** Counts from 0. */
  index: number;
  scanParams: PlaneScan;
  imagePath: string;
  /**
   * Skipping the measurement also skips the move to the position, as both are one step. The plate
   * must then already be in place, with its height known to the device control.
   */
  options?: PlaneScanOptions & { skipHeightMeasurement?: boolean };
  /** Called when the head is at its place above the plate. */
  onAfterFirstMeasure?(): Promise<unknown>;
}

export interface MultiPositionScan
  extends Pick<SingleScan, 'scanParams' | 'maxLiftHeight' | 'onAfterFirstMeasure'> {
  positions: ScanPosition[] | MovePositions;
  /** Needed for positions that aren't a list. */
  scanMode?: CisScanMode;
  imagePathPrefix: string;
  /**
   * In ms, and only between positions: three positions have two such delays.
   */
  positionDelay?: number;
  moveWaitTime?: number;
  /**
   * True if left out. With false, even the first position uses a height that is already known.
   */
  firstPointForceMeasure?: boolean;
  moveSpeed?: number;
}

export type ScanAnswer = { success: true } | { success: false; error: string };

const TAG = '[pv220][cis-scan][ScanEngine]';
const { STANDARD, DEFAULT_WAIT_TIMEOUT } = motionWaits;
const MEASURE_X_SPEED = 12_000;

/** The steps of a scan: go to a place, measure the height, lift the plate accordingly, and take a picture. */
export class ScanEngine {
  /**
   * Stays null after a success or a cancellation, so it tells a failure apart from work that
   * itself answered null.
   */
  lastFailureI18n: UserMessage | null = null;
  private readonly ext: ScannedPrinter;
  private readonly control: DeviceControl;
  private readonly guard: Guard;

  constructor(private readonly parts: ScanEngineParts) {
    this.ext = parts.ext;
    this.control = parts.deviceControl;
    this.guard = parts.guard ?? ((step) => step());
  }

  /**
   * Asked anew on each access, so each step gets the signal that is current when it starts.
   */
  get signal(): AbortSignal | undefined {
    return this.parts.getSignal?.();
  }

  buildScanParams({ dpi, speed, axis, length }: ScanParameters): PlaneScan {
    // The axis becomes the name of the field: axis "x" with length 300 gives x: 300. Without an
    // axis, the length is left out.
    return { dpi: dpi ?? DEFAULT_SCAN_DPI, speed, ...(axis && { [axis]: length }) };
  }

  getImagePathPrefix(): string {
    return `${this.ext.cisScanResPath}/${this.parts.getInputPath()}`;
  }

  checkDeviceAvailability(name: string): boolean {
    const isAvailable = this.ext.isDeviceAvailable({ action: 'scan' });
    if (!isAvailable) this.ext.logError(TAG, `Device not available: ${name}`);
    return isAvailable;
  }

  setLoadingState(isLoading: boolean): void {
    this.ext.updateReactiveData('cameraLoading', isLoading);
  }

  // Steps.

  /** Time for the mechanics to come to rest. */
  pause(ms: number = STANDARD): Promise<void> {
    return this.guard(() => pause(ms));
  }

  async moveToPosition(
    position: ScanPosition,
    isFirstMove = false,
    waitTime: number = DEFAULT_WAIT_TIMEOUT,
    speed?: number,
  ): Promise<void> {
    // A bare number is a place on the Y axis.
    const target: MoveTarget = typeof position === 'number' ? { y: position } : readAxes(position);
    // The first move doesn't always follow a homing, so the carriage may stand elsewhere.
    const isHome = isFirstMove && position === 0 && (await this.guard(() => isThere(this.ext, 'y', 0)));
    // The shortcut holds only for the bare number 0; { y: 0 } is sent as a move. An object without
    // any axis set sends nothing, but the pause below still follows.
    if (!isHome && Object.keys(target).length) await this.performAxisMove(target, speed, waitTime);
    await this.pause();
  }

  performAxisMove(
    target: MoveTarget,
    speed?: number,
    waitTime: number = DEFAULT_WAIT_TIMEOUT,
  ): Promise<void> {
    // Without a speed, the field f is absent, not undefined.
    const order = { ...target, waitTime, ...(speed !== undefined && { f: speed }) };
    return this.guard(() => this.control.printHeadAbsolutePositionCtrl(order, this.signal));
  }

  /** Does nothing when the height is known, unless it is forced. */
  async performHeightMeasurement(force = false, maxLiftHeight?: number, keepsKnown = false): Promise<void> {
    // Positions after the first normally end here, and so share the height measured at the first
    // one.
    if (!force && this.control.getLiftHeightData()) return;
    const { signal } = this;
    const found = await this.guard(() =>
      this.control.scanZAxisLiftHeight(maxLiftHeight, keepsKnown, undefined, { signal }),
    );
    if (!found) throw new Error('Height measurement failed');
    await this.pause();
  }

  async performHeightMeasurementOnly(request: HeightRequest): Promise<{ z_coord: number }> {
    // Here force is true when left out, unlike in performHeightMeasurement, so a plain request
    // measures again.
    const { position, isFirstMove, waitTime, force = true, maxLiftHeight, speed, keepsKnown } = request;
    try {
      await this.moveToPosition(position, isFirstMove, waitTime, speed);
      await this.performHeightMeasurement(force, maxLiftHeight, keepsKnown);
      // The step above returns nothing, so the height is read back from the device control. With
      // keepsKnown, it may be the one from an earlier measurement.
      const known = this.control.getLiftHeightData();
      if (!known) throw new Error('Height measurement failed');
      return { z_coord: known.z_coord ?? 0 };
    } catch (err) {
      this.ext.logError(`${TAG} performHeightMeasurementOnly failed`, { position, err });
      // Passed on unchanged, as performMultiPositionScan tells failures apart by their class.
      throw err;
    }
  }

  async performPlaneScan(params: PlaneScan, options: PlaneScanOptions = {}): Promise<DeviceResultCode> {
    const { signal } = this;
    // The fixed fields come after the options, so a caller can't override them.
    const order = { ...options, skipAvailabilityCheck: true, signal };
    return (await this.guard(() => this.control.scanXPlane(params, order))).sta;
  }

  async saveScanImage(path: string): Promise<boolean> {
    // Fetching and writing are guarded separately, so a cancellation between them can still keep
    // the file from being written.
    const image = await this.guard(() => this.control.getScanImage());
    if (!image) {
      this.ext.logError(`${TAG} getScanImage returned null`, path);
      return false;
    }
    const files = filesOf(this.ext);
    if (!files.writeData) {
      this.ext.logError(`${TAG} fileHelper.writeData unavailable`);
      return false;
    }
    await this.guard(async () => files.writeData(path, await image.arrayBuffer()));
    return true;
  }

  // Scans.

  async performSingleScan(scan: SingleScan): Promise<true> {
    const { index, position, scanParams, imagePath, options = {}, isFirstMove = false } = scan;
    const scanNumber = index + 1;
    const { skipHeightMeasurement } = options;
    this.ext.logInfo(`${TAG} performSingleScan`, { scanNumber, position });
    try {
      if (!skipHeightMeasurement) {
        // An explicit force wins, even when it is false. Otherwise the first move measures anew,
        // and later ones measure only if no height is known.
        await this.performHeightMeasurementOnly({ ...scan, force: scan.force ?? isFirstMove });
      }
      await this.guard(() => this.control.printZAxisLiftHeight(undefined, false, this.signal));
      await this.pause();
      const { onAfterFirstMeasure } = scan;
      // Despite its name, performMultiPositionScan passes this on for each position, so it may run
      // several times in a scan.
      if (onAfterFirstMeasure) await this.guard(onAfterFirstMeasure);
      // Without a measurement in this scan, the plane scan is told to leave out its own check of
      // the lift height.
      const order = { ...options, ...(skipHeightMeasurement && { skipLiftHeightCheck: true }) };
      const sta = await this.performPlaneScan(scanParams, order);
      if (sta !== DeviceResultCode.SUCCESS) {
        throw new Error(`Scan ${scanNumber} X-axis plane scan failed: sta=${sta}`);
      }
      await this.pause();
      // A missing picture must fail the scan, or the caller would go on with a file that was never
      // written.
      if (!(await this.saveScanImage(imagePath))) throw new Error(`Save scan ${scanNumber} image failed`);
      return true;
    } catch (err) {
      this.ext.logError(`${TAG} performSingleScan failed`, { scanNumber, err });
      throw err;
    }
  }

  convertMovePosToArray(movePos: MovePositions, scanMode: CisScanMode): ScanPosition[] {
    const positions = positionsOf(scanMode, movePos);
    // The empty list is only logged here. performMultiPositionScan then fails with "no scan
    // positions".
    if (!positions.length) {
      this.ext.logError(`${TAG} convertMovePosToArray: unsupported`, { scanMode, movePos });
    }
    return positions;
  }

  async performMultiPositionScan(scan: MultiPositionScan): Promise<ScanAnswer> {
    const { positionDelay = STANDARD, firstPointForceMeasure = true, imagePathPrefix } = scan;
    try {
      // Resolved inside the try block, so a missing scanMode or an empty list becomes a failure
      // answer and not an exception.
      const positions = this.resolvePositions(scan);
      if (!positions.length) throw new Error('no scan positions');
      for (const [index, position] of positions.entries()) {
        if (index > 0) await this.pause(positionDelay);
        // Files count from 1: the position with index 0 is stored as 1.jpeg. The first failure
        // ends the loop, and pictures stored before it remain.
        await this.performSingleScan({
          ...{ index, position, isFirstMove: index === 0, force: index === 0 && firstPointForceMeasure },
          imagePath: `${imagePathPrefix}/${index + 1}.jpeg`,
          scanParams: scan.scanParams,
          waitTime: scan.moveWaitTime,
          maxLiftHeight: scan.maxLiftHeight,
          speed: scan.moveSpeed,
          onAfterFirstMeasure: scan.onAfterFirstMeasure,
        });
      }
      return { success: true };
    } catch (error) {
      this.ext.logError(`${TAG} multi-position scan failed`, error);
      // These classes are thrown on so that the caller can still choose a message by them. As a
      // plain text in the answer, they would lose their type.
      const isTold = error instanceof ScanError || error instanceof MessageKeyError;
      if (isTold || isCancellation(error)) throw error;
      return { success: false, error: failureText(error) };
    }
  }

  private resolvePositions({ positions, scanMode }: MultiPositionScan): ScanPosition[] {
    if (Array.isArray(positions)) return positions;
    if (!scanMode) throw new Error('scanMode required when positions is MovePosConfig');
    return this.convertMovePosToArray(positions, scanMode);
  }

  /** Tells the user about a failure once, and answers null then. Only cancellations reach the caller. */
  async executeScanWithWrapper<T>(name: string, work: () => Promise<T>): Promise<T | null> {
    const { ext } = this;
    const start = Date.now();
    // Cleared at the start, so that a message from an earlier scan can't be taken for this one's.
    this.lastFailureI18n = null;
    try {
      if (!this.checkDeviceAvailability(name)) throw new Error(`${name} device unavailable`);
      ext.logInfo(`${TAG} start`, name);
      this.setLoadingState(true);
      // The await is needed: without it, the loading state would end while the work is still
      // running, and its failure would miss the catch block.
      return await work();
    } catch (error) {
      ext.logError(`${TAG} failed`, name, error);
      if (isCancellation(error)) {
        ext.logInfo(`${TAG} cancelled`, name);
        throw error;
      }
      const message = scanFailureMessage(error);
      this.lastFailureI18n = message;
      ext.showMessage({ ...message, contentI18nKey: message.key, type: 'error' });
      return null;
    } finally {
      // Also reached after a cancellation or when the device wasn't available, so the loading
      // state can't stay on.
      this.setLoadingState(false);
      ext.logInfo(`${TAG} end`, name, `${((Date.now() - start) / 1000).toFixed(2)}s`);
    }
  }

  /**
   * Reading clears the message, so a second call answers null until another scan fails.
   */
  consumeLastFailureI18n(): UserMessage | null {
    const { lastFailureI18n: message } = this;
    this.lastFailureI18n = null;
    return message;
  }

  async initializeAxesToZero(): Promise<void> {
    const { LIMIT_SPEED_1200, LIMIT_SPEED_2400 } = motionSpeedLimits;
    // The order matters: Z goes first, so that the plate is lowered before it travels along Y and
    // the head along X. A raised plate could bring an object up against the head.
    await this.performAxisMove({ z: Z_ZERO }, LIMIT_SPEED_1200);
    await this.guard(() => this.control.checkBoardZeroDetection());
    await this.performAxisMove({ y: 0 }, LIMIT_SPEED_2400);
    await this.guard(() => this.control.moveToMeasureXPos(MEASURE_X_SPEED, this.signal));
    await this.pause();
  }
}

/**
 * Drops axes that are undefined but keeps 0: { x: undefined, y: 0 } becomes { y: 0 }.
 * moveToPosition relies on this when it counts the fields to see whether there is anything to
 * move.
 */
const readAxes = ({ x, y, z }: Exclude<ScanPosition, number>): MoveTarget => ({
  ...(x !== undefined && { x }),
  ...(y !== undefined && { y }),
  ...(z !== undefined && { z }),
});

import { MeshSize } from '../model/hardware';
import { AxisLimits, motionSpeedLimits, Z_ZERO } from '../model/limits';
import { SCAN_MOVE_SPEED } from '../model/open-constants';
import { recordHeightMeasureChoice } from '../motion/lift-height';
import { SCAN_TAG } from './scan-algorithm';
import { CisScanMode } from './scan-modes';
import { type MovePositions, positionsOf, type ScanPosition } from './scan-positions';
import { ScanSession } from './scan-session';

/** In mm of the Z axis. As this lifts the plate, the sensor meets a taller object further down. */
export interface ScannedHeight {
  z_coord: number;
}

export interface PlateUse {
  processingMode?: string;
  meshSize?: number;
}

interface Measurement {
  /** The plate's carriage may already stand at 0. */
  isFirstMove?: boolean;
  waitTime?: number;
  /** Ends the measurement. Without it, the signal of the running capture does. */
  signal?: AbortSignal;
}

interface HeightPlan {
  scanMode: CisScanMode;
  /** The plate is lifted no higher than this. */
  maxLiftHeight?: number;
  modeDisplayName: string;
  processingMode: string;
}

const { Z_AXIS } = AxisLimits;
const MEASURE_TAG = `${SCAN_TAG} performBoardHeightMeasurementOnly`;
const plateModes: Readonly<Record<string, [small: string, large: string]>> = {
  UV_PRINT: ['Small Board', 'Large Board'],
  DTF_PRINT: ['DTF Board', 'DTF Board'],
};

/** Measures what lies on the plate. */
export class PlateHeights extends ScanSession {
  private get choice(): PlateUse {
    const { mode, meshSize } = this.ext.currentModeData as { mode?: string; meshSize?: number };
    return { processingMode: mode, meshSize };
  }

  /** For a print whose height isn't known yet. A missing size counts as the small plate here. */
  async performBoardHeightMeasurementOnly(
    options: PlateUse & Pick<Measurement, 'signal'> = {},
  ): Promise<ScannedHeight | null> {
    const { choice, ext } = this;
    const processingMode = options.processingMode ?? choice.processingMode ?? 'UV_PRINT';
    // Projects may hold the size as text. Unconverted, the far half of a large plate would not be measured.
    const meshSize = Number(options.meshSize ?? choice.meshSize);
    const isLarge = processingMode === 'DTG_PRINT' || meshSize === MeshSize.MESH_SIZE_BIG;
    const scanMode = isLarge ? CisScanMode.LARGE_BOARD : CisScanMode.SMALL_BOARD;
    ext.logInfo(MEASURE_TAG, { processingMode, meshSize, scanMode });
    return this.measureTask(MEASURE_TAG, options.signal, async () => {
      await this.updateScanMode(scanMode);
      const movePos = isLarge && this.resolveScanPositionsFromCalib(scanMode)?.movePos;
      if (movePos) return this.measureLargePlate(movePos);
      if (isLarge) ext.logWarn(`${MEASURE_TAG}: dual position missing, fallback single`);
      return this.measureOnce();
    });
  }

  /** Measures at a single place. A missing size counts as the large plate here. */
  performHeightMeasurement(options: Measurement = {}): Promise<ScannedHeight | null> {
    const name = `${SCAN_TAG} performHeightMeasurement`;
    return this.measureTask(name, options.signal, () => this.measureOnce(options));
  }

  private measureTask(
    name: string,
    signal: AbortSignal | undefined,
    measure: () => Promise<ScannedHeight | null>,
  ): Promise<ScannedHeight | null> {
    return this.runTask(async (task) => {
      if (!(await this.ensureCisCalibFile())) {
        this.ext.logError(`${name}: cisCalibData.json missing`);
        return null;
      }
      task.throwIfCancelled();
      this.stopScanAtEnd(task, name);
      return measure();
    }, signal);
  }

  private async measureLargePlate(movePos: MovePositions): Promise<ScannedHeight | null> {
    const { deviceControl, ext } = this;
    await deviceControl.checkBoardZeroDetection();
    const [heightRes1, heightRes2] = await this.measureBothPlaces(movePos);
    if (heightRes2.z_coord > heightRes1.z_coord) {
      ext.logWarn(`${MEASURE_TAG}: second measure higher than first`, { heightRes1, heightRes2 });
    }
    const known = deviceControl.getLiftHeightData();
    ext.logInfo(`${MEASURE_TAG} done`, known);
    return known ? { z_coord: known.z_coord ?? 0 } : null;
  }

  /**
   * For the second place, the plate is lifted no higher than for the first. So this finds only what is taller, and otherwise
   * the known height stays valid. In between the plate is lowered, as something taller may be on its way under the head.
   */
  async measureBothPlaces({
    firstScanPosition,
    secondScanPosition,
  }: MovePositions): Promise<[first: ScannedHeight, second: ScannedHeight]> {
    const { scanEngine: engine, ext } = this;
    const measure = { isFirstMove: true, force: true, speed: SCAN_MOVE_SPEED };
    const first = await engine.performHeightMeasurementOnly({ ...measure, position: firstScanPosition! });
    ext.logInfo(`${SCAN_TAG} stage:largeBoard zReset (避免 Y 横移撞头)`, first);
    await engine.performAxisMove({ z: Z_ZERO }, motionSpeedLimits.LIMIT_SPEED_1200);
    await engine.pause();
    const second = await engine.performHeightMeasurementOnly({
      ...measure,
      position: secondScanPosition!,
      maxLiftHeight: first.z_coord,
      keepsKnown: true,
    });
    recordHeightMeasureChoice(ext, 2);
    return [first, second];
  }

  // Measures at a single place.

  private async measureOnce({ isFirstMove = true, waitTime }: Measurement = {}): Promise<ScannedHeight> {
    const name = `${SCAN_TAG} performHeightMeasurement`;
    const plan = this.resolveHeightMeasurementMode();
    const { scanMode, maxLiftHeight, modeDisplayName } = plan;
    const position = this.getBoardPosition(scanMode, modeDisplayName);
    if (position === null) throw new Error(`${name}: board position not found for ${modeDisplayName}`);
    this.ext.logInfo(name, { ...plan, position, isFirstMove });
    const keepsKnown = maxLiftHeight !== undefined;
    // The plate may still be raised, and what lies there now may be taller.
    await this.scanEngine.performAxisMove({ z: Z_ZERO }, motionSpeedLimits.LIMIT_SPEED_600);
    return this.scanEngine.performHeightMeasurementOnly({
      ...{ position, isFirstMove, waitTime, maxLiftHeight, keepsKnown, force: true },
    });
  }

  /** Finds out for which plate the present print is. */
  resolveHeightMeasurementMode(): HeightPlan {
    const { processingMode = 'UV_PRINT', meshSize } = this.choice;
    const { LARGE_BOARD, SMALL_BOARD } = CisScanMode;
    if (processingMode === 'DTG_PRINT') {
      const maxLiftHeight = Z_AXIS.maxDTGLiftHeight;
      return { scanMode: LARGE_BOARD, maxLiftHeight, modeDisplayName: 'DTG Board', processingMode };
    }
    const isOther = !Object.hasOwn(plateModes, processingMode);
    const [small, large] = plateModes[isOther ? 'UV_PRINT' : processingMode]!;
    // A roll, or an object in the rotary attachment, always lies in the same place, whatever plate or chart was scanned
    // last.
    const isSmall = !isOther && Number(meshSize) === MeshSize.MESH_SIZE_SMALL;
    const scanMode = isSmall ? SMALL_BOARD : LARGE_BOARD;
    const modeDisplayName = scanMode === LARGE_BOARD ? large : small;
    return { scanMode, modeDisplayName, processingMode };
  }

  /** The first place for scanning a plate. Only the plate's carriage moves there. */
  getBoardPosition(scanMode: CisScanMode, displayName: string): ScanPosition | null {
    const movePos = this.getScanPositions(scanMode)?.movePos;
    if (!movePos) {
      this.ext.logError(`${SCAN_TAG} getBoardPosition: scan config missing`, { scanMode, displayName });
      return null;
    }
    return this.extractPosition(positionsOf(scanMode, movePos)[0]!);
  }

  extractPosition(position: ScanPosition): ScanPosition {
    return typeof position === 'number' ? position : (position.y ?? position);
  }
}

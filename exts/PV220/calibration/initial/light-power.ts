/*
 * Tunes the sensor's red, green and blue lights in turn, by scanning at rising powers and asking
 * the algorithm about each picture. runHdrPhase borrows the exposure through a trial and moves the
 * head, LightTuner searches the powers, and judge checks the outcome with the tuned lights
 * together. The algorithm's findings travel in LightTuner's states, which go out with each picture
 * and are replaced from the answer. An error or a cancel on the way leaves the trial unkept, so
 * the former powers come back.
 */
import {
  type Exposure,
  FIRST_EXPOSURE,
  JUDGED_PICTURES,
  LIGHT_POWERS,
  type Light,
  NEXT_LIGHT_SHARE,
} from '../../model/calibration-constants';
import { DeviceResultCode } from '../../model/hardware';
import { AXIS_MOVE_SPEED } from '../../model/open-constants';
import { absoluteMoveAndWait } from '../../motion/absolute-move';
import { CisProcessMode } from '../../scan/scan-modes';
import { InitCaliError, InitCaliErrorCode } from './init-errors';
import type { HdrProgress } from './init-phases';
import type { InitPrinter } from './init-printer';
import { clearScans, invokeInitCalibrationAlgo, saveInitCalibrationImage } from './read-scan';
import { type ExposureTrial, tryExposures } from './trial-exposure';

/** What the algorithm has found out about one light. It gets this back with the next picture. */
interface LightState {
  /**
   * Ends the search for this light. Until it is true, tune goes on to the next power.
   */
  done: boolean;
  /**
   * If the algorithm names none, tune takes the power that was just tried.
   */
  bestIntensity?: number;
  bestRegions?: unknown[];
}
type LightStates = Record<Light, LightState>;

const TAG = '[pv220][init-calibration][hdr]';
/**
 * The order matters: the power found for one light sets the lower bound for the next one.
 */
const lights: readonly Light[] = ['r', 'g', 'b'];

/**
 * Skips powers that are too dark to be worth a scan, judging by the light before. If the share
 * were 0.5, a best of 40 would leave the powers from 20 up. Should no power reach the bound, the
 * list is empty and tune fails with HDR_NOT_CONVERGED without a scan.
 */
function powersAfter(previousBest?: number): readonly number[] {
  if (previousBest === undefined) return LIGHT_POWERS;
  return LIGHT_POWERS.filter((power) => power >= previousBest * NEXT_LIGHT_SHARE);
}

/** Tries each light from dark to bright, until the algorithm has seen enough. */
class LightTuner {
  /**
   * A copy, as tune writes its results into it and the shared constant must stay as it is.
   */
  private readonly exposure: Exposure = { ...FIRST_EXPOSURE };
  private readonly states: LightStates = { r: { done: false }, g: { done: false }, b: { done: false } };

  constructor(
    private readonly ext: InitPrinter,
    private readonly signal: AbortSignal,
    private readonly trial: ExposureTrial,
    private readonly onProgress: (progress: HdrProgress) => void,
  ) {}

  async tuneAll(): Promise<{ exposure: Exposure; regions: Record<Light, unknown[]> }> {
    let best: number | undefined;
    for (const light of lights) best = await this.tune(light, powersAfter(best));
    const { r, g, b } = this.states;
    const regions = { r: r.bestRegions ?? [], g: g.bestRegions ?? [], b: b.bestRegions ?? [] };
    return { exposure: this.exposure, regions };
  }

  private async tune(light: Light, powers: readonly number[]): Promise<number> {
    const { ext, states } = this;
    const totalSteps = powers.length;
    ext.logInfo(`${TAG} channel phase start`, { channel: light, from: powers[0], totalSteps });
    for (const [at, power] of powers.entries()) {
      this.onProgress({ channel: light, step: at + 1, totalSteps, power });
      const state = await this.tryPower(light, power);
      // Stored before the check of `done`, as tuneAll later takes the regions of the finished
      // lights from here.
      states[light] = state;
      if (!state.done) continue;
      const { bestIntensity = power } = state;
      ext.logInfo(`${TAG} channel converged`, { channel: light, bestIntensity });
      // From here on, the following lights are tried with this one at its found power.
      this.exposure[light] = bestIntensity;
      return bestIntensity;
    }
    const name = light.toUpperCase();
    throw new InitCaliError(InitCaliErrorCode.HDR_NOT_CONVERGED, `${TAG} channel ${name} did not converge`);
  }

  private async tryPower(light: Light, power: number): Promise<LightState> {
    const { ext, signal, states, trial } = this;
    // Changes the power of one light. The others stay at their found power or, if their turn is
    // still to come, at that of FIRST_EXPOSURE.
    await trial.set({ ...this.exposure, [light]: power });
    signal.throwIfAborted();
    const { sta } = await ext.deviceControl.scanStaticImage({ signal });
    signal.throwIfAborted();
    if (sta !== DeviceResultCode.SUCCESS) {
      const text = `${TAG} static scan failed at ${light}=${power}`;
      throw new InitCaliError(InitCaliErrorCode.HDR_SCAN_FAILED, text);
    }
    await saveInitCalibrationImage(ext, `${light}-${power}.png`);
    const found = await invokeInitCalibrationAlgo<Partial<LightStates>>(
      ext,
      CisProcessMode.HDR_CALIBRATION,
      { currentIntensity: power, rState: states.r, gState: states.g, bState: states.b },
      { errorCode: InitCaliErrorCode.HDR_ALGO_FAILED },
    );
    signal.throwIfAborted();
    // An answer that leaves this light out keeps its earlier state, which is not done, so the next
    // power is tried.
    return found[light] ?? states[light];
  }
}

/** Switches all lights on, and has the algorithm judge the sensor's pictures. */
async function judge(
  ext: InitPrinter,
  signal: AbortSignal,
  regions: Record<Light, unknown[]>,
): Promise<void> {
  // The trial pictures have to go first, or the algorithm would judge them along with the new one.
  await clearScans(ext);
  const { sta } = await ext.deviceControl.scanStaticImage({ times: JUDGED_PICTURES, signal });
  signal.throwIfAborted();
  if (sta !== DeviceResultCode.SUCCESS) {
    throw new InitCaliError(InitCaliErrorCode.HDR_DETECT_FAILED, `${TAG} detect static scan failed`);
  }
  await saveInitCalibrationImage(ext, '1.png');
  const { hdrPass } = await invokeInitCalibrationAlgo<{ hdrPass?: number }>(
    ext,
    CisProcessMode.HDR_IMAGE_DETECT,
    { rBestRegions: regions.r, gBestRegions: regions.g, bBestRegions: regions.b },
    { errorCode: InitCaliErrorCode.HDR_DETECT_FAILED },
  );
  // An explicit 0 is what fails the check; an answer without hdrPass does not.
  if (hdrPass === 0) {
    const text = `${TAG} quality check failed: optical path not qualified`;
    throw new InitCaliError(InitCaliErrorCode.HDR_QUALITY_CHECK_FAILED, text);
  }
}

/** Finds how bright each of the sensor's lights has to be. */
export async function runHdrPhase(
  ext: InitPrinter,
  signal: AbortSignal,
  onProgress: (progress: HdrProgress) => void,
): Promise<Record<string, unknown>> {
  const { measureXPos = 0 } = ext.deviceInfo;
  return tryExposures(ext, async (trial) => {
    await clearScans(ext);
    await absoluteMoveAndWait(ext, { x: measureXPos, f: AXIS_MOVE_SPEED.x }, signal);
    const { exposure, regions } = await new LightTuner(ext, signal, trial, onProgress).tuneAll();
    // The printer still has the last power tried for blue, which may differ from the best one, so
    // the final set is sent before it is judged.
    await trial.set(exposure);
    signal.throwIfAborted();
    await judge(ext, signal, regions);
    const values = {
      cisLinearExposureDpi300: JSON.stringify(exposure),
      rBestRegions: JSON.stringify(regions.r),
      gBestRegions: JSON.stringify(regions.g),
      bBestRegions: JSON.stringify(regions.b),
    };
    ext.logInfo(`${TAG} done`, values);
    // Comes after the last step that can fail the phase, so that powers which were not accepted
    // are never kept.
    trial.keep();
    return values;
  });
}

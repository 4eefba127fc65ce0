import type { Logger } from '@/common/log';
import { sleep } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { withCheckKeys } from '../checks/guard';
import { type BorrowableLaser, laserStates } from '../control/borrowed-states';
import type { LaserWith } from '../device/laser-with';
import { seriesErrors } from '../series/errors';
import type { MarkDetection, Place } from './calibration-record';
import { type CalibrationSteps, STEP } from './calibration-steps';
import { detectMarks, type PhotographedLaser, photographMarks, photoPath } from './detect-marks';
import { failAs } from './failures';
import { PassThroughProgram } from './pass-through-program';
import { photoChecks, type RedBlueCalibration, toHundredths } from './red-blue-calibration';

/** In mm on the bed: the middle of each mark, and the upper left corner of its field of 6 mm. */
export const SUBSTEP_BASE = {
  area: { width: 200, height: 200 },
  substeps: {
    uv: { cross: { x: 111, y: 122 }, marker: { x: 108, y: 119 } },
    blue: { cross: { x: 111, y: 98 }, marker: { x: 108, y: 95 } },
  },
} as const;

/**
 * If set, the page also looks for the light of each laser on a photo of its own. The native screens go by the plan instead.
 */
export const V2_UV_BLUE_CALIBRATION_ENABLED: boolean = false;

export type Substep = keyof typeof SUBSTEP_BASE.substeps;
/** How far each mark is from where it should be. */
export type LightOffsets = Record<Substep, Place>;

export type CalibrationPlan = { version: 'v1' } | { version: 'v2'; v2: typeof SUBSTEP_BASE };

const detections: Readonly<Record<Substep, MarkDetection>> = {
  uv: { detector: 'LR390DetectMarkSync', size: 6, reach: 12 },
  blue: { detector: 'LR340DetectMarkSync', size: 6, reach: 12 },
};

/** The time from the start of the trace to the photo, in ms. */
const TRACE_MS = 1000;
const PASS_THROUGH_EXPOSURE = 1;

const linkChecks = withCheckKeys('connect');
const saveChecks = withCheckKeys('connect', 'isWorking', 'zAxisAbnormality', 'focus');

/** A camera that sees through the lenses of the laser. */
interface PassThroughCamera {
  calibrationComposeForPassThrough?(options: { exposure: number }): Promise<unknown>;
}

/**
 * The calibration of machines whose camera also looks through the laser's lenses: only the UV light engraves, the blue
 * one traces its cross while a photo is taken.
 */
export class RedBlueCalibrationV2 {
  private readonly logger: Logger;
  private readonly trace: PassThroughProgram;

  constructor(
    private readonly ext: BorrowableLaser & PhotographedLaser & LaserWith<'processor' | 'subType'>,
    private readonly steps: CalibrationSteps,
    private readonly first: RedBlueCalibration,
  ) {
    this.logger = ext.createLogger('[蓝紫光校准V2]');
    this.trace = new PassThroughProgram(ext, this.logger);
  }

  getPlan(): CalibrationPlan {
    const { config, deviceInfo } = this.ext;
    const isV2 = config.lightCalibrationV2Txt && Number(deviceInfo.hardwareVersion) === 1;
    return isV2 ? { version: 'v2', v2: SUBSTEP_BASE } : { version: 'v1' };
  }

  resetToReady(): Promise<true> {
    return this.first.resetToReady();
  }

  startEngraving(): Promise<true> {
    return this.first.startEngraving(this.ext.config.lightCalibrationV2Txt?.());
  }

  cancelEngraving(): Promise<void> {
    return this.first.cancelEngraving();
  }

  /** Answers the photo's path. Both photos use the same file. */
  async takePhoto(substep: Substep): Promise<string> {
    if (substep === 'uv') return this.first.takePhoto();
    await this.takeBluePassThroughPhoto();
    return photoPath(this.ext);
  }

  takeBluePassThroughPhoto(): Promise<void> {
    const { ext, logger, steps } = this;
    return photoChecks.run(ext, async () => {
      const isCancelled = ext.runs.watchCancel(STEP);
      // The phone's kit takes seconds for this, and can't be cancelled, so a cancel is noticed afterwards.
      const program = await ext.runs.aheadOfMove(() => this.ensureWalkBorderGcode());
      if (isCancelled()) raiseCommonError(CommonError.OPERATION_FAIL);
      const failure = {
        logger,
        line: 'takeBluePassThroughPhoto failed:',
        error: seriesErrors.TAKE_PHOTO_FAIL,
        keepsCodes: true,
      };
      const traceAndPhotograph = async (step: MachineRun) => {
        const { signal } = step;
        signal.addEventListener('abort', () => void this.stopTrace(), { once: true });
        await this.first.clearForMark();
        await step.borrow(laserStates(ext).calibrationFrame, true);
        await ext.processor.startCalibrationFrame(program);
        await sleep(TRACE_MS);
        signal.throwIfAborted();
        await this.photographTrace();
      };
      // The trace ends with its step.
      await failAs(failure, () => steps.run(traceAndPhotograph));
    });
  }

  private async photographTrace(): Promise<void> {
    const camera: object & PassThroughCamera = this.ext.camera as object;
    if (!camera.calibrationComposeForPassThrough) raiseCommonError(seriesErrors.TAKE_PHOTO_FAIL);
    await photographMarks(this.ext, () =>
      camera.calibrationComposeForPassThrough!({ exposure: PASS_THROUGH_EXPOSURE }),
    );
  }

  /** Only ends the trace: a job of the machine goes on. */
  private stopTrace(): Promise<void> {
    return this.ext.frame.abandon().catch((error) => this.logger.error('stopWalkBorder', error));
  }

  /** The program is made only once for a calibration. */
  ensureWalkBorderGcode(): Promise<string> {
    return this.trace.ensure();
  }

  clearWalkBorderCache(): void {
    this.trace.forget();
  }

  /** Answers where the mark is, and how far from its place, in mm. */
  async autoAlign(substep: Substep): Promise<Place & { offsetX: number; offsetY: number }> {
    const { ext, logger } = this;
    const { cross } = SUBSTEP_BASE.substeps[substep];
    const failure = { logger, line: `autoAlign ${substep} failed:`, error: seriesErrors.CALIB_ALIGN_FAIL };
    return linkChecks.run(ext, () =>
      failAs(failure, async () => {
        const [found] = await detectMarks(ext, [{ ...detections[substep], near: cross }]);
        const { x, y } = found!;
        return { x, y, offsetX: toHundredths(x - cross.x), offsetY: toHundredths(y - cross.y) };
      }),
    );
  }

  /** Afterwards the zero of the height has to be measured again. */
  save({ uv, blue }: LightOffsets): Promise<void> {
    const { ext, first } = this;
    return saveChecks.run(ext, async () => {
      await first.storeOffsets({ redX: -uv.x, redY: -uv.y, blueX: -blue.x, blueY: -blue.y });
      ext.updateDeviceInfo({ autoFocusSuccess: false, isMesureCalibrate: true });
    });
  }

  async finish(): Promise<void> {
    await this.endTrace();
    await this.first.finishCalibration();
  }

  async clear(): Promise<void> {
    this.steps.cancel();
    try {
      await this.endTrace();
    } finally {
      await this.first.clearCalibration();
    }
  }

  private async endTrace(): Promise<void> {
    this.trace.forget();
    if (!this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    await this.stopTrace();
  }
}

import type { Logger } from '@/common/log';
import { singleFlight, singleFlightByKey } from '@/common/timing';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { ActionGuard } from '@/ext-framework/core/checks/guard';
import { MOVE } from '@/ext-framework/core/runs/machine-run';
import { runUnlessCancelled, withCheckKeys } from '../checks/guard';
import type { BorrowableLaser } from '../control/borrowed-states';
import { seriesErrors } from '../series/errors';
import { ALIGNMENT, AlignmentRun } from './alignment-run';
import type { LaserOffsets } from './calibration-record';
import { type CalibrationSteps, PAPER, STEP } from './calibration-steps';
import type { ArmedLaser } from './deliver-program';
import { detectMarks, type PhotographedLaser, photographMarks } from './detect-marks';
import { Engraving } from './engraving';
import { failAs } from './failures';

/** The checks before the machine gets marks to engrave. Fire is no question, as they are burnt on paper. */
export const engravingChecks: ActionGuard = withCheckKeys(
  ...(['connect', 'mdMode', 'cloudOnlyBlocked', 'usbKeyLock', 'gapClose', 'isInGrave'] as const),
  ...(['focus', 'measure', 'zAxisAbnormality', 'uAxisAbnormality', 'boardFan', 'checkSize'] as const),
);
/** The camera hangs in the lid: with an open lid, the lights would be aligned to a wrong place. */
export const photoChecks = withCheckKeys('connect', 'cloudOnlyBlocked', 'gapClose', 'isWorking');
const resetChecks = withCheckKeys('connect', 'mdMode', 'isWorking', 'zAxisAbnormality', 'focus');
const idleChecks = withCheckKeys('isWorking');
const linkChecks = withCheckKeys('connect');

/** No light is this far off, in mm: instead, its cross was laid on the mark of the other one. */
const TOO_FAR = 20;

/**
 * Makes both lights of a laser hit the same place. Each engraves a mark, the camera sees where it is, and the machine stores
 * how far each light is off. The native screens or the page call the methods in the order of this file.
 */
export class RedBlueCalibration {
  readonly engraving: Engraving;
  private readonly alignment: AlignmentRun;
  private readonly logger: Logger;
  /**
   * Settles when the calibrations before have ended. Their end restores offsets, so the next one must not remove them
   * earlier: its marks would lie in the wrong place.
   */
  private ended: Promise<unknown> = Promise.resolve();
  private storing?: Promise<void>;
  private isGettingReady = false;

  constructor(
    private readonly ext: BorrowableLaser & ArmedLaser & PhotographedLaser,
    private readonly steps: CalibrationSteps,
  ) {
    this.logger = ext.createLogger('[红蓝光校准]');
    this.alignment = new AlignmentRun(ext, () => this.stop());
    this.engraving = new Engraving(ext, {
      path: 'task/red_blue_calibration.txt',
      onEnd: () => this.alignment.resumeFlameAlarm(),
    });
  }

  /** Removes the offsets, as the marks have to show where the lights hit by themselves. */
  readonly resetToReady = singleFlight((): Promise<true> => {
    this.isGettingReady = true;
    return this.getReady().finally(() => {
      this.isGettingReady = false;
    });
  });

  private async getReady(): Promise<true> {
    const { ext, logger } = this;
    const isCancelled = ext.runs.watchCancel(STEP);
    await ext.runs.aheadOfMove(() => this.ended);
    if (isCancelled()) raiseCommonError(seriesErrors.CALIB_RESET_FAIL);
    // If offsets were removed while they are being stored, they would still be shown as stored. And this can't wait, as
    // somebody may open the lid meanwhile.
    if (this.storing) raiseCommonError(CommonError.BUSY);
    return runUnlessCancelled(resetChecks, ext, STEP, () =>
      failAs({ logger, line: 'resetToReady error:', error: seriesErrors.CALIB_RESET_FAIL }, async () => {
        // A job on its way would be burnt without its offsets.
        ext.delivery.abandon();
        await this.steps.changeAndPark(async (signal) => {
          await this.alignment.keepCleared();
          signal.throwIfAborted();
          await this.alignment.clearOffsets();
        }, PAPER);
        return true as const;
      }),
    );
  }

  async startEngraving(program = this.ext.config.redBlueCalibrationTxt()): Promise<true> {
    const { ext, logger, alignment, engraving } = this;
    const failure = { logger, line: 'startEngraving upload failed:', error: seriesErrors.CALIB_ENGRAVE_FAIL };
    const isLeft = ext.runs.watchCancel(ALIGNMENT);
    await engraving.start(program, (send, wanted) =>
      engravingChecks.run(ext, async () => {
        if (!wanted.aborted && ext.deviceInfo.currentStatus === 'FRAME_WORKING') await ext.stopWalkBorder();
        await failAs(failure, async () => {
          wanted.throwIfAborted();
          if (isLeft()) throw new Error('the machine was left');
          await alignment.pauseFlameAlarm(wanted);
          await send();
        });
      }),
    );
    return true;
  }

  /** For a mark that a light only traces. */
  clearForMark(): Promise<void> {
    return this.alignment.clearForMark();
  }

  async cancelEngraving(): Promise<void> {
    // Otherwise the head would go on getting ready, and the marks be sent.
    if (this.isGettingReady) this.steps.cancel();
    await this.engraving.cancel();
    await this.steps.halt();
  }

  takePhoto(): Promise<string> {
    const { ext, logger, steps } = this;
    const failure = { logger, line: 'takePhoto error:', error: seriesErrors.TAKE_PHOTO_FAIL };
    return photoChecks.run(ext, () =>
      failAs(failure, () =>
        steps.run(() => photographMarks(ext, () => ext.camera.calibrationCompose(undefined, false))),
      ),
    );
  }

  /** Where the marks are on the photo, in mm. */
  autoAlign(): Promise<LaserOffsets> {
    const { ext, logger } = this;
    const { BASE_POSITIONS, markDetection } = ext.config;
    const failure = { logger, line: 'autoAlign error:', error: seriesErrors.CALIB_ALIGN_FAIL };
    return linkChecks.run(ext, () =>
      failAs(failure, async () => {
        const sought = [BASE_POSITIONS.blue, BASE_POSITIONS.red].map((near) => ({ ...markDetection, near }));
        const [blue, red] = await detectMarks(ext, sought);
        return { blueX: blue!.x, blueY: blue!.y, redX: red!.x, redY: red!.y };
      }),
    );
  }

  setLaserOffset(offsets?: LaserOffsets): Promise<void> {
    return idleChecks.run(this.ext, () => this.storeOffsets(offsets));
  }

  /** Stores both offsets together, or removes them. If that is interrupted, neither of them stays. */
  async storeOffsets(offsets?: LaserOffsets): Promise<void> {
    // With such offsets, every job would be burnt far beside its place, and at the edge of the bed the head would run
    // against its stop.
    if (offsets && !Object.values(offsets).every((value) => Math.abs(value) < TOO_FAR)) {
      raiseCommonError(seriesErrors.CALIB_ALIGN_FAIL);
    }
    return this.storeOnce(JSON.stringify(offsets), offsets);
  }

  /** One call at a time: if a second tap failed, it would remove what the first one has stored, even with other offsets. */
  private readonly storeOnce = singleFlightByKey(async (_: string, offsets?: LaserOffsets): Promise<void> => {
    // The preparation removes all offsets, also those that were stored meanwhile.
    if (this.storing || this.isGettingReady) raiseCommonError(CommonError.BUSY);
    this.storing = this.store(offsets);
    await this.storing.finally(() => {
      this.storing = undefined;
    });
  });

  private async store(offsets?: LaserOffsets): Promise<void> {
    const { alignment, steps, logger } = this;
    try {
      await steps.changeAndPark(() => alignment.tryOffsets(offsets && rounded(offsets)), 0);
    } catch (error) {
      await alignment.dropOffsets().catch((failure) => logger.error('half stored offsets', failure));
      throw error;
    }
    await alignment.keepOffsets();
  }

  /** From now on the machine counts as calibrated. If it doesn't store that, only this step has to be repeated. */
  async finishCalibration(): Promise<void> {
    // Offsets that are not kept yet would be lost with the end of the alignment.
    await this.storing;
    // If marks still wait on the machine, whoever presses its button next would burn them into his material.
    await this.engraving.abandon();
    const keep = () => this.ext.deviceSettings.updateDeviceConfigKV({ secondOffsetFlag: true });
    if ((await keep()) || (await keep())) return this.alignment.end();
    this.logger.error('finishCalibration error: the machine has not kept secondOffsetFlag');
    await this.alignment.resumeFlameAlarm();
    raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** Ends whatever the machine does for the calibration. Unless new offsets were stored, the old ones come back. */
  abandon(): Promise<void> {
    const endMarks = async () => {
      if (this.ext.connected) await this.engraving.abandon();
    };
    return this.noteEnd(this.endWith(endMarks));
  }

  /** Only fails if the machine may go on. If a setting can't be restored yet, that is tried again later. */
  private async stop(): Promise<void> {
    try {
      await this.abandon();
    } catch (error) {
      if (this.engraving.isLeft) throw error;
      this.logger.error('not given back yet', error);
      await this.steps.darken();
    }
  }

  private noteEnd(end: Promise<void>): Promise<void> {
    this.ended = Promise.allSettled([this.ended, end]);
    return end;
  }

  private async endWith(endMarks: () => Promise<void>): Promise<void> {
    this.steps.cancel();
    this.ext.runs.cancel(new Error('the calibration was left'), MOVE);
    try {
      await endMarks();
    } finally {
      await this.alignment.release();
    }
    await this.steps.darken();
  }

  /** Ends the calibration at any step, for the native screens. */
  clearCalibration(): Promise<void> {
    return this.noteEnd(this.clear());
  }

  private async clear(): Promise<void> {
    try {
      await this.endWith(() => this.engraving.giveUp());
    } finally {
      await this.alignment.end().finally(() => this.alignment.expectNewMarks());
    }
  }

  /** The user has found the result wrong, so the machine forgets it, too, and is prepared for new marks. */
  async startAgain(forgetsHeight: boolean): Promise<void> {
    const cleared = this.clearCalibration();
    const isGivenUp = this.ext.runs.watchCancel(STEP);
    await cleared;
    // The user has given up meanwhile, so nobody would bring the offsets back.
    if (isGivenUp()) raiseCommonError(CommonError.OPERATION_FAIL);
    await this.alignment.clearOffsets({ forgetsHeight });
  }
}

/** To hundredths of a millimetre, and never "-0". */
export const toHundredths = (value: number) => Number(value.toFixed(2)) + 0;

const rounded = ({ redX, redY, blueX, blueY }: LaserOffsets): LaserOffsets => ({
  redX: toHundredths(redX),
  redY: toHundredths(redY),
  blueX: toHundredths(blueX),
  blueY: toHundredths(blueY),
});

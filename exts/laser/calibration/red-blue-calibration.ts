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

/** What must be right before the machine gets marks to engrave; paper is no risk to ask about. */
export const engravingChecks: ActionGuard = withCheckKeys(
  ...(['connect', 'mdMode', 'cloudOnlyBlocked', 'usbKeyLock', 'gapClose', 'isInGrave'] as const),
  ...(['focus', 'measure', 'zAxisAbnormality', 'uAxisAbnormality', 'boardFan', 'checkSize'] as const),
);
/** The camera hangs in the lid: through an open one the lights would be aligned to another place. */
export const photoChecks = withCheckKeys('connect', 'cloudOnlyBlocked', 'gapClose', 'isWorking');
const resetChecks = withCheckKeys('connect', 'mdMode', 'isWorking', 'zAxisAbnormality', 'focus');
const idleChecks = withCheckKeys('isWorking');
const linkChecks = withCheckKeys('connect');

/** No light is so far off, in mm: its cross lies on the mark of the other one. */
const TOO_FAR = 20;

/**
 * Has both lights of a laser hit the same place: each engraves a mark, the camera sees where it is, and the machine
 * keeps how far each light is off. The calls come from the native screens or from the page, in the order of this file.
 */
export class RedBlueCalibration {
  readonly engraving: Engraving;
  private readonly alignment: AlignmentRun;
  private readonly logger: Logger;
  /** Of those before. The next one would lose its cleared offsets with them, and have its marks beside their place. */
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

  /** The marks are to show where the lights hit by themselves. */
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
    // Offsets that it cleared now would be told as stored. Behind them somebody may have opened the lid.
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

  cancelEngraving(): Promise<void> {
    // Else the head would go on, and the marks follow.
    if (this.isGettingReady) this.steps.cancel();
    return this.engraving.cancel();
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

  /** The machine gets both at once, or forgets them. When that is interrupted, none of them stays. */
  async storeOffsets(offsets?: LaserOffsets): Promise<void> {
    // Each job would be burnt that far beside its place, at the edge of the bed with the head against its stop.
    if (offsets && !Object.values(offsets).every((value) => Math.abs(value) < TOO_FAR)) {
      raiseCommonError(seriesErrors.CALIB_ALIGN_FAIL);
    }
    return this.storeOnce(JSON.stringify(offsets), offsets);
  }

  /** A second tap that failed would take back what the first one has stored, also one with other offsets. */
  private readonly storeOnce = singleFlightByKey(async (_: string, offsets?: LaserOffsets): Promise<void> => {
    if (this.storing) raiseCommonError(CommonError.BUSY);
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

  /** From now on the machine counts as calibrated. When it does not keep that, this step alone can be repeated. */
  async finishCalibration(): Promise<void> {
    // Offsets that are not kept yet go with its end.
    await this.storing;
    // Whoever presses the machine's button next would burn marks that still wait for it into his material.
    await this.engraving.abandon();
    const keep = () => this.ext.deviceSettings.updateDeviceConfigKV({ secondOffsetFlag: true });
    if ((await keep()) || (await keep())) return this.alignment.end();
    this.logger.error('finishCalibration error: the machine has not kept secondOffsetFlag');
    await this.alignment.resumeFlameAlarm();
    raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** Ends whatever the machine is at for it. New offsets that it has got stay, else it has those of before. */
  abandon(): Promise<void> {
    const endMarks = async () => {
      if (this.ext.connected) await this.engraving.abandon();
    };
    return this.noteEnd(this.endWith(endMarks));
  }

  /** Fails only while the machine may go on: what it does not take back yet is tried again. */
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

  /** Ends it wherever it is, for the native screens. */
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

  /** What the user has found wrong is forgotten by the machine, too: new marks follow. */
  async startAgain(forgetsHeight: boolean): Promise<void> {
    const cleared = this.clearCalibration();
    const isGivenUp = this.ext.runs.watchCancel(STEP);
    await cleared;
    // Nobody would bring the offsets back.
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

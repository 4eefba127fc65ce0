import type { Logger } from '@/common/log';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { ActionGuard } from '@/ext-framework/core/checks/guard';
import { withCheckKeys } from '../checks/guard';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { seriesErrors } from '../series/errors';
import type { LaserOffsets } from './calibration-record';
import { type CalibrationSteps, PAPER } from './calibration-steps';
import { detectMarks, photoPath } from './detect-marks';
import { Engraving } from './engraving';
import { failAs } from './failures';
import type { FlameAlarmPause } from './flame-alarm-pause';

/** What must be right before the machine gets marks to engrave; paper is no risk to ask about. */
export const engravingChecks: ActionGuard = withCheckKeys(
  ...(['connect', 'mdMode', 'cloudOnlyBlocked', 'usbKeyLock', 'gapClose', 'isInGrave'] as const),
  ...(['focus', 'measure', 'zAxisAbnormality', 'uAxisAbnormality', 'boardFan', 'checkSize'] as const),
);
export const photoChecks = withCheckKeys('connect', 'cloudOnlyBlocked', 'isWorking');
const resetChecks = withCheckKeys('connect', 'mdMode', 'isWorking', 'zAxisAbnormality', 'focus');
const idleChecks = withCheckKeys('isWorking');
const linkChecks = withCheckKeys('connect');

/**
 * Has both lights of a laser hit the same place: each engraves a mark, the camera sees where it is, and the machine
 * keeps how far each light is off. The calls come from the native screens or from the page, in the order of this file.
 */
export class RedBlueCalibration {
  readonly engraving: Engraving;
  private readonly logger: Logger;

  constructor(
    private readonly ext: SabloMaxDevice,
    private readonly steps: CalibrationSteps,
    private readonly flameAlarm: FlameAlarmPause,
  ) {
    this.logger = ext.createLogger('[红蓝光校准]');
    this.engraving = new Engraving(ext, {
      path: 'task/red_blue_calibration.txt',
      onEnd: () => flameAlarm.end(),
    });
  }

  /** The marks are to show where the lights hit by themselves. */
  resetToReady(): Promise<true> {
    return resetChecks.run(this.ext, () =>
      failAs(
        { logger: this.logger, line: 'resetToReady error:', error: seriesErrors.CALIB_RESET_FAIL },
        async () => {
          await this.steps.storeOffsetsAndPark(undefined, PAPER);
          return true as const;
        },
      ),
    );
  }

  async startEngraving(program = this.ext.config.redBlueCalibrationTxt()): Promise<true> {
    const { ext, logger, flameAlarm, engraving } = this;
    const failure = { logger, line: 'startEngraving upload failed:', error: seriesErrors.CALIB_ENGRAVE_FAIL };
    await engraving.start(program, (send) =>
      engravingChecks.run(ext, async () => {
        if (ext.deviceInfo.currentStatus === 'FRAME_WORKING') await ext.stopWalkBorder();
        await failAs(failure, async () => {
          await flameAlarm.begin();
          await send();
        });
      }),
    );
    return true;
  }

  cancelEngraving(): Promise<void> {
    return this.engraving.cancel();
  }

  /** Answers the photo's full path. */
  takePhoto(): Promise<string> {
    const { ext, logger, steps } = this;
    const failure = { logger, line: 'takePhoto error:', error: seriesErrors.TAKE_PHOTO_FAIL };
    return photoChecks.run(ext, () =>
      failAs(failure, async () => {
        await steps.run(() => ext.camera.calibrationCompose(undefined, false));
        return photoPath(ext);
      }),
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
    return idleChecks.run(this.ext, () => this.steps.storeOffsetsAndPark(offsets, 0));
  }

  /** From now on the machine counts as calibrated. When it does not keep that, this step alone can be repeated. */
  async finishCalibration(): Promise<void> {
    const keep = () => this.ext.updateDeviceConfigKV({ secondOffsetFlag: true });
    if ((await keep()) || (await keep())) return this.flameAlarm.close();
    this.logger.error('finishCalibration error: the machine has not kept secondOffsetFlag');
    await this.flameAlarm.end();
    raiseCommonError(CommonError.OPERATION_FAIL);
  }

  /** Ends whatever the machine is at for it. Offsets that it has got stay. */
  async abandon(): Promise<void> {
    this.steps.cancel();
    try {
      await this.engraving.abandon();
    } finally {
      await this.flameAlarm.end();
    }
    await this.steps.darken();
  }

  /** Ends it wherever it is, with nothing kept. The zero of the height belongs to it on some models. */
  async clearCalibration(forgetsHeight = this.ext.config.forgetsHeightZero): Promise<void> {
    const { ext, flameAlarm } = this;
    try {
      await this.abandon();
    } finally {
      await flameAlarm.close();
    }
    await ext.control.setLaserOffset();
    if (!forgetsHeight) return;
    if (!(await ext.updateDeviceConfigKV({ globalOffsetZ: 0 }))) raiseCommonError(CommonError.OPERATION_FAIL);
  }
}

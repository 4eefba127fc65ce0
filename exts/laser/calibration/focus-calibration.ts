import { watch } from 'vue';
import type { Logger } from '@/common/log';
import { sleep } from '@/common/timing';
import { FRAMING_STATES } from '@/ext-framework/contract/job-stages';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { CommonError } from '@/ext-framework/core/checks/common-error';
import { warnOnAllScreens } from '@/ext-framework/core/messages/native-warning';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { runUnlessCancelled, withCheckKeys } from '../checks/guard';
import { type BorrowableLaser, type LaserStates, laserStates } from '../control/borrowed-states';
import type { LaserWith } from '../device/laser-with';
import { seriesErrors } from '../series/errors';
import { type CalibrationSteps, STEP } from './calibration-steps';
import type { ArmedLaser } from './deliver-program';
import { Engraving } from './engraving';
import { failAs } from './failures';
import { fillFocusProgram } from './programs/focus-programs';
import { engravingChecks } from './red-blue-calibration';

const restChecks = withCheckKeys('connect', 'mdMode', 'isWorking');
const moveChecks = withCheckKeys('connect', 'isWorking', 'zAxisAbnormality', 'focus');

/** How long to wait each time before the machine is asked whether it has stored the value, in ms. */
const READ_BACK = [300, 700];
const SAME = 1e-6;
/** How far from the surface marks are engraved at most, in mm. */
const FARTHEST_MARK = 5;
/** The thinnest plate below the material, in mm. */
export const LEAST_PLATE = 17;

export interface FocusMaterial {
  /** In percent. */
  power: number;
  /** The thickness of the plate below the material, in mm. */
  platformThickness: number;
  thickness: number;
}

/**
 * Finds the height at which the laser is sharpest. It engraves numbered marks at several heights, and the user tells the
 * number of the best one. The methods are in the order of a calibration.
 */
export class FocusCalibration {
  readonly engraving: Engraving;
  private readonly logger: Logger;
  private readonly states: LaserStates;
  /** The run of the frame or the engraving in progress. */
  private underWay?: MachineRun;

  constructor(
    private readonly ext: BorrowableLaser & ArmedLaser & LaserWith<'jobHeight'>,
    private readonly steps: CalibrationSteps,
  ) {
    this.logger = ext.createLogger('[焦点校准]');
    this.states = laserStates(ext);
    this.engraving = new Engraving(ext, {
      path: 'task/focus_calibration.txt',
      onEnd: () => this.release(),
    });
  }

  private orFail<T>(
    step: string,
    run: () => Promise<T>,
    error = CommonError.OPERATION_FAIL as Failure,
  ): Promise<T> {
    return failAs({ logger: this.logger, line: `${step} error:`, error }, run);
  }

  /** Answers whether the head has found its zero. */
  reset(): Promise<boolean> {
    return runUnlessCancelled(restChecks, this.ext, STEP, () =>
      this.orFail('reset', () => this.steps.home()),
    );
  }

  /** Moves the head to the height of the material's surface. */
  focusMoveZ(distance: number): Promise<true> {
    const move = async () => {
      await this.steps.moveZ(distance);
      return true as const;
    };
    return moveChecks.run(this.ext, () => this.orFail('focusMoveZ', move, seriesErrors.FOCUS_FAIL));
  }

  get isFraming(): boolean {
    return FRAMING_STATES.includes(this.ext.deviceInfo.currentStatus ?? '');
  }

  /** Frames the area of the marks. The next call ends that. */
  walkBorder(): Promise<true> {
    const { ext } = this;
    return this.orFail('walkBorder', async () => {
      if (this.isFraming) await ext.processor.stopWalkBorderInProcess();
      else await this.frame(ext.config.focusBorderTxt!(ext.deviceInfo));
      return true as const;
    });
  }

  private async frame(program: string): Promise<void> {
    const { ext, states } = this;
    const run = this.begin();
    try {
      await run.borrow(states.calibrationFrame, true);
      await ext.processor.startCalibrationFrame(program);
    } catch (error) {
      await this.release();
      throw error;
    }
    const stopWatching = watch(
      () => run.signal.aborted || (ext.deviceInfo.connected !== false && !this.isFraming),
      (isOver) => {
        if (!isOver) return;
        stopWatching();
        if (run.signal.aborted) return;
        run.keep(states.calibrationFrame.name);
        if (!this.engraving.isUnderWay) void this.release();
      },
      { flush: 'sync' },
    );
  }

  /** One run for the whole calibration, as native screens control it call by call. */
  private begin(): MachineRun {
    if (!this.underWay || this.underWay.signal.aborted) {
      this.underWay = this.ext.runs.begin('focusCalibration', { second: 'ends', stop: () => this.abandon() });
    }
    return this.underWay;
  }

  private async release(): Promise<void> {
    const { underWay, logger } = this;
    this.underWay = undefined;
    await underWay?.end().catch((error) => logger.error('the end of the frame', error));
  }

  /**
   * Moves the head first if the program counts its heights from the present one: an interrupted pattern has left it too low.
   */
  uploadFocusGcode(power: number, platformThickness: number, thickness: number): Promise<true> {
    const { ext, engraving } = this;
    return runUnlessCancelled(restChecks, ext, STEP, async () => {
      const send = (deliver: () => Promise<void>, wanted: AbortSignal) =>
        engravingChecks.run(ext, async () => {
          wanted.throwIfAborted();
          // A cancel of the job also stops the head on its way to the marks.
          wanted.addEventListener('abort', () => this.steps.cancel(), { once: true });
          if (!ext.config.needPfThickness) await this.steps.moveZ(thickness);
          ext.jobHeight.noteMarks(this.surfaceOf({ platformThickness, thickness }), FARTHEST_MARK);
          await deliver();
        });
      const start = async () => {
        // With a wrong thickness, the lowest marks would drive the head into the bed.
        if (!(thickness >= 0)) throw new Error(`no material is ${thickness} mm thick`);
        const program = this.programFor({ power, platformThickness, thickness });
        this.begin();
        await engraving.start(program, send);
      };
      await this.orFail('uploadFocusGcode', start, seriesErrors.CALIB_ENGRAVE_FAIL);
      return true as const;
    });
  }

  /** The height of the surface, in mm from the zero of the axis. */
  private surfaceOf({ platformThickness, thickness }: Omit<FocusMaterial, 'power'>): number {
    const { config, control, deviceInfo } = this.ext;
    if (!config.needPfThickness) return control.targetFor(thickness);
    const compensation = Number(deviceInfo.zPositionCompensate ?? 0);
    return control.targetFor(platformThickness + thickness + compensation);
  }

  private programFor({ power, platformThickness, thickness }: FocusMaterial): string {
    const { config } = this.ext;
    if (!config.needPfThickness) return config.focusTxt!();
    if (!(power >= 0 && power <= 100)) throw new Error(`no such power: ${power} %`);
    // A typing error such as 1.72 would drive the head into the plate.
    if (!(platformThickness >= LEAST_PLATE)) throw new Error(`no plate is ${platformThickness} mm thick`);
    const zOrigin = this.surfaceOf({ platformThickness, thickness });
    return fillFocusProgram(config.focusTxt!(), { power: power * 10, zOrigin });
  }

  async cancel(): Promise<true> {
    const cancelled = this.engraving.cancel();
    this.steps.cancel();
    await this.orFail('cancel', () => cancelled.then(() => this.steps.halt()));
    return true;
  }

  /** Ends whatever the machine does for the calibration, at the latest when it is connected again. */
  async abandon(): Promise<void> {
    const { ext, states, underWay } = this;
    this.steps.cancel();
    if (!ext.connected && underWay?.holds(states.calibrationFrame.name)) {
      warnOnAllScreens(ext, 'device.lr320.frame_may_go_on', 'warning');
    }
    try {
      if (!ext.connected) return;
      await ext.frame.abandon();
      await this.engraving.abandon();
    } finally {
      await this.release();
    }
    await this.steps.halt();
  }

  /** Stores the height of the mark with this number, and answers it. */
  saveZCompensate(selected: number): Promise<number> {
    const { ext } = this;
    const { focusNumberShift = 0 } = ext.config;
    const zPositionSecondCompensate = Number((selected + focusNumberShift).toFixed(2));
    return this.orFail('saveZCompensate', async () => {
      // The head would move this far with every job: a typing error such as -45 would drive it into the material.
      if (!(Math.abs(selected) <= FARTHEST_MARK)) throw new Error(`there is no mark ${selected}`);
      // If marks still wait on the machine, whoever presses its button next would burn them into his material.
      await this.engraving.abandon();
      await ext.apis!.setUserConfigs!({ data: { kv: { zPositionSecondCompensate } } });
      await this.assertKept(zPositionSecondCompensate);
      ext.updateDeviceInfo({ zPositionSecondCompensate });
      return zPositionSecondCompensate;
    });
  }

  private async assertKept(expected: number): Promise<void> {
    let saved: unknown;
    for (const wait of READ_BACK) {
      await sleep(wait);
      saved = (await this.ext.apis!.getConfigs!<LaserInfo>()).zPositionSecondCompensate;
      if (saved != null && saved !== '' && Math.abs(Number(saved) - expected) < SAME) return;
    }
    this.logger.error('saveZCompensate 读回校验:', { expected, saved });
    throw new Error(`zPositionSecondCompensate 写入未生效: 期望 ${expected}, 设备实际 ${saved}`);
  }
}

type Failure = { code: string; msg: string };

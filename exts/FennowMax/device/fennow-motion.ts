/*
 * Drives the laser head: it moves it, measures material thickness with a probe mounted beside the
 * laser, and turns that thickness into the focus of the job. A measuring shifts the head by the
 * probe's offset, asks the machine for a reading, then corrects and range-checks it. Failures
 * travel as thrown message keys, which are tracked, shown to the user and thrown on to the caller.
 * Automatic focusing wraps this with a busy flag and the way back to the starting place, while
 * focusing by hand skips the head altogether. Both end in the same backfill of the focal length.
 */
import { ref } from 'vue';
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import type { ValueOf } from '@/common/value-set';
import { round3 } from '@/gcode/job/element-values';
import { actionGuards } from '../checks/guards';
import { laserHeadTable } from '../heads/head-table';
import { backfillFocalLen } from '../settings/height';
import { track } from '../track';
import { FennowHeads } from './fennow-heads';

/** Each is thrown as it stands: the key of its message. */
export const MeasureError = {
  OUT_OF_MAX_RANGE: 'device.fennowmini.out_of_max_range',
  OUT_OF_MIN_RANGE: 'device.fennowmini.out_of_min_range',
  NO_DATA_TIME: 'device.fennowmini.measure_timeout',
  HEAD_IS_NOT_CORRECT: 'device.fennowmini.head_is_not_correct',
  BREAK_MEASURE: 'device.fennowmini.break_operation',
  TILT_MEASURE: 'device.fennowmini.device_tilted_measurement',
} as const;
export type MeasureError = ValueOf<typeof MeasureError>;

/** What the machine's own numbers for a failed measuring mean. */
const measureErrors: Readonly<Partial<Record<number, MeasureError>>> = {
  4: MeasureError.OUT_OF_MAX_RANGE,
  7: MeasureError.OUT_OF_MIN_RANGE,
  6: MeasureError.BREAK_MEASURE,
};
/**
 * Typed as unknown so that autoFocus can look up whatever it caught without narrowing it first.
 */
const outOfRange: readonly unknown[] = [MeasureError.OUT_OF_MAX_RANGE, MeasureError.OUT_OF_MIN_RANGE];

/** mm/min */
const MOVE_SPEED = 8400;
/** The probe may find the bed so far below its zero. */
const MIN_THICKNESS = -1;
/**
 * Caps only what handFocus is given; for a measured height, "too high" comes from the machine as
 * its number 4.
 */
const MAX_THICKNESS = 33;
const TILTED = [1, 2];
const TIMED_OUT = 'ECONNABORTED';

export interface Position {
  x?: number;
  y?: number;
  z?: number;
  waitTime?: number;
  /** The head may move with an open lid. */
  canOpenGap?: boolean;
}

const rounded = (value: number) => Math.round(value * 10) / 10;
const nothing = () => undefined;

/** Moves the head, measures the material with its probe and focuses. */
export abstract class FennowMotion extends FennowHeads {
  /** The last measuring was broken off at the machine. */
  breakMeasureStatus = false;
  isInMeasuring = false;
  /** Of the material, as last focused on, in mm. */
  focusedHeight?: number;
  /** "true" while a focus is set by hand. */
  readonly handFocusLoadingRef = ref('false');

  // Motion.

  private moveHead(action: string, { canOpenGap = false, ...place }: Position): Promise<unknown> {
    // canOpenGap is split off because it travels as a request parameter, while the rest of the
    // position goes into the command itself.
    return this.apis!.moveHead!({ data: { action, f: MOVE_SPEED, ...place }, params: { canOpenGap } });
  }

  async moveGoTo(position: Position): Promise<void> {
    try {
      // The default wait stands before the spread, so a waitTime from the caller wins.
      await this.moveHead('go_to', { waitTime: 2000, ...position });
    } catch (error) {
      this.logError('moveGoTo', failureText(error));
      throw new Error('');
    }
  }

  moveGoToWithCheck({ x, y }: Position): Promise<unknown> {
    // Only x and y are passed on: a z, waitTime or canOpenGap in the argument has no effect here.
    return actionGuards.moveHead.run(this, () => this.moveHead('go_to', { waitTime: 1000, x, y }));
  }

  async moveRelative(delta: Position): Promise<void> {
    await this.moveHead('relative_motion', { waitTime: 300, ...delta });
  }

  // Measuring.

  getOffset(): { offsetX: number; offsetY: number; measureOffset: number } {
    // A head without an entry in the table gets zero offsets, so it measures right where it
    // stands.
    const { touchOffset, measureOffset = 0 } = laserHeadTable[this.page.driving] ?? {};
    return { offsetX: touchOffset?.x ?? 0, offsetY: touchOffset?.y ?? 0, measureOffset };
  }

  /** How thick the material is at that place. */
  measure(position: Position = {}): Promise<number> {
    return actionGuards.measure.run(this, () => this.measureAt(position));
  }

  private async measureAt({ x = 0, y = 0 }: Position): Promise<number> {
    const { offsetX, offsetY, measureOffset } = this.getOffset();
    try {
      const { attitudeState } = await this.apis!.getAttitude!<{ attitudeState?: number }>();
      // Thrown before the head moves, so a tilted machine stays where it is, yet the catch below
      // still reports it.
      if (TILTED.includes(Number(attitudeState))) throw MeasureError.TILT_MEASURE;
      this.isInMeasuring = true;
      // The target is shifted so that the probe, not the laser, ends up over the requested place.
      await this.moveGoTo({ x: round3(x + offsetX), y: round3(y + offsetY) });
      const thickness = await this.probe(measureOffset);
      this.emitError('device.measure_guide.auto_measurement_success', 'success');
      this.breakMeasureStatus = false;
      return thickness;
    } catch (error) {
      this.tellMeasureFailure(error);
      throw error;
    } finally {
      this.isInMeasuring = false;
    }
  }

  private async probe(measureOffset: number): Promise<number> {
    const { value, error } = await this.apis!.measure!<{ value?: unknown; error?: number }>();
    // A missing error becomes NaN and finds no entry; numbers outside the table also pass on to
    // the check of the value.
    const failure = measureErrors[Number(error)];
    if (failure === MeasureError.BREAK_MEASURE) this.breakMeasureStatus = true;
    if (failure) throw failure;
    // The machine counts tenths of a millimetre.
    const told = value === '' || value === null ? Number.NaN : Number(value);
    // With 125 told and an offset of 2.5, this gives 12.5 - 2.5 = 10 mm.
    const thickness = rounded(told / 10 - measureOffset);
    // The negated comparison also catches NaN, so a missing or unreadable value fails here too; -1
    // still passes, -1.1 does not.
    if (!(thickness >= MIN_THICKNESS)) throw MeasureError.OUT_OF_MIN_RANGE;
    // A bed found slightly below zero, such as -0.4, counts as no thickness.
    return Math.max(thickness, 0);
  }

  private tellMeasureFailure(error: unknown): void {
    const reason = typeof error === 'string' ? error : failureText(error);
    track('distanceMeasureFailed', { fail_reason: reason });
    if (isRecord(error) || error instanceof Error) {
      const { code, message } = error as { code?: unknown; message?: string };
      this.emitError(
        code === TIMED_OUT ? MeasureError.NO_DATA_TIME : message || 't7k_app.failed_please_try',
        'error',
      );
    } else if (error !== MeasureError.BREAK_MEASURE) {
      // Strings are message keys thrown on purpose and are shown as they are. A measuring broken
      // off at the machine is tracked but shows no message.
      this.emitError(reason, 'error');
    }
  }

  // Focusing: the thickness of the material becomes the height of the job.

  async autoFocus(): Promise<number | undefined> {
    // A second call during a running focus ends at once with undefined, which callers must tell
    // apart from a thickness.
    if (this.deviceInfo.autoFocusLoading) return undefined;
    this.updateDeviceInfo({ autoFocusLoading: true });
    try {
      await this.autoMeasureHeight();
      // Read before measuring, because measure moves the head away; the same x and y then bring it
      // back.
      const { X: x = 0, Y: y = 0 } = await this.apis!.getHeadPosition!<{ X?: number; Y?: number }>();
      const thickness = await this.measure({ x, y });
      await this.moveGoToWithCheck({ x, y });
      backfillFocalLen(this, thickness);
      return thickness;
    } catch (error) {
      this.logError('autoFocus', failureText(error));
      // By now the head stands at the probe's offset. Only out-of-range results bring it back;
      // after other failures it stays put.
      if (outOfRange.includes(error)) await this.leaveProbePlace();
      throw error;
    } finally {
      // Without mustAnswer this falls back to the last known status when the machine is silent, so
      // the loading flag is still lowered.
      const currentStatus = await this.getCurrentStatus();
      this.updateDeviceInfo({ currentStatus, autoFocusLoading: false });
    }
  }

  /** The red cross comes back to where the user had put it. */
  private async leaveProbePlace(): Promise<void> {
    const { offsetX, offsetY } = this.getOffset();
    try {
      await this.moveRelative({ x: -offsetX, y: 0 - offsetY });
    } catch (error) {
      // Logged and not thrown, so autoFocus can still pass on the measuring failure that led here.
      this.logError('autoFocus: the head stays at the probe', failureText(error));
    }
  }

  async handFocus(thickness: number, warn = true): Promise<boolean> {
    this.handFocusLoadingRef.value = 'true';
    try {
      if (!Number.isFinite(thickness) || thickness < 0) return false;
      if (thickness > MAX_THICKNESS && warn) this.emitError(MeasureError.OUT_OF_MAX_RANGE, 'warning');
      // 40 becomes 33 and 12.34 becomes 12.3; warn decides only about the message, never about the
      // cap.
      backfillFocalLen(this, rounded(Math.min(thickness, MAX_THICKNESS)));
      return true;
    } finally {
      this.handFocusLoadingRef.value = 'false';
    }
  }

  async openHeightSetting(): Promise<boolean> {
    try {
      await this.checkHeightSetting();
    } catch (error) {
      // A refused check is answered with false instead of an exception, and the height setting
      // stays as it was.
      this.logInfo('openHeightSetting', failureText(error));
      return false;
    }
    this.updateDeviceInfo({ heightSettingShow: true, heightSettingCalibZ: null });
    return true;
  }

  // Checks alone: what they stand before happens elsewhere.

  checkHeightMove = () => actionGuards.checkHeightMove.run(this, nothing);
  checkOverRange = () => actionGuards.checkOverRange.run(this, nothing);
  checkHeightSetting = () => actionGuards.heightSetting.run(this, nothing);
  autoMeasureHeight = () => actionGuards.autoMeasureHeight.run(this, nothing);
  checkProcessMeasure = () => actionGuards.processMeasure.runPaired(this, nothing);
  checkMeasureSafety(onPass: (action: () => void) => unknown, onFail: (key: string) => unknown) {
    return actionGuards.autoMeasure.runSoft(this, nothing, onPass, onFail);
  }
}

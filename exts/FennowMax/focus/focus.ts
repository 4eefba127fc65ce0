import { ref } from 'vue';
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { hasPassed } from '@/common/timing';
import type { ValueOf } from '@/common/value-set';
import { showNativeWarning } from '@/ext-framework/core/messages/native-warning';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { MOVE } from '@/ext-framework/core/runs/machine-run';
import { isOtherCurrent } from '@/ext-framework/core/state/current-machine';
import { KeptValue } from '@/ext-framework/core/state/kept-value';
import { PieceMeasurement, SAME_PIECE_MS } from '@/ext-framework/core/state/piece-measurement';
import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import { shownFailure } from '@/ext-framework/widgets/shown-failure';
import { round3 } from '@/gcode/job/element-values';
import type { PartExt } from '../device/fennow-max-ext';
import { laserHeadTable, MAX_THICKNESS } from '../heads/head-table';
import { track } from '../track';
import type { Position } from './head-moves';

/** The reasons for a failed measurement. Each is thrown as it is: the key of its message. */
export const MeasureError = {
  OUT_OF_MAX_RANGE: 'device.fennowmini.out_of_max_range',
  OUT_OF_MIN_RANGE: 'device.fennowmini.out_of_min_range',
  NO_DATA_TIME: 'device.fennowmini.measure_timeout',
  HEAD_IS_NOT_CORRECT: 'device.fennowmini.head_is_not_correct',
  BREAK_MEASURE: 'device.fennowmini.break_operation',
  TILT_MEASURE: 'device.fennowmini.device_tilted_measurement',
  LID_OPENED: 'device.fennowmini.first_close_gap',
} as const;
export type MeasureError = ValueOf<typeof MeasureError>;

/** The meaning of the machine's numbers for a failed measurement. */
const measureErrors: Readonly<Partial<Record<number, MeasureError>>> = {
  4: MeasureError.OUT_OF_MAX_RANGE,
  7: MeasureError.OUT_OF_MIN_RANGE,
  6: MeasureError.BREAK_MEASURE,
};
const outOfRange: readonly unknown[] = [MeasureError.OUT_OF_MAX_RANGE, MeasureError.OUT_OF_MIN_RANGE];

/** The probe may find the bed this far below its zero, in mm. */
const MIN_THICKNESS = -1;
const TILTED = [1, 2];
/** The codes of a time-out in the old and in the new protocol. */
const TIMED_OUT: readonly unknown[] = ['ECONNABORTED', 'timeout'];
/** In mm. */
const SAME_PLACE = 0.5;
/** How much two measurements of one board may differ, in mm, as not every board is flat. */
const SAME_HEIGHT = 1;
/** How much a height may differ in the design, in mm: it is rounded here, and native screens may round it to 0.01 inch. */
const ROUNDED = 0.2;

/** The last focus, whether by the probe or by hand. */
interface Measured {
  /** The thickness of the material, in mm. */
  height: number;
  at: number;
  /** What the material lay on then. */
  support?: string;
  /** The design that was read last may still have an older height. */
  isNew: boolean;
  /** A job was sent since the measurement, so the next design may be for another piece. */
  isUsed?: boolean;
}

export const rounded = (value: number) => Math.round(value * 10) / 10;

/** The machine can't stop its head: after a cancel, or when the user leaves, the focus ends with its present step. */
function assertWanted(signal: AbortSignal): void {
  if (signal.aborted) throw MeasureError.BREAK_MEASURE;
}

/** Measures the material with the probe of the head. Its thickness becomes the height of the job. */
export class Focus {
  /** The last measurement was broken off at the machine. */
  breakMeasureStatus = false;
  isInMeasuring = false;
  private readonly measured: PieceMeasurement<Measured>;
  /** The open project whose user knows the measured height. */
  private toldOn?: object;
  /** Where the user wants to focus. Kept until the head is back there, as the app may be closed before. */
  private readonly wanted: KeptValue<{ x: number; y: number; at: number } | undefined>;
  /** "true" while a focus is set by hand. */
  readonly handFocusLoadingRef = ref('false');

  constructor(
    private readonly ext: PartExt<
      | 'appContext'
      | 'autoMeasureHeight'
      | 'dataSource'
      | 'device'
      | 'emitExtMsg'
      | 'fitted'
      | 'focusSteps'
      | 'formatMsg'
      | 'instanceId'
      | 'moves'
      | 'off'
      | 'on'
      | 'runs'
      | 'shownName'
      | 'storage'
      | 'work'
    >,
  ) {
    this.wanted = new KeptValue(ext, 'focusPlace', undefined);
    this.measured = new PieceMeasurement(ext, 'focusHeight');
  }

  /** The thickness of the material at the last focus since the app was started, in mm. */
  get height(): number | undefined {
    const { isOfThisStart, value } = this.measured;
    return isOfThisStart ? value?.height : undefined;
  }

  getOffset(): { offsetX: number; offsetY: number; measureOffset: number } {
    const { touchOffset, measureOffset = 0 } = laserHeadTable[this.ext.page.driving] ?? {};
    return { offsetX: touchOffset?.x ?? 0, offsetY: touchOffset?.y ?? 0, measureOffset };
  }

  /** Measures how thick the material is at that place. */
  async measureAt({ x = 0, y = 0 }: Position, signal: AbortSignal): Promise<number> {
    const { ext } = this;
    const { offsetX, offsetY, measureOffset } = this.getOffset();
    try {
      const { attitudeState } = await ext.apis!.getAttitude!<{ attitudeState?: number }>();
      if (TILTED.includes(Number(attitudeState))) throw MeasureError.TILT_MEASURE;
      this.assertStillClosed();
      assertWanted(signal);
      this.isInMeasuring = true;
      await ext.moves.moveGoTo({ x: round3(x + offsetX), y: round3(y + offsetY) });
      this.assertStillClosed();
      assertWanted(signal);
      const thickness = await this.probe(measureOffset);
      // The same height as before may now have been measured on another support.
      const { measured } = this;
      if (thickness === measured.value?.height) measured.amend({ support: ext.fitted.support });
      // A cancelled focus doesn't give the job this thickness.
      if (!signal.aborted) ext.emitError('device.measure_guide.auto_measurement_success', 'success');
      this.breakMeasureStatus = false;
      return thickness;
    } catch (error) {
      // If the user has broken the measurement off himself, no error is shown.
      this.tellFailure(signal.reason === MeasureError.BREAK_MEASURE ? signal.reason : error);
      throw error;
    } finally {
      this.isInMeasuring = false;
    }
  }

  /** After the checks somebody may have opened the lid to reach for the material. */
  private assertStillClosed(): void {
    if (this.ext.deviceInfo.gapCover === false) throw MeasureError.LID_OPENED;
  }

  private async probe(measureOffset: number): Promise<number> {
    const { value, error } = await this.ext.apis!.measure!<{ value?: unknown; error?: number }>();
    const failure = measureErrors[Number(error)];
    if (failure === MeasureError.BREAK_MEASURE) this.breakMeasureStatus = true;
    if (failure) throw failure;
    // The machine answers in tenths of a millimetre.
    const told = value === '' || value === null ? Number.NaN : Number(value);
    const thickness = rounded(told / 10 - measureOffset);
    if (!(thickness >= MIN_THICKNESS)) throw MeasureError.OUT_OF_MIN_RANGE;
    return Math.max(thickness, 0);
  }

  private tellFailure(error: unknown): void {
    const reason = typeof error === 'string' ? error : failureText(error);
    track('distanceMeasureFailed', { fail_reason: reason });
    if (isRecord(error) || error instanceof Error) {
      const isLate = TIMED_OUT.includes((error as { code?: unknown }).code);
      this.ext.emitError(isLate ? MeasureError.NO_DATA_TIME : shownFailure(error), 'error');
    } else if (error !== MeasureError.BREAK_MEASURE) {
      // The native screens have texts for the other reasons.
      if (error === MeasureError.TILT_MEASURE) showNativeWarning(this.ext, reason);
      this.ext.emitError(reason, 'error');
    }
  }

  breakOff(): void {
    this.ext.runs.cancel(MeasureError.BREAK_MEASURE, MOVE);
  }

  async autoFocus(): Promise<number | undefined> {
    const { ext } = this;
    if (ext.deviceInfo.autoFocusLoading) return undefined;
    ext.updateDeviceInfo({ autoFocusLoading: true });
    try {
      return await ext.runs.move(({ signal }) => this.focusHere(signal));
    } finally {
      await askTogether(ext, async () => ({ currentStatus: await ext.work.getCurrentStatus() }));
      ext.updateDeviceInfo({ autoFocusLoading: false });
    }
  }

  private async focusHere(signal: AbortSignal): Promise<number> {
    const { ext } = this;
    try {
      await ext.autoMeasureHeight();
      const { X: x, Y: y } = await ext.apis!.getHeadPosition!<{ X?: unknown; Y?: unknown }>();
      if (typeof x !== 'number' || typeof y !== 'number') {
        throw new Error('the machine does not tell where its head stands');
      }
      const place = this.placeMeantBy({ x, y });
      this.wanted.value = { ...place, at: Date.now() };
      const thickness = await ext.focusSteps.measure(place, signal);
      assertWanted(signal);
      await ext.focusSteps.goTo(place, signal);
      this.wanted.value = undefined;
      this.take(thickness);
      return thickness;
    } catch (error) {
      ext.logError('autoFocus', failureText(error));
      if (outOfRange.includes(error) && !signal.aborted) await this.leaveProbePlace();
      throw error;
    }
  }

  /** After an interrupted measurement the probe stands at the place: the next one is meant for the same place. */
  private placeMeantBy(head: { x: number; y: number }): { x: number; y: number } {
    const { offsetX, offsetY } = this.getOffset();
    const { value: wanted } = this.wanted;
    if (!wanted || hasPassed(SAME_PIECE_MS, wanted.at)) return head;
    const { x, y } = wanted;
    return Math.hypot(head.x - x - offsetX, head.y - y - offsetY) < SAME_PLACE ? { x, y } : head;
  }

  /** Moves the red cross back to where the user had put it. */
  private async leaveProbePlace(): Promise<void> {
    const { offsetX, offsetY } = this.getOffset();
    try {
      this.assertStillClosed();
      await this.ext.moves.moveRelative({ x: -offsetX, y: 0 - offsetY });
    } catch (error) {
      this.ext.logError('autoFocus: the head stays at the probe', failureText(error));
    }
  }

  async handFocus(thickness: number, warn = true): Promise<boolean> {
    this.handFocusLoadingRef.value = 'true';
    try {
      if (!Number.isFinite(thickness) || thickness < 0) return false;
      if (thickness > MAX_THICKNESS && warn) {
        this.ext.emitError(MeasureError.OUT_OF_MAX_RANGE, 'warning');
        // The answer is a success, so the native screens wouldn't tell their user that the job gets another height.
        showNativeWarning(this.ext, MeasureError.OUT_OF_MAX_RANGE);
      }
      this.take(rounded(Math.min(thickness, MAX_THICKNESS)));
      return true;
    } finally {
      this.handFocusLoadingRef.value = 'false';
    }
  }

  /** Makes the measured or typed height that of the job, as the native screens have no page that would keep it. */
  take(height: number): void {
    this.measured.note({ height, at: Date.now(), support: this.ext.fitted.support, isNew: true });
    this.toldOn = undefined;
    // The design already belongs to another machine.
    if (isOtherCurrent(this.ext)) return;
    this.toldOn = this.openCanvas;
    try {
      this.ext.dataSource?.setDeviceFormValues('focalLen', height, true);
    } catch (error) {
      this.ext.logError('backfillFocalLen', failureText(error));
    }
  }

  /** Otherwise photos of the next user's material would be shown as if it were as thick. */
  forget(): void {
    this.measured.forget();
  }

  /** The record of the open project. Each project that is opened gets a new one. */
  private get openCanvas(): object | undefined {
    const { canvasId = '', data } = this.ext.dataSource ?? {};
    return data?.[canvasId];
  }

  /**
   * To be called when a design is read: its height from the page counts, as the user may have changed it there. Only a
   * project that was opened after the measurement may have an older one.
   */
  noteDesign(): void {
    const { value: measured } = this.measured;
    if (!measured) return;
    const isNew = !measured.isUsed && this.toldOn !== this.openCanvas;
    // The phone's clock may have been set back.
    this.measured.amend({ at: Math.min(measured.at, Date.now()), isNew });
  }

  /** To be called when a job was sent. */
  noteSent(): void {
    this.measured.amend({ isUsed: true });
  }

  /** Whether the job was made for another height: it would burn out of focus, or the head be driven into the material. */
  isWrongFor({ focalLen, madeAt = Date.now() }: Partial<JobDesign> = {}): boolean {
    const { value: measured } = this.measured;
    if (!measured || focalLen === undefined) return false;
    // An older job may be run again.
    const isOlder = measured.isNew || madeAt < measured.at;
    return isOlder && Math.abs(Number(focalLen) - measured.height) > SAME_HEIGHT;
  }

  /** The user knows the measured height now: if he then prepares the job with another one again, he means it. */
  noteTold(): void {
    this.toldOn = this.openCanvas;
  }

  /** Whether the design's height was measured on another support, and the material not been measured again since. */
  isOfOtherSupport({ focalLen }: Partial<JobDesign> = {}): boolean {
    const { support } = this.ext.fitted;
    const { height, support: before } = this.measured.value ?? {};
    const isOther = Boolean(before && support) && before !== support;
    // The height may be an empty text, which is not 0: a knife needs none.
    return isOther && Math.abs(Number.parseFloat(String(focalLen)) - Number(height)) < ROUNDED;
  }
}

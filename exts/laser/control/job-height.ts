import { FRAMING } from '@/ext-framework/core/reports/work-reports';
import { KeptValue } from '@/ext-framework/core/state/kept-value';
import { PieceMeasurement } from '@/ext-framework/core/state/piece-measurement';
import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import { AXIS_END } from '@/gcode/series/lr/z-move';
import type { LaserWith } from '../device/laser-with';

/** How much two answers for the same height may differ, in mm. */
const TOLERANCE = 0.1;
/** In mm. An uneven piece may be out of focus by this much, and the marks of a calibration end this near to their start. */
const UNEVEN = 1;
/** Below the axis, where no head can stand. */
const NOWHERE = -1;

/** In mm from the zero of the axis. */
interface Heights {
  start: number;
  lowest: number;
  highest: number;
  /** Where the user has sent the head, or where marks leave it at their end. */
  goal?: number;
  /** The job ends at the last of its own heights, which says nothing about the material of the next job. */
  isLevelled?: boolean;
}

/** A job of another phone. Nobody knows here how far it moves the head down. */
interface OthersJob {
  /** Where the job has found the head. */
  start: Promise<number | undefined>;
  /**
   * The last reported height before the job. A job that begins at once may have moved the head before the machine is asked.
   */
  toldStart: number;
}

/** Tells how a focus has failed. An interrupted one leaves the head anywhere. */
export type NoteFailedFocus = (failure?: { isRefused?: boolean }) => void;

/**
 * Watches whether the head stands at the right height for a job. Programs count their moves up and down from where it
 * stands, and bring it back at their end. An interrupted one leaves it elsewhere, and each further job would begin lower
 * still.
 */
export class JobHeight {
  private isOwnDue = false;
  private others?: OthersJob;
  /** Another phone's job has begun at the height where the last job was interrupted. */
  private isBegunThere = false;
  /** A job moves the head up or down, but the machine has not told from where. */
  private unknownStart?: 'sent' | 'begun';
  /** The thickness of the material that the camera has focused on, in mm. */
  private readonly measured: PieceMeasurement<{ thickness: number; at: number }>;
  /** Where the last job found the head, and how far it moves it. Kept, as the app may be closed during the job. */
  private readonly last: KeptValue<Heights | undefined>;

  constructor(private readonly ext: LaserWith<'control' | 'delivery' | 'storage'>) {
    this.last = new KeptValue<Heights | undefined>(ext, 'jobHeight', undefined);
    this.measured = new PieceMeasurement(ext, 'measuredHeight');
    ext.on('WORK_PREPARED', ({ info } = {}) => {
      if (info !== FRAMING) this.noteArrival();
    });
    ext.on('disconnect', () => {
      // While the machine is disconnected, somebody may focus. But a running job may still be interrupted.
      if (!ext.isInProcessing) this.others = undefined;
    });
    ext.on('FOCUS_FINISHED', () => this.noteFocus());
    ext.on('LASER_HEAD_MODE_CHANGE', () => {
      // The machine may also send this report when a job has left its head somewhere.
      if (ext.control.isMoving) this.noteFocus();
    });
    ext.on('WORK_STARTED', ({ info } = {}) => {
      if (info !== FRAMING) this.unknownStart &&= 'begun';
    });
    ext.on('WORK_STOPED', ({ info } = {}) => {
      if (info === FRAMING) return;
      void this.noteOthersEnd(false);
      if (this.unknownStart === 'begun') {
        this.last.value = { start: NOWHERE, lowest: 0, highest: AXIS_END };
      }
      this.unknownStart = undefined;
    });
    // After a complete job the head stands right, too, unless the job had heights of its own.
    ext.on('WORK_FINISHED', ({ info } = {}) => {
      if (info === FRAMING) return;
      void this.noteOthersEnd();
      this.unknownStart = undefined;
      // The next piece may be another one.
      this.measured.forget();
      if (!this.last.value?.isLevelled && !this.isBegunThere) this.last.value = undefined;
    });
  }

  /** Asked twice, as after one lost answer a job could begin at a wrong height. */
  private async readHeight(): Promise<number | undefined> {
    const { control } = this.ext;
    return (await control.queryZForVerify()) ?? control.queryZForVerify();
  }

  /** The last reported height; NaN after a new start of the app. */
  private get toldHeight(): number {
    const { config, deviceInfo } = this.ext;
    return config.PLANE_LOW_LIMIT + (deviceInfo.thickness ?? Number.NaN);
  }

  private noteArrival(): void {
    // If this phone's job was cancelled before its transfer, it never arrives: then this one is another phone's, too.
    const isOwn = this.isOwnDue && this.ext.delivery.jobs.mayBeThere;
    if (!isOwn) this.unknownStart = undefined;
    const others = isOwn ? undefined : { start: this.readHeight(), toldStart: this.toldHeight };
    this.others = others;
    this.isBegunThere = false;
    void others?.start.then((z) => {
      if (this.others === others) this.isBegunThere = z !== undefined && this.isLeftAt(z);
    });
    this.isOwnDue = false;
  }

  /**
   * Nobody knows here whether another phone's job had heights of its own, so its end is compared with its start. If it was
   * interrupted, its place is also remembered after a lost link.
   */
  private async noteOthersEnd(isWhole = true): Promise<void> {
    const { others } = this;
    const found = await others?.start;
    const z = found === undefined ? undefined : await this.readHeight();
    // Meanwhile somebody has focused, or the next job has come.
    if (this.others !== others) return;
    if (isWhole) this.others = undefined;
    if (!others || found === undefined || z === undefined) return;
    // A job that goes on after a loss of power ends where it had first begun.
    const { start } = this.last.value ?? { start: found };
    const isElsewhere = isWhole
      ? [found, others.toldStart, start].every((place) => Math.abs(z - place) > UNEVEN)
      : this.isLeftByOthers(z, found);
    if (isElsewhere) this.last.value = { start, lowest: z, highest: z, isLevelled: true };
  }

  /** Wherever the user has focused, the height is right from now on. */
  noteFocus(): void {
    if (this.ext.isInProcessing) return;
    this.last.value = undefined;
    this.others = undefined;
    this.measured.forget();
  }

  noteMeasured(thickness: number): void {
    this.measured.note({ thickness, at: Date.now() });
  }

  /**
   * To be called before a focus. If the link is lost, the head may reach its goal although the focus seems to have failed.
   */
  watchFocus(goal?: number): NoteFailedFocus {
    const { control } = this.ext;
    const last = this.last.value;
    let start = last?.start ?? this.toldHeight;
    const note = () => {
      this.last.value = { start, lowest: 0, highest: AXIS_END, goal };
    };
    // The app may be closed while the head moves. Without a goal, nobody could tell later whether it has arrived.
    const noteGoal = () => goal !== undefined && note();
    // After a new start of the app no height is known. The machine answers this before it moves the head.
    if (Number.isNaN(start)) {
      start = NOWHERE;
      void control.queryZForVerify().then((z) => {
        if (z === undefined) return;
        start = z;
        noteGoal();
      });
    } else noteGoal();
    return ({ isRefused = false } = {}) => {
      if (isRefused) this.last.value = last;
      else note();
    };
  }

  /** The heights to which a job moves the head by itself. Without them, it begins where the head stands. */
  private levelsOf({ elementsData = [] }: Partial<JobDesign>): number[] {
    const { PLANE_LOW_LIMIT } = this.ext.config;
    return elementsData.flatMap(({ processingParams: { customZ } }) =>
      customZ === undefined ? [] : [customZ + PLANE_LOW_LIMIT],
    );
  }

  /** To be called before a job is sent. */
  async note(design: Partial<JobDesign> = {}): Promise<void> {
    const { deviceInfo } = this.ext;
    const { descent = 0, processMode } = design;
    this.isOwnDue = true;
    // After a new start of the app the job may have ended, and another piece lie there.
    this.measured.amend({ at: 0 });
    const levels = this.levelsOf(design);
    const isLevelled = levels.length > 0;
    // The height difference of the second laser. It stands first in a design's calibration. Without a design, the second
    // laser may be needed.
    const shift = Number.parseFloat(design.calibration ?? `${deviceInfo.zPositionSecondCompensate}`) || 0;
    const isMoved = Boolean(descent || shift || isLevelled);
    const z = isMoved ? await this.readHeight() : undefined;
    this.unknownStart = isMoved && z === undefined ? 'sent' : undefined;
    if (z === undefined) {
      this.last.value = undefined;
      return;
    }
    // A job with heights of its own may begin where another was interrupted, but that height is still wrong after it.
    const { start } = this.isLeftAt(z) ? this.last.value! : { start: z };
    const places = [z, start, ...levels];
    // Nobody knows how far a relief goes below its own height.
    const isDeep = isLevelled && processMode === 'RELIEF_PROCESS';
    this.last.value = {
      start,
      lowest: isDeep ? 0 : Math.min(...places) + Math.min(shift, 0) - descent,
      highest: Math.max(...places) + Math.max(shift, 0),
      isLevelled,
    };
  }

  /** The same before focus marks, which lie up to `reach` above and below the surface. The head ends at the surface. */
  noteMarks(surface: number, reach: number): void {
    this.isOwnDue = true;
    this.unknownStart = undefined;
    // Until the first mark, the head stands where it was focused, which may be unknown after a new start of the app.
    const start = this.last.value?.start ?? (this.toldHeight || surface);
    this.last.value = { start, lowest: surface - reach, highest: surface + reach, goal: surface };
  }

  /** Whether the job would be burnt out of focus, or the head pressed into the material. */
  async isWrongFor(design: Partial<JobDesign> = {}): Promise<boolean> {
    const { descent = 0 } = design;
    const levels = this.levelsOf(design);
    // Beside a high place the head may go down. But a job that keeps it far below the surface all the time is for another
    // piece. The axis begins some mm below the bed, which leaves room for cuts that are focused inside the material.
    if (levels.length > 0) return Math.max(...levels) < (this.measured.value?.thickness ?? 0);
    const othersStart = await this.others?.start;
    if (!(descent || this.last.value || othersStart)) return false;
    const z = await this.readHeight();
    if (descent > (z ?? this.toldHeight)) return true;
    // After a loss of power, the machine may not know where its head stands.
    if (z === undefined) return this.last.value !== undefined;
    return this.isLeftAt(z) || (othersStart !== undefined && this.isLeftByOthers(z, othersStart));
  }

  /** Whether an interrupted job of another phone has left the head too low, or raised for the second laser. */
  private isLeftByOthers(z: number, start: number): boolean {
    const shift = Number(this.ext.deviceInfo.zPositionSecondCompensate ?? 0);
    const isRaised = z > start + TOLERANCE && z < start + shift + TOLERANCE;
    return isRaised || z < start - TOLERANCE;
  }

  /** Whether the last job, or an interrupted focus, has left the head at this height, where it had not found it. */
  private isLeftAt(z: number): boolean {
    if (!this.last.value) return false;
    const { start, lowest, highest, goal = start } = this.last.value;
    // Outside of this range, somebody has focused while the app was not connected.
    const isWithin = z > lowest - TOLERANCE && z < highest + TOLERANCE;
    return isWithin && [start, goal].every((place) => Math.abs(z - place) > TOLERANCE);
  }
}

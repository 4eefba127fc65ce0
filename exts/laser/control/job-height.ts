import { KeptValue } from '@/ext-framework/core/state/kept-value';
import { PieceMeasurement } from '@/ext-framework/core/state/piece-measurement';
import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import { AXIS_END } from '@/gcode/series/lr/z-move';
import type { LaserWith } from '../device/laser-with';

/** Two answers for the same height differ by no more, in mm. */
const TOLERANCE = 0.1;
/** In mm. An uneven piece is as far out of focus, and the marks of a calibration may end as near to their start. */
const UNEVEN = 1;
/** Below the axis: no head stands there. */
const NOWHERE = -1;

/** In mm from the zero of the axis. */
interface Heights {
  start: number;
  lowest: number;
  highest: number;
  /** Where the user has sent it, or marks leave it at their end. */
  goal?: number;
  /** It ends at the last of its own heights, which says nothing about the material of the next job. */
  isLevelled?: boolean;
}

/** Of another phone. How far it leads the head down nobody tells here. */
interface OthersJob {
  /** Where it has found the head. */
  start: Promise<number | undefined>;
  /** The same as it was last told: a job that begins at once may have moved the head before it is asked. */
  toldStart: number;
}

/** Takes how a focus has failed: broken off, it leaves the head anywhere. */
export type NoteFailedFocus = (failure?: { isRefused?: boolean }) => void;

/**
 * Where the head stands for a job. Programs count their own moves up and down from there, and take the head back at their
 * end. One that is broken off leaves it elsewhere, and each further one would begin lower still.
 */
export class JobHeight {
  private isOwnDue = false;
  private others?: OthersJob;
  /** It has begun where the last job was broken off. */
  private isBegunThere = false;
  /** A job leads the head up or down from where the machine doesn't know it. */
  private unknownStart?: 'sent' | 'begun';
  /** How thick the material is that the camera has focused on, in mm. */
  private readonly measured: PieceMeasurement<{ thickness: number; at: number }>;
  /** Where the last job found the head, and how far it leads it. The app may be closed before that is broken off. */
  private readonly last: KeptValue<Heights | undefined>;

  constructor(private readonly ext: LaserWith<'control' | 'delivery' | 'storage'>) {
    this.last = new KeptValue<Heights | undefined>(ext, 'jobHeight', undefined);
    this.measured = new PieceMeasurement(ext, 'measuredHeight');
    ext.on('WORK_PREPARED', ({ info } = {}) => {
      if (info !== 'framing') this.noteArrival();
    });
    ext.on('disconnect', () => {
      // Behind it somebody may focus. A job under way may still be broken off.
      if (!ext.isInProcessing) this.others = undefined;
    });
    ext.on('FOCUS_FINISHED', () => this.noteFocus());
    ext.on('LASER_HEAD_MODE_CHANGE', () => {
      // A machine may also tell so where a job has left its head.
      if (ext.control.isMoving) this.noteFocus();
    });
    ext.on('WORK_STARTED', ({ info } = {}) => {
      if (info !== 'framing') this.unknownStart &&= 'begun';
    });
    ext.on('WORK_STOPED', ({ info } = {}) => {
      if (info === 'framing') return;
      void this.noteOthersEnd(false);
      if (this.unknownStart === 'begun') {
        this.last.value = { start: NOWHERE, lowest: 0, highest: AXIS_END };
      }
      this.unknownStart = undefined;
    });
    // Where a whole job has left it is right, too, unless that had heights of its own.
    ext.on('WORK_FINISHED', ({ info } = {}) => {
      if (info === 'framing') return;
      void this.noteOthersEnd();
      this.unknownStart = undefined;
      // The next piece may be another one.
      this.measured.forget();
      if (!this.last.value?.isLevelled && !this.isBegunThere) this.last.value = undefined;
    });
  }

  /** One lost answer would let a job begin at a wrong height. */
  private async readHeight(): Promise<number | undefined> {
    const { control } = this.ext;
    return (await control.queryZForVerify()) ?? control.queryZForVerify();
  }

  /** Nobody knows it in a new start of the app. */
  private get toldHeight(): number {
    const { config, deviceInfo } = this.ext;
    return config.PLANE_LOW_LIMIT + (deviceInfo.thickness ?? Number.NaN);
  }

  private noteArrival(): void {
    // One that its user has taken back ahead of its transfer never comes: then this is another phone's, too.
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
   * Nobody tells here whether another phone's job had heights of its own. Where one was broken off counts on behind a lost
   * link.
   */
  private async noteOthersEnd(isWhole = true): Promise<void> {
    const { others } = this;
    const found = await others?.start;
    const z = found === undefined ? undefined : await this.readHeight();
    // Since then somebody has focused, or the next job has come.
    if (this.others !== others) return;
    if (isWhole) this.others = undefined;
    if (!others || found === undefined || z === undefined) return;
    // What goes on behind a loss of power ends where it has first begun.
    const { start } = this.last.value ?? { start: found };
    const isElsewhere = isWhole
      ? [found, others.toldStart, start].every((place) => Math.abs(z - place) > UNEVEN)
      : z < found - TOLERANCE;
    if (isElsewhere) this.last.value = { start, lowest: z, highest: z, isLevelled: true };
  }

  /** Wherever the user has focused since is right. */
  noteFocus(): void {
    if (this.ext.isInProcessing) return;
    this.last.value = undefined;
    this.others = undefined;
    this.measured.forget();
  }

  noteMeasured(thickness: number): void {
    this.measured.note({ thickness, at: Date.now() });
  }

  /** Belongs ahead of a focus. Behind a lost link one that has failed may have reached its goal all the same. */
  watchFocus(goal?: number): NoteFailedFocus {
    const { control } = this.ext;
    const last = this.last.value;
    let start = last?.start ?? this.toldHeight;
    const note = () => {
      this.last.value = { start, lowest: 0, highest: AXIS_END, goal };
    };
    // The app may be closed on the way. Without a goal nobody could tell then whether the head has arrived.
    const noteGoal = () => goal !== undefined && note();
    // A new start of the app knows no height. The head answers before it moves.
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

  /** Where parts with heights of their own have the head go; other jobs begin where it stands. */
  private levelsOf({ elementsData = [] }: Partial<JobDesign>): number[] {
    const { PLANE_LOW_LIMIT } = this.ext.config;
    return elementsData.flatMap(({ processingParams: { customZ } }) =>
      customZ === undefined ? [] : [customZ + PLANE_LOW_LIMIT],
    );
  }

  /** Belongs ahead of a job's transfer. */
  async note(design: Partial<JobDesign> = {}): Promise<void> {
    const { deviceInfo } = this.ext;
    const { descent = 0, processMode } = design;
    this.isOwnDue = true;
    // By a new start of the app the job may have ended, and the next piece be another one.
    this.measured.amend({ at: 0 });
    const levels = this.levelsOf(design);
    const isLevelled = levels.length > 0;
    // Only the second laser needs it. A design has it first in its calibration; without one it may be needed.
    const shift = Number.parseFloat(design.calibration ?? `${deviceInfo.zPositionSecondCompensate}`) || 0;
    const isMoved = Boolean(descent || shift || isLevelled);
    const z = isMoved ? await this.readHeight() : undefined;
    this.unknownStart = isMoved && z === undefined ? 'sent' : undefined;
    if (z === undefined) {
      this.last.value = undefined;
      return;
    }
    // A job with heights of its own may begin where another was broken off, which is no better a place behind it.
    const { start } = this.isLeftAt(z) ? this.last.value! : { start: z };
    const places = [z, start, ...levels];
    // Nothing says how far a relief goes below its own height.
    const isDeep = isLevelled && processMode === 'RELIEF_PROCESS';
    this.last.value = {
      start,
      lowest: isDeep ? 0 : Math.min(...places) + Math.min(shift, 0) - descent,
      highest: Math.max(...places) + Math.max(shift, 0),
      isLevelled,
    };
  }

  /** The same ahead of focus marks, which lie up to `reach` above and below the surface. The head ends at that. */
  noteMarks(surface: number, reach: number): void {
    this.isOwnDue = true;
    this.unknownStart = undefined;
    // Until the first one the head stands where it was focused. Behind a new start of the app nobody may know where.
    const start = this.last.value?.start ?? (this.toldHeight || surface);
    this.last.value = { start, lowest: surface - reach, highest: surface + reach, goal: surface };
  }

  /** The job would be burnt out of focus, or the head pressed into the material. */
  async isWrongFor(design: Partial<JobDesign> = {}): Promise<boolean> {
    const { descent = 0 } = design;
    const levels = this.levelsOf(design);
    // Beside a high place the head may go down. A job that keeps it below the surface is for another piece.
    if (levels.length > 0) return Math.max(...levels) < (this.measured.value?.thickness ?? 0);
    const othersStart = (await this.others?.start) ?? 0;
    if (!(descent || this.last.value || othersStart)) return false;
    const z = await this.readHeight();
    if (descent > (z ?? this.toldHeight)) return true;
    // Behind a loss of power the machine may not know where that has left its head.
    if (z === undefined) return this.last.value !== undefined;
    return this.isLeftAt(z) || z < othersStart - TOLERANCE;
  }

  /** The last job or a broken-off focus has left the head there, and not where it found it. */
  private isLeftAt(z: number): boolean {
    if (!this.last.value) return false;
    const { start, lowest, highest, goal = start } = this.last.value;
    // Elsewhere it was focused while nobody was connected.
    const isWithin = z > lowest - TOLERANCE && z < highest + TOLERANCE;
    return isWithin && [start, goal].every((place) => Math.abs(z - place) > TOLERANCE);
  }
}

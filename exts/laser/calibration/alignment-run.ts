import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { KeptValue } from '@/ext-framework/core/state/kept-value';
import { type BorrowableLaser, type LaserStates, laserStates } from '../control/borrowed-states';
import { isFlameAlarmWanted } from '../flames/flame-alarm';
import type { LaserOffsets } from './calibration-record';

/** The kind of run of an alignment. */
export const ALIGNMENT = 'alignment';

const NONE: LaserOffsets = { redX: 0, redY: 0, blueX: 0, blueY: 0 };

/**
 * The settings of the machine that an alignment of its lights changes for a while. Native screens control it call by call,
 * so it lasts until they end it, the link is lost, or the user turns to another machine.
 */
export class AlignmentRun {
  private run?: MachineRun;
  private readonly states: LaserStates;
  /**
   * The next marks need a machine without offsets. A lost link, and also the end of the page, brings the offsets back before
   * them.
   */
  private readonly awaitsMarks: KeptValue<boolean>;
  /** How the machine was prepared for the next marks. */
  private cleared?: { forgetsHeight: boolean };
  /** The alignment has paused the flame alarm, so at its end the user's own setting is restored. */
  private hasPausedAlarm = false;

  constructor(
    private readonly ext: BorrowableLaser,
    /** Stops whatever the machine does for the alignment. */
    private readonly stop: () => Promise<unknown>,
  ) {
    this.states = laserStates(ext);
    this.awaitsMarks = new KeptValue(ext, 'alignmentMarks', false);
  }

  private get current(): MachineRun {
    if (this.run && !this.run.signal.aborted) return this.run;
    // Without a link, nothing would end the new run, and what the last one has changed in the machine would stay.
    if (!this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    this.run = this.ext.runs.begin(ALIGNMENT, { second: 'ends', stop: this.stop });
    this.run.signal.addEventListener('abort', () => {
      this.awaitsMarks.value = true;
    });
    return this.run;
  }

  /**
   * Removes the offsets, so that the marks show where the lights hit by themselves. The machine only counts as aligned again
   * once it has new ones.
   */
  async clearOffsets({ forgetsHeight = false } = {}): Promise<void> {
    const { current, states, ext } = this;
    this.awaitsMarks.value = true;
    if (ext.deviceInfo.secondOffsetFlag) await current.borrow(states.secondOffsetFlag, false);
    await current.borrow(states.laserOffsets, NONE);
    if (forgetsHeight) await current.borrow(states.globalOffsetZ, 0);
    // If the run was ended meanwhile, the machine has its offsets back, and nothing may follow.
    current.signal.throwIfAborted();
    this.cleared = { forgetsHeight };
  }

  /**
   * After an alignment by another phone, that phone may have restored the machine's offsets: then they are removed again.
   */
  async keepCleared(): Promise<void> {
    const { cleared, states } = this;
    if (!cleared || !Object.values(await states.laserOffsets.former()).some(Boolean)) return;
    // If the alignment was ended meanwhile, the offsets are meant to stay.
    const isEnded = () => this.cleared !== cleared;
    if (isEnded()) return;
    const isLeft = this.ext.runs.watchCancel(ALIGNMENT);
    // A new run begins, so that these offsets are also restored at its end.
    await this.endRun();
    if (isLeft() || isEnded()) throw new Error('the machine was left');
    await this.clearOffsets(cleared);
  }

  /** The offsets only last as long as the run, unless they are kept. */
  async tryOffsets(offsets = NONE): Promise<void> {
    this.cleared = undefined;
    this.awaitsMarks.value = false;
    await this.current.borrow(this.states.laserOffsets, offsets);
  }

  /** If the offsets could only be stored in part, none of them stays. */
  async dropOffsets(): Promise<void> {
    if (this.run && !this.run.signal.aborted) await this.tryOffsets();
    this.awaitsMarks.value = true;
  }

  async keepOffsets(): Promise<void> {
    // If the alignment was ended meanwhile, the machine has its old offsets back.
    if (!this.run?.holds(this.states.laserOffsets.name)) throw new Error('the alignment was ended');
    this.awaitsMarks.value = false;
    this.current.keep(this.states.laserOffsets.name);
    await this.current.giveBack(this.states.secondOffsetFlag.name);
  }

  /** To be called before each mark, as the offsets may have come back since they were removed. */
  async clearForMark(): Promise<void> {
    if (this.cleared && !this.run?.signal.aborted) await this.keepCleared();
    else if (this.awaitsMarks.value) await this.clearOffsets(this.cleared);
  }

  /** Only for marks that are still wanted: after their end, this would begin a run that nobody ends. */
  async pauseFlameAlarm(wanted: AbortSignal): Promise<void> {
    await this.clearForMark();
    wanted.throwIfAborted();
    this.hasPausedAlarm = true;
    await this.current.borrow(this.states.flameAlarm, false);
  }

  /** Fails until the machine has confirmed it. Does nothing if the alarm was never paused. */
  async resumeFlameAlarm(): Promise<void> {
    await this.run?.giveBack(this.states.flameAlarm.name);
  }

  /** Restores everything that was not kept. */
  release(): Promise<void> {
    this.cleared = undefined;
    return this.endRun();
  }

  private async endRun(): Promise<void> {
    const { run } = this;
    this.run = undefined;
    await run?.end();
  }

  /** After a cancel, callers assume that the machine has no offsets, and may have it make new marks at once. */
  expectNewMarks(): void {
    this.awaitsMarks.value = true;
  }

  /**
   * The user has finished the alignment, or given it up. Afterwards the alarm is on, unless he has switched it off himself.
   */
  async end(): Promise<void> {
    const { ext, hasPausedAlarm, states } = this;
    this.awaitsMarks.value = false;
    try {
      await this.release();
    } finally {
      // Tries again if the machine has refused this before.
      if (hasPausedAlarm) await ext.runs.takeBack(states.flameAlarm.name);
      else if (isFlameAlarmWanted(ext)) await states.flameAlarm.write(true);
    }
    this.hasPausedAlarm = false;
  }
}

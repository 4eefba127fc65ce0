import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { type BorrowableLaser, type LaserStates, laserStates } from '../control/borrowed-states';
import { isFlameAlarmWanted } from '../flames/flame-alarm';
import type { LaserOffsets } from './calibration-record';

/** The kind of its run. */
export const ALIGNMENT = 'alignment';

const NONE: LaserOffsets = { redX: 0, redY: 0, blueX: 0, blueY: 0 };

/**
 * What an alignment of the lights has borrowed from its machine. Native screens lead it call by call, so it lasts until
 * they end it, the link is lost, or the user turns to another machine.
 */
export class AlignmentRun {
  private run?: MachineRun;
  private readonly states: LaserStates;
  /** The marks that follow have to be made without offsets, and a lost link has brought those back. */
  private isCutOff = false;
  /** How the machine was made ready for the marks that follow. */
  private cleared?: { forgetsHeight: boolean };
  /** The user's own setting has been restored. */
  private hasPausedAlarm = false;

  constructor(
    private readonly ext: BorrowableLaser,
    /** What the machine may be at for it. */
    private readonly stop: () => Promise<unknown>,
  ) {
    this.states = laserStates(ext);
  }

  private get current(): MachineRun {
    if (this.run && !this.run.signal.aborted) return this.run;
    // No lost link would end it any more, and what the last one has left with the machine would stay there.
    if (!this.ext.connected) raiseCommonError(CommonError.DISCONNECTED);
    this.run = this.ext.runs.begin(ALIGNMENT, { second: 'ends', stop: this.stop });
    this.run.signal.addEventListener('abort', () => {
      this.isCutOff = true;
    });
    return this.run;
  }

  /** The marks are to show where the lights hit by themselves. The machine counts as aligned again with new offsets. */
  async clearOffsets({ forgetsHeight = false } = {}): Promise<void> {
    const { current, states, ext } = this;
    this.isCutOff = false;
    if (ext.deviceInfo.secondOffsetFlag) await current.borrow(states.secondOffsetFlag, false);
    await current.borrow(states.laserOffsets, NONE);
    if (forgetsHeight) await current.borrow(states.globalOffsetZ, 0);
    // It has them back, and nothing may follow in a run of its own.
    current.signal.throwIfAborted();
    this.cleared = { forgetsHeight };
  }

  /** Another phone that comes back from an alignment of its own gives the machine its offsets back. */
  async keepCleared(): Promise<void> {
    const { cleared, states } = this;
    if (!cleared || !Object.values(await states.laserOffsets.former()).some(Boolean)) return;
    // Whoever has ended it meanwhile has let them come back for good.
    const isEnded = () => this.cleared !== cleared;
    if (isEnded()) return;
    const isLeft = this.ext.runs.watchCancel(ALIGNMENT);
    // They are what the machine is to have behind this one, too.
    await this.endRun();
    if (isLeft() || isEnded()) throw new Error('the machine was left');
    await this.clearOffsets(cleared);
  }

  /** As long as they are not kept, they go with the run. */
  async tryOffsets(offsets = NONE): Promise<void> {
    this.cleared = undefined;
    await this.current.borrow(this.states.laserOffsets, offsets);
  }

  /** Of offsets that were only half stored none stays. */
  async dropOffsets(): Promise<void> {
    if (this.run && !this.run.signal.aborted) await this.tryOffsets();
  }

  async keepOffsets(): Promise<void> {
    // Whoever has ended it meanwhile has given the machine its old ones back.
    if (!this.run?.holds(this.states.laserOffsets.name)) throw new Error('the alignment was ended');
    this.isCutOff = false;
    this.current.keep(this.states.laserOffsets.name);
    await this.current.giveBack(this.states.secondOffsetFlag.name);
  }

  /** For marks that are still wanted: behind their end it would begin a run that nobody ends. */
  async pauseFlameAlarm(wanted: AbortSignal): Promise<void> {
    if (this.isCutOff) await this.clearOffsets();
    else await this.keepCleared();
    wanted.throwIfAborted();
    this.hasPausedAlarm = true;
    await this.current.borrow(this.states.flameAlarm, false);
  }

  /** Fails as long as the machine has not confirmed it. Nothing happens to an alarm that was never off. */
  async resumeFlameAlarm(): Promise<void> {
    await this.run?.giveBack(this.states.flameAlarm.name);
  }

  /** Everything that was not kept is as it was. */
  release(): Promise<void> {
    this.cleared = undefined;
    return this.endRun();
  }

  private async endRun(): Promise<void> {
    const { run } = this;
    this.run = undefined;
    await run?.end();
  }

  /** Callers take the machine for one without offsets behind a cancel, and may have it make new marks at once. */
  expectNewMarks(): void {
    this.isCutOff = true;
  }

  /** The user is through with it, or has given it up. The alarm is on afterwards, unless he has switched it off. */
  async end(): Promise<void> {
    const { ext, hasPausedAlarm, states } = this;
    this.isCutOff = false;
    try {
      await this.release();
    } finally {
      // One that was refused before is tried again.
      if (hasPausedAlarm) await ext.runs.takeBack(states.flameAlarm.name);
      else if (isFlameAlarmWanted(ext)) await states.flameAlarm.write(true);
    }
    this.hasPausedAlarm = false;
  }
}
